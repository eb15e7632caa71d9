/*
 * Gives the builder's pages a shared heading: a title with an explanation below it.
 */
import type { ReactNode } from 'react'

export const PageHeading = ({ title, children }: { title: string; children: ReactNode }) => (
  <header>
    <h3 className="font-semibold text-lg">{title}</h3>
    <p className="mt-1 text-quiet leading-normal">{children}</p>
  </header>
)
