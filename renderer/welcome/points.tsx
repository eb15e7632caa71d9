import type { ReactNode } from 'react'

/** A few sentences to take in one by one; each is an `li`. */
export const Points = ({ children }: { children: ReactNode }) => (
  <ul className="flex list-disc flex-col gap-2 pl-5 marker:text-hint">{children}</ul>
)
