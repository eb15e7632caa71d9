/*
 * Lays out one built-in tool as a labelled section, with its controls beside the text and its
 * settings in a row beneath. That row is left out when children is falsy, so a caller can pass a
 * bare condition && content.
 */
import type { ReactNode } from 'react'

interface BuiltInCardProps {
  logo: ReactNode
  name: string
  about: ReactNode
  controls: ReactNode
  /** What can be set while it is on. */
  children?: ReactNode
}

export const BuiltInCard = ({ logo, name, about, controls, children }: BuiltInCardProps) => (
  <section aria-label={name} className="p-3">
    <div className="flex items-center gap-3">
      {logo}
      <div className="min-w-0 flex-1">
        <h3 className="font-medium">{name}</h3>
        <div className="text-quiet text-sm leading-snug">{about}</div>
      </div>
      <div className="flex shrink-0 items-center gap-2">{controls}</div>
    </div>
    {children && <div className="mt-3 ml-11 flex flex-wrap items-center gap-3 text-sm">{children}</div>}
  </section>
)
