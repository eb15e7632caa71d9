import type { ComponentProps, ReactNode } from 'react'
import { Tooltip } from './tooltip.tsx'

interface IconButtonProps extends ComponentProps<'button'> {
  /** What it does: its name for screen readers and, unless there is more to say, its tooltip. */
  label: string
  tooltip?: ReactNode
  small?: boolean
  /** Pressed in, for a button that switches something. */
  on?: boolean
}

export function IconButton({ label, tooltip = label, small, on, className = '', ...props }: IconButtonProps) {
  const look = on ? 'bg-chosen text-accent' : 'text-quiet enabled:hover:bg-hover enabled:hover:text-ink'
  return (
    <Tooltip text={tooltip}>
      <button
        type="button"
        aria-label={label}
        aria-description={typeof tooltip === 'string' && tooltip !== label ? tooltip : undefined}
        aria-pressed={on}
        className={`grid shrink-0 place-items-center rounded-control transition-colors disabled:opacity-50 ${small ? 'size-7' : 'size-[34px]'} ${look} ${className}`}
        {...props}
      />
    </Tooltip>
  )
}
