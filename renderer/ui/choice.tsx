import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import type { ReactNode } from 'react'

interface ChoiceProps<Value extends string> {
  label: string
  value: Value
  options: { value: Value; label: ReactNode }[]
  onChange: (value: Value) => void
  disabled?: boolean
}

/** A few short choices side by side, one of them taken. */
export function Choice<Value extends string>({ label, value, options, onChange, disabled }: ChoiceProps<Value>) {
  return (
    <RadioGroup
      aria-label={label}
      value={value}
      onValueChange={next => onChange(next as Value)}
      disabled={disabled}
      className="inline-flex gap-0.5 rounded-box bg-well p-0.5"
    >
      {options.map(option => (
        <Radio.Root
          key={option.value}
          value={option.value}
          className="flex h-[30px] cursor-pointer select-none items-center rounded-[8px] px-3 text-quiet transition-colors hover:text-ink data-[checked]:bg-card data-[checked]:font-medium data-[checked]:text-ink data-[disabled]:opacity-50 data-[checked]:shadow-sm"
        >
          {option.label}
        </Radio.Root>
      ))}
    </RadioGroup>
  )
}
