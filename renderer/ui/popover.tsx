/*
 * Shows a floating panel beside the button that opens it, through a portal, so no scrolling parent
 * cuts it off. Without `open` it keeps its own state; with it, the caller holds the state and has
 * to follow `onOpenChange`.
 */
import { Popover as Base } from '@base-ui/react/popover'
import type { ReactElement, ReactNode } from 'react'

interface PopoverProps {
  /** The button that opens it. */
  button: ReactElement
  /**
   * Read out as the panel's name; it isn't shown.
   */
  label: string
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** For rows that reach from edge to edge. */
  list?: boolean
  /**
   * Goes on the panel, not on the button.
   */
  className?: string
  children: ReactNode
}

export function Popover({
  button,
  label,
  side = 'bottom',
  align = 'start',
  open,
  onOpenChange,
  list,
  className = '',
  children,
}: PopoverProps) {
  return (
    <Base.Root open={open} onOpenChange={next => onOpenChange?.(next)}>
      <Base.Trigger render={button} />
      <Base.Portal>
        <Base.Positioner side={side} align={align} sideOffset={6} className="z-40">
          <Base.Popup
            aria-label={label}
            className={`floats max-h-[var(--available-height)] overflow-y-auto rounded-box border border-line bg-card shadow-lifted outline-none ${list ? 'p-1' : 'p-3'} ${className}`}
          >
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}
