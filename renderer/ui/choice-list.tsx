import { Radio } from '@base-ui/react/radio'
import { RadioGroup } from '@base-ui/react/radio-group'
import { type ReactNode, useId } from 'react'

interface ChoiceListProps<Value extends string> {
  label: string
  /** The label is read out but not shown: a heading above says it already. */
  quietLabel?: boolean
  /** One that isn't offered leaves every option free. */
  value: Value | null
  options: { value: Value; label: ReactNode; detail?: ReactNode }[]
  onChange: (value: Value) => void
  disabled?: boolean
}

/** Choices that need a word of explanation, one below the other; for a few short ones there is `Choice`. */
export function ChoiceList<Value extends string>(props: ChoiceListProps<Value>) {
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
        className="flex flex-col overflow-hidden rounded-box border border-line bg-card"
      >
        {options.map(option => (
          // biome-ignore lint/a11y/noLabelWithoutControl: the radio inside is the control
          <label
            key={option.value}
            className="flex select-none items-start gap-3 border-line px-3 py-2.5 not-first:border-t has-data-checked:bg-chosen not-has-data-checked:has-enabled:hover:bg-hover"
          >
            <Radio.Root
              value={option.value}
              className="mt-0.5 grid size-4 shrink-0 place-items-center rounded-full border border-line-hover bg-card data-checked:border-accent data-disabled:opacity-50"
            >
              <Radio.Indicator className="size-2 rounded-full bg-accent" />
            </Radio.Root>
            <span className="min-w-0 flex-1">
              <span className="block font-medium">{option.label}</span>
              {option.detail && <span className="mt-0.5 block text-quiet text-sm leading-normal">{option.detail}</span>}
            </span>
          </label>
        ))}
      </RadioGroup>
    </div>
  )
}
