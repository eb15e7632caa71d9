/*
 * Shows an explanation in a floating box while its button is hovered, focused or clicked. Opening
 * measures the button and stores the place tipPlace works out; that place is also the open state,
 * and clearing it closes the tip. While open, listeners on the window close it on a scroll or on
 * Escape. The box is rendered into the document body, outside the button's own containers.
 */
import { type SyntheticEvent, useEffect, useId, useState } from 'react'
import { createPortal } from 'react-dom'
import { InfoIcon } from '../../ui/icons.tsx'
import { type TipPlace, tipPlace } from './tip-place.ts'

/** A small "i" behind a sentence, which explains it. Unlike a tooltip it opens at once, and by a click too. */
export function InfoTip({ text, label = 'What this means' }: { text: string; label?: string }) {
  const id = useId()
  // Measured once per opening. The box is fixed to the window, so a scroll would part it from its
  // button.
  const [place, setPlace] = useState<TipPlace | null>(null)
  const isOpen = place !== null
  const open = (event: SyntheticEvent) => setPlace(tipPlace(event.currentTarget.getBoundingClientRect(), window))
  const close = () => setPlace(null)

  useEffect(() => {
    if (!isOpen) return
    const onScroll = () => setPlace(null)
    function onKey(event: KeyboardEvent) {
      if (event.key !== 'Escape') return
      // This press means the tip: closing the settings too would take a recovery code off show.
      event.stopPropagation()
      setPlace(null)
    }
    // Scroll events of inner elements don't bubble, so only a capturing listener on the window
    // hears them.
    window.addEventListener('scroll', onScroll, true)
    // Capturing lets this run ahead of handlers further down.
    window.addEventListener('keydown', onKey, true)
    return () => {
      window.removeEventListener('scroll', onScroll, true)
      window.removeEventListener('keydown', onKey, true)
    }
  }, [isOpen])

  return (
    <>
      <button
        type="button"
        aria-label={label}
        aria-describedby={isOpen ? id : undefined}
        onPointerEnter={open}
        onFocus={open}
        onClick={open}
        onPointerLeave={close}
        onBlur={close}
        className="ml-1 inline-grid size-5 place-items-center rounded-full align-middle text-hint transition-colors hover:text-ink"
      >
        <InfoIcon size={14} />
      </button>
      {place &&
        createPortal(
          <div
            id={id}
            role="tooltip"
            style={place}
            className="pointer-events-none fixed z-50 rounded-box bg-ink px-3 py-2 text-page text-sm leading-normal shadow-lifted"
          >
            {text}
          </div>,
          document.body,
        )}
    </>
  )
}
