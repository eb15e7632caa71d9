/*
 * Shows one stop of the tour as a dialog that is open for as long as the component is mounted. It
 * keeps no state of its own: the parent hands in the stop, its place and the position, and the
 * three callbacks tell it which button was pressed. Opening and closing therefore come down to
 * mounting and unmounting this card.
 */
import { Dialog as Base } from '@base-ui/react/dialog'
import { type ReactNode, useRef } from 'react'
import { composerField } from '../chat/composer/composer-focus.ts'
import { Button } from '../ui/button.tsx'
import type { TourStop } from './tour-stops.tsx'

interface TourCardProps {
  stop: TourStop
  place: number
  count: number
  /**
   * The column around the card reaches from the window's top to `lowest`, and the spacer above the
   * card may shrink while the card may not. With `top` 500, `lowest` 600 and a card 200 high, the
   * spacer gives way to 400 and the card ends at 600.
   */
  at: { left: number; top: number; lowest: number }
  /** What lies between the card and the window. */
  behind: ReactNode
  onNext: () => void
  onBack: () => void
  onSkip: () => void
}

/**
 * `place` counts from 0: of 7 stops, place 0 reads "1 of 7" without Back, and place 6 says Done.
 * Done calls `onNext` too, so the parent has to notice the end itself.
 */
export function TourCard({ stop, place, count, at, behind, onNext, onBack, onSkip }: TourCardProps) {
  const main = useRef<HTMLButtonElement>(null)
  return (
    <Base.Root open>
      <Base.Portal>
        {behind}
        <div
          className="pointer-events-none fixed top-0 z-[60] flex w-80 flex-col"
          style={{ left: at.left, height: at.lowest }}
        >
          <div style={{ flexBasis: at.top }} />
          <Base.Popup
            initialFocus={main}
            finalFocus={() => composerField() ?? document.querySelector<HTMLElement>('[data-opens-main-chat]') ?? true}
            className="pointer-events-auto shrink-0 rounded-box border border-line bg-card p-4 shadow-lifted"
          >
            <div aria-live="polite" className="leading-normal">
              <p className="text-quiet text-sm">
                {place + 1} of {count}
              </p>
              <Base.Title className="mt-1 font-semibold text-lg">{stop.title}</Base.Title>
              <Base.Description render={<div />} className="mt-1 text-quiet">
                {stop.body}
              </Base.Description>
            </div>
            <div className="mt-4 flex gap-2">
              <Button small look="plain" className="-ml-2.5 mr-auto" onClick={onSkip}>
                Skip the tour
              </Button>
              {place > 0 && (
                <Button small onClick={onBack}>
                  Back
                </Button>
              )}
              <Button small look="first" ref={main} onClick={onNext}>
                {place < count - 1 ? 'Next' : 'Done'}
              </Button>
            </div>
          </Base.Popup>
        </div>
      </Base.Portal>
    </Base.Root>
  )
}
