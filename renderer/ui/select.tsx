/*
 * Lets the person take one of a fixed list of string values from a popup. The caller holds the
 * value: a choice goes out through `onChange`, and the button shows it once `value` comes back
 * changed. The root gets the options too, so the button can show a label instead of the raw value.
 */
import { Select as Base } from '@base-ui/react/select'
import { CheckIcon, ChevronDownIcon } from './icons.tsx'

interface SelectProps<Value extends string> {
  /**
   * The button's accessible name; it isn't shown.
   */
  label: string
  value: Value
  /**
   * Values must differ, as each is also the React key of its row. `detail` stands outside the
   * item's text, as a quieter line in the list.
   */
  options: { value: Value; label: string; detail?: string }[]
  onChange: (value: Value) => void
  disabled?: boolean
  className?: string
}

export function Select<Value extends string>(props: SelectProps<Value>) {
  const { label, value, options, onChange, disabled, className = '' } = props
  // A null from the library is dropped, so `onChange` gets only real values. The list's z-50 puts
  // it above dialogs at z-30 and menus at z-40.
  return (
    <Base.Root
      items={options}
      value={value}
      onValueChange={next => next !== null && onChange(next)}
      disabled={disabled}
    >
      <Base.Trigger
        aria-label={label}
        className={`flex h-[34px] items-center gap-2 rounded-control border border-line-strong bg-card px-3 text-left transition-colors hover:border-line-hover hover:bg-hover data-[disabled]:opacity-50 ${className}`}
      >
        <Base.Value className="min-w-0 flex-1 truncate" />
        <ChevronDownIcon className="text-quiet" />
      </Base.Trigger>
      <Base.Portal>
        <Base.Positioner sideOffset={8} alignItemWithTrigger={false} className="z-50">
          <Base.Popup className="floats max-h-[min(360px,var(--available-height))] min-w-[var(--anchor-width)] overflow-y-auto rounded-box border border-line bg-card p-1 shadow-lifted outline-none">
            {options.map(option => (
              <Base.Item
                key={option.value}
                value={option.value}
                className="flex min-h-8 select-none items-center gap-2.5 rounded-control px-2 py-1.5 outline-none data-[highlighted]:bg-hover"
              >
                <span className="min-w-0 flex-1">
                  <Base.ItemText className="block">{option.label}</Base.ItemText>
                  {option.detail && <span className="block text-quiet text-sm">{option.detail}</span>}
                </span>
                <Base.ItemIndicator>
                  <CheckIcon className="text-accent" />
                </Base.ItemIndicator>
              </Base.Item>
            ))}
          </Base.Popup>
        </Base.Positioner>
      </Base.Portal>
    </Base.Root>
  )
}
