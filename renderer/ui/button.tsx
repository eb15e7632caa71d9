import type { ComponentProps } from 'react'
import { Spinner } from './spinner.tsx'

const LOOKS = {
  /** The one step that a screen proposes. */
  first: 'border-transparent bg-accent text-on-accent enabled:hover:bg-accent-hover',
  normal: 'border-line-strong bg-card text-ink enabled:hover:border-line-hover enabled:hover:bg-hover',
  plain: 'border-transparent text-quiet enabled:hover:bg-hover enabled:hover:text-ink',
  danger: 'border-transparent bg-bad text-page enabled:hover:opacity-90',
}

interface ButtonProps extends ComponentProps<'button'> {
  look?: keyof typeof LOOKS
  small?: boolean
  /** Work that this button began: it shows a spinner and takes no second click. */
  busy?: boolean
}

export function Button({ look = 'normal', small, busy, disabled, className = '', children, ...props }: ButtonProps) {
  const size = small ? 'h-7 px-2.5 text-sm' : 'h-[34px] px-3.5'
  return (
    <button
      type="button"
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      className={`inline-flex shrink-0 items-center justify-center gap-2 whitespace-nowrap rounded-control border font-medium transition-colors disabled:opacity-50 ${size} ${LOOKS[look]} ${className}`}
      {...props}
    >
      {busy && <Spinner size={14} />}
      {children}
    </button>
  )
}
