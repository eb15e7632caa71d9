import { RadioGroup } from '@base-ui/react/radio-group'
import { type ReactNode, useId } from 'react'

export interface RadiosProps<Value extends string> {
  label: string
  /** The label is read out but not shown: what is chosen is plain to see. */
  quietLabel?: boolean
  /** One that isn't offered leaves every option free. */
  value: Value | null
  onChange: (value: Value) => void
  disabled?: boolean
}

/** Several radio buttons under one label, whatever they look like. */
export function Radios<Value extends string>(props: RadiosProps<Value> & { className: string; children: ReactNode }) {
  const { label, quietLabel, value, onChange, disabled, className, children } = props
  const id = useId()
  return (
    <div className="relative flex flex-col gap-1.5">
      <span id={id} className={quietLabel ? 'sr-only' : 'font-medium'}>
        {label}
      </span>
      <RadioGroup
        aria-labelledby={id}
        value={value}
        onValueChange={next => onChange(next as Value)}
        disabled={disabled}
        className={className}
      >
        {children}
      </RadioGroup>
    </div>
  )
}
