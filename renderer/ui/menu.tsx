/*
 * Builds menus that open from a button or by a right click, and the rows that go into them. `Menu`
 * and `MenuArea` differ in what opens them and where they appear, but share `POPUP` and take the
 * same items as children. The items rely on the menu around them for highlighting and keys, so
 * they must be rendered inside one.
 */
import { ContextMenu } from '@base-ui/react/context-menu'
import { Menu as Base } from '@base-ui/react/menu'
import type { ReactElement, ReactNode } from 'react'
import { CheckIcon } from './icons.tsx'

/**
 * The height is the smaller of 420 pixels and the room the positioner measures: with 300 free, the
 * popup is 300 tall and scrolls.
 */
const POPUP =
  'floats max-h-[min(420px,var(--available-height))] min-w-48 max-w-80 overflow-y-auto rounded-box border border-line bg-card p-1 shadow-lifted outline-none'

interface MenuProps {
  /** The button that opens it. */
  button: ReactElement
  side?: 'top' | 'bottom'
  align?: 'start' | 'end'
  /**
   * Left out, the menu keeps its own state. Once given, the caller must update it from
   * `onOpenChange`, or the menu stays as it is.
   */
  open?: boolean
  onOpenChange?: (open: boolean) => void
  children: ReactNode
}

export function Menu({ button, side = 'bottom', align = 'start', open, onOpenChange, children }: MenuProps) {
  return (
    <Base.Root open={open} onOpenChange={next => onOpenChange?.(next)}>
      <Base.Trigger render={button} />
      <Base.Portal>
        <Base.Positioner side={side} align={align} sideOffset={6} className="z-40">
          <Base.Popup className={POPUP}>{children}</Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}

/** The same kind of menu, opened with the right mouse button or the menu key on what stands inside `target`. */
export function MenuArea({ target, children }: { target: ReactElement; children: ReactNode }) {
  // No side or alignment is passed here, since a context menu is placed by the pointer.
  return (
    <ContextMenu.Root>
      <ContextMenu.Trigger render={target} />
      <ContextMenu.Portal>
        <ContextMenu.Positioner className="z-40">
          <ContextMenu.Popup className={POPUP}>{children}</ContextMenu.Popup>
        </ContextMenu.Positioner>
      </ContextMenu.Portal>
    </ContextMenu.Root>
  )
}

interface MenuItemProps {
  icon?: ReactNode
  /** A second, quieter line. */
  detail?: ReactNode
  /** For an item that is one of several choices. */
  chosen?: boolean
  danger?: boolean
  disabled?: boolean
  onSelect: () => void
  children: ReactNode
}

/**
 * An item that isn't chosen drops `aria-current` altogether instead of saying false. The tick
 * comes last, after the text that takes up the spare width.
 */
export function MenuItem({ icon, detail, chosen, danger, disabled, onSelect, children }: MenuItemProps) {
  return (
    <Base.Item
      disabled={disabled}
      onClick={onSelect}
      aria-current={chosen || undefined}
      className={`flex min-h-8 select-none items-center gap-2.5 rounded-control px-2 py-1.5 outline-none data-[disabled]:opacity-50 data-[highlighted]:bg-hover ${danger ? 'text-bad' : ''}`}
    >
      {icon && <span className={danger ? '' : 'text-quiet'}>{icon}</span>}
      <span className="min-w-0 flex-1">
        <span className="block truncate">{children}</span>
        {detail && <span className="block text-quiet text-sm">{detail}</span>}
      </span>
      {chosen && <CheckIcon className="text-accent" />}
    </Base.Item>
  )
}

export const MenuSeparator = () => <Base.Separator className="my-1 h-px bg-line" />

/**
 * A plain element and not an item, so the arrow keys pass over it.
 */
export function MenuLabel({ children }: { children: ReactNode }) {
  return <div className="px-2 pt-2 pb-1 font-medium text-quiet text-sm">{children}</div>
}
