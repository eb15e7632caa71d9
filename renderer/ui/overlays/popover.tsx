import { Popover as Base } from '@base-ui/react/popover'
import { type ComponentProps, type ReactElement, type ReactNode, type RefObject, useRef } from 'react'
import { GivesWay } from './use-giving-way.ts'

interface PopoverProps {
  /** The button that opens it. */
  button?: ReactElement
  /** Where it stands when something else than a button opens it. */
  anchor?: RefObject<Element | null>
  label: string
  side?: 'top' | 'right' | 'bottom' | 'left'
  align?: 'start' | 'center' | 'end'
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** What has the keyboard once it is closed, when that isn't what had it before. */
  finalFocus?: ComponentProps<typeof Base.Popup>['finalFocus']
  /** For rows that reach from edge to edge. */
  list?: boolean
  className?: string
  children: ReactNode
}

export function Popover({
  button,
  anchor,
  label,
  side = 'bottom',
  align = 'start',
  open,
  onOpenChange,
  finalFocus,
  list,
  className = '',
  children,
}: PopoverProps) {
  const popup = useRef<Base.Root.Actions>(null)
  return (
    <Base.Root actionsRef={popup} open={open} onOpenChange={next => onOpenChange?.(next)}>
      {button && <Base.Trigger render={button} />}
      <Base.Portal>
        <Base.Positioner anchor={anchor} side={side} align={align} sideOffset={8} className="z-40">
          <Base.Popup
            aria-label={label}
            finalFocus={finalFocus}
            className={`floats max-h-[var(--available-height)] overflow-y-auto rounded-box border border-line bg-card shadow-lifted outline-none ${list ? 'p-1' : 'p-3'} ${className}`}
          >
            <GivesWay popup={popup} />
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}
