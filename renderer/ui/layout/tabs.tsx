/*
 * Shows one panel of several, with the names in a row above or in a column at the side. The caller
 * owns the choice: a press reports an id through `onChange`, and the panel changes when that id
 * returns as `value`.
 */
import { Tabs as Base } from '@base-ui/react/tabs'
import type { ReactNode } from 'react'

interface TabsProps<Id extends string> {
  label: string
  /**
   * The `id` is both the React key and what links a name to its panel, so it must be unique within
   * the list.
   */
  tabs: { id: Id; label: ReactNode; panel: ReactNode }[]
  value: Id
  onChange: (id: Id) => void
  /** Names at the side, for a page with many of them. */
  aside?: boolean
}

export function Tabs<Id extends string>({ label, tabs, value, onChange, aside }: TabsProps<Id>) {
  // With `aside` the whole takes its parent's full height, so the parent needs one; the names then
  // scroll by themselves. Only there does the current name carry `data-autofocus`.
  return (
    <Base.Root
      value={value}
      onValueChange={onChange}
      orientation={aside ? 'vertical' : 'horizontal'}
      className={aside ? 'flex h-full min-h-0' : 'flex min-h-0 flex-col gap-4'}
    >
      <Base.List
        aria-label={label}
        className={
          aside
            ? 'flex w-sidebar shrink-0 flex-col gap-0.5 overflow-y-auto border-line border-r bg-sidebar p-2.5'
            : 'flex shrink-0 gap-1 border-line border-b'
        }
      >
        {tabs.map(tab => (
          <Base.Tab
            key={tab.id}
            value={tab.id}
            data-autofocus={aside && tab.id === value ? true : undefined}
            className={`px-3 text-left text-quiet transition-colors hover:text-ink data-[active]:text-ink ${
              aside
                ? 'h-[34px] shrink-0 truncate rounded-control -outline-offset-2 hover:bg-hover data-[active]:bg-chosen data-[active]:font-medium'
                : 'h-9 border-transparent border-b-2 data-[active]:border-accent data-[active]:font-medium'
            }`}
          >
            {tab.label}
          </Base.Tab>
        ))}
      </Base.List>
      {tabs.map(tab => (
        <Base.Panel
          key={tab.id}
          value={tab.id}
          className={`min-w-0 -outline-offset-2 ${aside ? 'min-h-0 flex-1' : ''}`}
        >
          {tab.panel}
        </Base.Panel>
      ))}
    </Base.Root>
  )
}
