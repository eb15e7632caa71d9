import { type ReactNode, useId } from 'react'

interface SectionProps {
  title: ReactNode
  /** What it is for, in a sentence. */
  lead?: ReactNode
  /** Stands at the other end of the heading's line. */
  beside?: ReactNode
  children?: ReactNode
}

/** A part of a page, under a heading of its own. */
export function Section({ title, lead, beside, children }: SectionProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className="flex flex-col gap-3">
      <header className="flex flex-wrap items-center justify-between gap-x-4 gap-y-1">
        <h2 id={id} className="font-semibold text-lg">
          {title}
        </h2>
        {beside}
        {lead && <p className="w-full text-quiet leading-normal">{lead}</p>}
      </header>
      {children}
    </section>
  )
}
