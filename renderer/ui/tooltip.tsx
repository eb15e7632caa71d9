import { Tooltip as Base } from '@base-ui/react/tooltip'
import type { ReactElement, ReactNode } from 'react'

interface TooltipProps {
  text: ReactNode
  side?: 'top' | 'right' | 'bottom' | 'left'
  /** The element that the words are about; it takes the tooltip's handlers. */
  children: ReactElement
}

export function Tooltip({ text, side = 'top', children }: TooltipProps) {
  return (
    // The Escape key means the dialog below as well.
    <Base.Root onOpenChange={(_, change) => change.reason === 'escape-key' && change.allowPropagation()}>
      <Base.Trigger render={children} delay={500} />
      {/* For the eyes: a screen reader has the name and the description of the element itself. */}
      <Base.Portal aria-hidden>
        <Base.Positioner side={side} sideOffset={6} className="z-50">
          <Base.Popup className="floats max-w-72 rounded-control bg-ink px-2 py-1 text-page text-sm shadow-lifted">
            {text}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}
