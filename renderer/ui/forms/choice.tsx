import { Radio } from '@base-ui/react/radio'
import type { ReactNode } from 'react'
import { Radios, type RadiosProps } from './radios.tsx'

interface ChoiceProps<Value extends string> extends RadiosProps<Value> {
  options: { value: Value; label: ReactNode }[]
}

/** A few short choices side by side, one of them taken. Choosing that one again is told as well. */
export const Choice = <Value extends string>({ options, ...group }: ChoiceProps<Value>) => (
  <Radios {...group} className="inline-flex w-fit flex-wrap gap-0.5 rounded-box bg-well p-0.5">
    {options.map(({ value, label }) => (
      <Radio.Root
        key={value}
        value={value}
        onClick={() => value === group.value && group.onChange(value)}
        className="flex h-[30px] cursor-pointer select-none items-center rounded-[8px] px-3 text-quiet transition-colors hover:text-ink data-[checked]:bg-card data-[checked]:font-medium data-[checked]:text-ink data-[disabled]:opacity-50 data-[checked]:shadow-sm"
      >
        {label}
      </Radio.Root>
    ))}
  </Radios>
)
