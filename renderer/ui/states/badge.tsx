import type { ReactNode } from 'react'

const LOOKS = { neutral: 'bg-well text-quiet', accent: 'bg-chosen text-accent', warn: 'bg-well text-warn' }

interface BadgeProps {
  tone?: keyof typeof LOOKS
  title?: string
  children: ReactNode
}

/** A word or two beside a name, on how or where that thing is. */
export const Badge = ({ tone = 'neutral', title, children }: BadgeProps) => (
  <span
    title={title}
    className={`max-w-56 shrink-0 truncate rounded-full px-2 py-0.5 font-normal text-xs ${LOOKS[tone]}`}
  >
    {children}
  </span>
)
