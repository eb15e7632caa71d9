import type { ReactNode } from 'react'

interface DetailsRowProps {
  /** Whose details it opens. */
  name: string
  open: boolean
  onToggle: (open: boolean) => void
  className: string
  children: ReactNode
}

/** A row that opens as a whole. Its button lies over its words: a screen reader would skip them inside of it. */
export const DetailsRow = ({ name, open, onToggle, className, children }: DetailsRowProps) => (
  <div className={`relative flex gap-3 rounded-control p-2 transition-colors hover:bg-hover ${className}`}>
    {children}
    <button
      type="button"
      aria-label={`${name} details`}
      aria-expanded={open}
      onClick={() => onToggle(!open)}
      className="absolute inset-0 rounded-control"
    />
  </div>
)
