// The quiet words of a page, in their three sizes.
import type { ReactNode } from 'react'

/** What a page is for, at its top. */
export const Lead = ({ children }: { children: ReactNode }) => <p className="text-quiet leading-normal">{children}</p>

/** The small print beside what it is about. */
export const Note = ({ children }: { children: ReactNode }) => (
  <p className="text-quiet text-sm leading-normal">{children}</p>
)

/** A word or two that say what kind of thing follows. */
export const Eyebrow = ({ children }: { children: ReactNode }) => (
  <span className="block font-medium text-[0.72rem] text-hint uppercase tracking-[0.08em]">{children}</span>
)
