import { type ReactNode, useId } from 'react'

interface SectionProps {
  title: ReactNode
  /** What it is for, in a sentence. */
  lead?: ReactNode
  children?: ReactNode
}

/** A part of a page of settings, under a heading of its own. */
export function Section({ title, lead, children }: SectionProps) {
  const id = useId()
  return (
    <section aria-labelledby={id} className="flex flex-col gap-4">
      <header>
        <h2 id={id} className="font-semibold text-lg">
          {title}
        </h2>
        {lead && <p className="mt-1 text-quiet leading-normal">{lead}</p>}
      </header>
      {children}
    </section>
  )
}
