import { type ComponentProps, type ReactNode, useId } from 'react'
import { ChevronDownIcon } from '../icons.tsx'

const BOX =
  'w-full rounded-control border border-line-strong bg-card px-3 text-ink placeholder:text-hint hover:border-line-hover focus:border-accent focus:outline-none disabled:opacity-50 aria-invalid:border-bad'

interface Described {
  label: ReactNode
  hint?: ReactNode
  error?: string | null
  /** The label is read out but not shown: what the field is for is plain to see. */
  quietLabel?: boolean
}

function useDescription({ label, hint, error, quietLabel }: Described) {
  const id = useId()
  const below = error || hint
  return {
    control: { id, 'aria-invalid': error ? true : undefined, 'aria-describedby': below ? `${id}-below` : undefined },
    wrap: (control: ReactNode, className = '') => (
      // A label that is only heard has its place in here: outside, it would make a page longer than it looks.
      <div className={`relative flex flex-col gap-1.5 ${className}`}>
        <label htmlFor={id} className={quietLabel ? 'sr-only' : 'font-medium'}>
          {label}
        </label>
        {control}
        {below && (
          <p
            id={`${id}-below`}
            role={error ? 'alert' : undefined}
            className={`text-sm ${error ? 'text-bad' : 'text-quiet'}`}
          >
            {below}
          </p>
        )}
      </div>
    ),
  }
}

/** For what isn't prose: an address, a key, a code. */
const CODE = { autoComplete: 'off', spellCheck: false }

/** Dates and times are typed in the order in which this computer writes them, whatever language the page has. */
const langOf = (type?: string) =>
  type?.startsWith('date') || type === 'time' ? Intl.DateTimeFormat().resolvedOptions().locale : undefined

type FieldProps = Described & ComponentProps<'input'> & { code?: boolean }

export function Field({ label, hint, error, quietLabel, code, className, ...props }: FieldProps) {
  const { control, wrap } = useDescription({ label, hint, error, quietLabel })
  const look = `${BOX} h-[34px] text-ellipsis ${code ? 'font-mono text-sm' : ''}`
  return wrap(
    <input className={look} lang={langOf(props.type)} {...control} {...(code && CODE)} {...props} />,
    className,
  )
}

type SelectProps = Described & ComponentProps<'select'>

/** One of many: the system's own list, in which one finds an entry by typing. */
export function Select({ label, hint, error, quietLabel, className, ...props }: SelectProps) {
  const { control, wrap } = useDescription({ label, hint, error, quietLabel })
  return wrap(
    <div className="relative">
      <select className={`${BOX} h-[34px] appearance-none truncate pr-8`} {...control} {...props} />
      <ChevronDownIcon className="pointer-events-none absolute top-[9px] right-2.5 text-quiet" />
    </div>,
    className,
  )
}

type TextAreaProps = Described & ComponentProps<'textarea'>

export function TextArea({ label, hint, error, quietLabel, className, ...props }: TextAreaProps) {
  const { control, wrap } = useDescription({ label, hint, error, quietLabel })
  return wrap(
    <textarea className={`${BOX} min-h-20 resize-y py-2 leading-normal`} {...control} {...props} />,
    className,
  )
}
