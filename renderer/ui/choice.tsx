import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import { type ReactNode, useId } from 'react'

interface ChoiceProps<Value extends string> {
  label: string
  /** The label is read out but not shown: what is chosen is plain to see. */
  quietLabel?: boolean
  value: Value
  options: { value: Value; label: ReactNode }[]
  /** Also told when the one that is taken is chosen again. */
  onChange: (value: Value) => void
  disabled?: boolean
}

/** A few short choices side by side, one of them taken. */
export function Choice<Value extends string>(props: ChoiceProps<Value>) {
  const { label, quietLabel, value, options, onChange, disabled } = props
  const id = useId()
  return (
    <div className="flex flex-col gap-1.5">
      <span id={id} className={quietLabel ? 'sr-only' : 'font-medium'}>
        {label}
      </span>
      <RadioGroup
        aria-labelledby={id}
        value={value}
        onValueChange={next => onChange(next as Value)}
        disabled={disabled}
        className="inline-flex w-fit gap-0.5 rounded-box bg-well p-0.5"
      >
        {options.map(option => (
          <Radio.Root
            key={option.value}
            value={option.value}
            onClick={() => option.value === value && onChange(value)}
            className="flex h-[30px] cursor-pointer select-none items-center rounded-[8px] px-3 text-quiet transition-colors hover:text-ink data-[checked]:bg-card data-[checked]:font-medium data-[checked]:text-ink data-[disabled]:opacity-50 data-[checked]:shadow-sm"
          >
            {option.label}
          </Radio.Root>
        ))}
      </RadioGroup>
    </div>
  )
}
