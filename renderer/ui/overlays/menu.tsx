import { Menu as Base } from '@base-ui/react/menu'
import { type ComponentProps, type ReactElement, type ReactNode, useRef } from 'react'
import { CheckIcon, ChevronRightIcon } from '../icons.tsx'
import { GivesWay } from './use-giving-way.ts'

const POPUP =
  'floats max-h-[min(420px,var(--available-height))] min-w-48 max-w-80 overflow-y-auto rounded-box border border-line bg-card p-1 shadow-lifted outline-none'

interface MenuProps {
  /** The button that opens it. */
  button: ReactElement
  side?: 'top' | 'bottom'
  align?: 'start' | 'end'
  open?: boolean
  onOpenChange?: (open: boolean) => void
  /** What has the keyboard once it is closed, when that isn't always its button. */
  finalFocus?: ComponentProps<typeof Base.Popup>['finalFocus']
  children: ReactNode
}

export function Menu({
  button,
  side = 'bottom',
  align = 'start',
  open,
  onOpenChange,
  finalFocus,
  children,
}: MenuProps) {
  const popup = useRef<Base.Root.Actions>(null)
  return (
    <Base.Root actionsRef={popup} open={open} onOpenChange={next => onOpenChange?.(next)}>
      <Base.Trigger render={button} />
      {/* It stands outside of the screen, where who goes by landmarks would never come. */}
      <Base.Portal render={<section aria-label="Open menu" />}>
        <Base.Positioner side={side} align={align} sideOffset={8} className="z-40">
          <Base.Popup finalFocus={finalFocus} className={POPUP}>
            <GivesWay popup={popup} />
            {children}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}

interface MenuEntryProps {
  icon?: ReactNode
  /** A second, quieter line. */
  detail?: ReactNode
  /** Given for each of several choices, one of which is taken. */
  chosen?: boolean
  /** Stands out as how things are now, also where it can't be chosen. */
  marked?: boolean
  /** A few quiet words at its end. */
  end?: ReactNode
  title?: string
  danger?: boolean
  disabled?: boolean
  children: ReactNode
}

interface MenuItemProps extends MenuEntryProps {
  onSelect: () => void
  /** What it does is seen in the menu. */
  staysOpen?: boolean
}

export function MenuItem({ onSelect, staysOpen, ...props }: MenuItemProps) {
  const { title, disabled, chosen } = props
  const role = chosen === undefined ? {} : { role: 'menuitemradio', 'aria-checked': chosen }
  return (
    <Base.Item
      disabled={disabled}
      onClick={onSelect}
      closeOnClick={!staysOpen}
      title={title}
      className={entryLook(props)}
      {...role}
    >
      <EntryWords {...props} />
      {chosen && <CheckIcon className="text-accent" />}
    </Base.Item>
  )
}

/** An entry that leads to more of them. */
export const Submenu = ({ items, ...props }: MenuEntryProps & { items: ReactNode }) => (
  <Base.SubmenuRoot disabled={props.disabled}>
    <Base.SubmenuTrigger title={props.title} className={entryLook(props)}>
      <EntryWords {...props} />
      {props.chosen && <CheckIcon className="text-accent" />}
      <ChevronRightIcon className="text-quiet" />
    </Base.SubmenuTrigger>
    <Base.Portal>
      <Base.Positioner sideOffset={4} className="z-40">
        <Base.Popup className={POPUP}>{items}</Base.Popup>
      </Base.Positioner>
    </Base.Portal>
  </Base.SubmenuRoot>
)

const entryLook = ({ danger, marked }: MenuEntryProps) =>
  `flex min-h-8 select-none items-center gap-2.5 rounded-control px-2 py-1.5 -outline-offset-2 ${marked ? 'bg-chosen' : 'data-[disabled]:opacity-50'} data-[highlighted]:bg-hover data-[popup-open]:bg-hover ${danger ? 'text-bad' : ''}`

const EntryWords = ({ icon, detail, end, danger, children }: MenuEntryProps) => (
  <>
    {icon && <span className={danger ? '' : 'text-quiet'}>{icon}</span>}
    <span className="min-w-0 flex-1">
      <span className="block truncate">{children}</span>
      {detail && <span className="block text-quiet text-sm">{detail}</span>}
    </span>
    {end && <span className="pl-4 text-hint text-sm">{end}</span>}
  </>
)

export const MenuSeparator = () => <Base.Separator className="my-1 h-px bg-line" />

export function MenuLabel({ children }: { children: ReactNode }) {
  return <div className="px-2 pt-2 pb-1 font-medium text-quiet text-sm">{children}</div>
}
