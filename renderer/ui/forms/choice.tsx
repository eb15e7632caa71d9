import { Radio } from '@base-ui/react/radio'
import type { ReactNode } from 'react'
import { Radios, type RadiosProps } from './radios.tsx'

interface ChoiceProps<Value extends string> extends RadiosProps<Value> {
  options: { value: Value; label: ReactNode }[]
}

/** The look of choices side by side, also for tabs. */
export const SEGMENTS = {
  row: 'inline-flex w-fit gap-0.5 rounded-box bg-well p-0.5',
  segment:
    'flex h-[30px] cursor-pointer select-none items-center rounded-[8px] px-3 text-quiet transition-colors hover:text-ink data-[disabled]:opacity-50 taken:bg-card taken:font-medium taken:text-ink taken:shadow-sm',
}

/** A few short choices side by side, one of them taken. Choosing that one again is told as well. */
export const Choice = <Value extends string>({ options, ...group }: ChoiceProps<Value>) => (
  <Radios {...group} className={`${SEGMENTS.row} flex-wrap`}>
    {options.map(({ value, label }) => (
      <Radio.Root
        key={value}
        value={value}
        onClick={() => value === group.value && group.onChange(value)}
        className={SEGMENTS.segment}
      >
        {label}
      </Radio.Root>
    ))}
  </Radios>
)
