import { type ComponentProps, useEffect, useState } from 'react'
import { announce } from './keyboard/announce.ts'
import { Spinner } from './states/spinner.tsx'

const LOOKS = {
  /** The one step that a screen proposes. */
  first: 'border-transparent bg-accent text-on-accent not-aria-disabled:hover:bg-accent-hover',
  normal:
    'border-line-strong bg-card text-ink not-aria-disabled:hover:border-line-hover not-aria-disabled:hover:bg-hover',
  plain: 'border-transparent text-quiet not-aria-disabled:hover:bg-hover not-aria-disabled:hover:text-ink',
  danger: 'border-transparent bg-bad text-page not-aria-disabled:hover:opacity-90',
}

interface ButtonProps extends Omit<ComponentProps<'button'>, 'onFocus' | 'onBlur'> {
  look?: keyof typeof LOOKS
  small?: boolean
  /** Work that this button began: it shows a spinner and takes no second click. */
  busy?: boolean
  /** For one to which a closing dialog gives the keyboard back, perhaps while it is off. */
  staysFocusable?: boolean
}

export function Button(props: ButtonProps) {
  const { look = 'normal', small, busy, disabled, staysFocusable, className = '', children, onClick, ...rest } = props
  /** A disabled button would lose the keyboard, and the person with it their place. */
  const [hasKeyboard, setHasKeyboard] = useState(false)
  useEffect(() => {
    if (busy) announce('Working…')
  }, [busy])
  const isOff = disabled || busy
  const size = small ? 'h-7 px-2.5 text-sm' : 'h-[34px] px-3.5'
  return (
    <button
      type="button"
      {...rest}
      disabled={isOff && !hasKeyboard && !staysFocusable}
      aria-disabled={isOff || undefined}
      aria-busy={busy || undefined}
      onClick={event => (isOff ? event.preventDefault() : onClick?.(event))}
      onFocus={() => setHasKeyboard(true)}
      // When another window comes to the front, the button loses the focus and is still the active element.
      onBlur={event => setHasKeyboard(document.activeElement === event.currentTarget)}
      className={`inline-flex shrink-0 items-center justify-center gap-2 whitespace-nowrap rounded-control border font-medium transition-colors aria-disabled:cursor-default aria-disabled:opacity-50 ${size} ${LOOKS[look]} ${className}`}
    >
      {busy && <Spinner size={14} />}
      {children}
    </button>
  )
}
