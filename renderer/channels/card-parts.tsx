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

export const Note = ({ children }: { children: ReactNode }) => (
  <p className="text-quiet text-sm leading-normal">{children}</p>
)

export const Id = ({ children }: { children: string }) => <span className="font-mono text-sm">{children}</span>

export const Dot = ({ on }: { on: boolean }) => (
  <span aria-hidden className={`size-2 shrink-0 rounded-full ${on ? 'bg-good' : 'bg-line-hover'}`} />
)
