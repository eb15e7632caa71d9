import type { ComponentProps, ReactNode } from 'react'
import { Menu } from '../../ui/overlays/menu.tsx'
import { Tooltip } from '../../ui/tooltip.tsx'
import { backToWriting } from './composer-focus.ts'

interface ToolbarChipProps extends ComponentProps<'button'> {
  /** Its name for screen readers and, unless there is more to say, its tooltip. */
  label: string
  tooltip?: ReactNode
}

/** A small button below the message field that shows a choice and opens its menu. */
export const ToolbarChip = ({ label, tooltip = label, className = '', ...props }: ToolbarChipProps) => (
  <Tooltip text={tooltip}>
    <button
      type="button"
      aria-label={label}
      aria-description={typeof tooltip === 'string' && tooltip !== label ? tooltip : undefined}
      className={`flex h-8 shrink-0 items-center gap-1.5 whitespace-nowrap rounded-control px-2 text-sm transition-colors enabled:hover:bg-hover enabled:hover:text-ink disabled:opacity-50 data-[popup-open]:bg-hover data-[popup-open]:text-ink ${className || 'text-quiet'}`}
      {...props}
    />
  </Tooltip>
)

/** The menu of a chip. */
export const ToolbarMenu = (props: ComponentProps<typeof Menu>) => (
  <Menu side="top" finalFocus={backToWriting} {...props} />
)
