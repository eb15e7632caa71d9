/*
 * Draws radio options as a column of boxed rows, each with a label and perhaps a detail below it.
 * Everything but `options` is passed on to `Radios`, with a fixed `className` after it that wins
 * over one in the group's props. Each row is a `label` around its radio, so a click on the words
 * chooses it too.
 */
import { Radio } from '@base-ui/react/radio'
import type { ReactNode } from 'react'
import { Radios, type RadiosProps } from './radios.tsx'

interface ChoiceListProps<Value extends string> extends RadiosProps<Value> {
  /**
   * `value` is also the React key, so no two options may share one. Without `detail` the second
   * line is left out.
   */
  options: { value: Value; label: ReactNode; detail?: ReactNode }[]
}

/** Choices that need a word of explanation, one below the other; for a few short ones there is `Choice`. */
export const ChoiceList = <Value extends string>({ options, ...group }: ChoiceListProps<Value>) => (
  <Radios {...group} className="flex flex-col overflow-hidden rounded-box border border-line bg-card">
    {options.map(({ value, label, detail }) => (
      // biome-ignore lint/a11y/noLabelWithoutControl: the radio inside is the control
      <label
        key={value}
        className="flex select-none items-start gap-3 border-line px-3 py-2.5 not-first:border-t has-data-checked:bg-chosen not-has-data-checked:has-enabled:hover:bg-hover"
      >
        <Radio.Root
          value={value}
          className="mt-0.5 grid size-4 shrink-0 place-items-center rounded-full border border-line-hover bg-card data-checked:border-accent data-disabled:opacity-50"
        >
          <Radio.Indicator className="size-2 rounded-full bg-accent" />
        </Radio.Root>
        <span className="min-w-0 flex-1">
          <span className="block font-medium">{label}</span>
          {detail && <span className="mt-0.5 block text-quiet text-sm leading-normal">{detail}</span>}
        </span>
      </label>
    ))}
  </Radios>
)
