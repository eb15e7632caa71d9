// The small pieces that a card is made of.
import { type ReactNode, useId } from 'react'

export function Group({ title, children }: { title: string; children: ReactNode }) {
  const id = useId()
  return (
    <section aria-labelledby={id} className="flex flex-col gap-2">
      <h3 id={id} className="font-medium">
        {title}
      </h3>
      {children}
    </section>
  )
}

/** Words at the left, what can be done at the right. */
export const Row = ({ text, title, children }: { text: ReactNode; title?: string; children?: ReactNode }) => (
  <li className="flex min-h-7 flex-wrap items-center gap-x-2 gap-y-1">
    <span title={title} className="wrap-anywhere min-w-40 flex-1 leading-normal">
      {text}
    </span>
    {children}
  </li>
)

export const Rows = ({ children }: { children: ReactNode }) => <ul className="flex flex-col gap-1.5">{children}</ul>

export const Id = ({ children }: { children: string }) => <span className="font-mono text-sm">{children}</span>
