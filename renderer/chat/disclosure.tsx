/*
 * Provides a line that folds content in and out, the chevron that turns with it, and a scrolling
 * box for raw text. Disclosure keeps its open state to itself, so a caller can neither read nor
 * set it.
 */
import { type ReactNode, useState } from 'react'
import { ChevronRightIcon } from '../ui/icons.tsx'

interface DisclosureProps {
  summary: ReactNode
  tooltip?: string
  className?: string
  /**
   * A function rather than nodes, so nothing is built while the line is closed. Closing unmounts
   * the content, and state kept inside it is lost.
   */
  children: () => ReactNode
}

/** A quiet line that opens; what is behind it is made only then. */
export function Disclosure({ summary, tooltip, className = '', children }: DisclosureProps) {
  const [open, setOpen] = useState(false)
  return (
    <div className={className}>
      <button
        type="button"
        aria-expanded={open}
        title={tooltip}
        onClick={() => setOpen(!open)}
        className="-mx-1.5 flex min-h-7 max-w-full items-center gap-2 rounded-control px-1.5 text-left text-quiet text-sm transition-colors hover:bg-hover hover:text-ink"
      >
        <Chevron open={open} />
        {summary}
      </button>
      {open && children()}
    </div>
  )
}

/**
 * Points right when closed and down when open.
 */
export const Chevron = ({ open }: { open: boolean }) => (
  <ChevronRightIcon size={14} className={`shrink-0 transition-transform ${open ? 'rotate-90' : ''}`} />
)

/** Text as a machine wrote it, in a box that scrolls. */
export const RawText = ({ bad, children }: { bad?: boolean; children: string }) => (
  <pre
    className={`mt-1.5 max-h-72 overflow-auto whitespace-pre-wrap break-words rounded-box bg-well px-3 py-2 font-mono text-xs leading-relaxed ${bad ? 'text-bad' : ''}`}
  >
    {children}
  </pre>
)
