/*
 * Quiet lines that open what lies behind them, and a scrolling box for raw text. `Disclosure`
 * keeps the open state itself and hands it to `QuietToggle`, which reports the opposite on a
 * click, and to `Chevron`, which turns a quarter to point down.
 */
import { type ReactNode, useState } from 'react'
import { ChevronRightIcon } from './icons.tsx'
import { scrollsByKeys } from './keyboard/scrolls-by-keys.ts'

interface QuietToggleProps {
  open: boolean
  /**
   * Gets the state that is wanted next, not the present one.
   */
  onToggle: (open: boolean) => void
  tooltip?: string
  children: ReactNode
}

/** A line that opens what is behind it. */
export const QuietToggle = ({ open, onToggle, tooltip, children }: QuietToggleProps) => (
  <button
    type="button"
    aria-expanded={open}
    title={tooltip}
    onClick={() => onToggle(!open)}
    className="-mx-1.5 flex min-h-7 max-w-[calc(100%+12px)] items-center gap-2 rounded-control px-1.5 text-left text-quiet text-sm transition-colors hover:bg-hover hover:text-ink"
  >
    {children}
  </button>
)

interface DisclosureProps {
  summary: ReactNode
  className?: string
  /**
   * A function, so that nothing is built while the line is closed. It runs again at each render
   * while open, and closing unmounts what it made, along with any state kept in there.
   */
  children: () => ReactNode
}

/** A quiet line that opens; what is behind it is made only then. */
export function Disclosure({ summary, className = '', children }: DisclosureProps) {
  const [open, setOpen] = useState(false)
  return (
    <div className={className}>
      <QuietToggle open={open} onToggle={setOpen}>
        <Chevron open={open} />
        {summary}
      </QuietToggle>
      {open && children()}
    </div>
  )
}

export const Chevron = ({ open }: { open: boolean }) => (
  <ChevronRightIcon size={14} className={`shrink-0 transition-transform ${open ? 'rotate-90' : ''}`} />
)

/** Text as a machine wrote it, in a box that scrolls. */
export const RawText = ({ bad, children }: { bad?: boolean; children: string }) => (
  <pre
    ref={scrollsByKeys}
    className={`mt-1.5 max-h-72 overflow-auto whitespace-pre-wrap break-words rounded-box bg-well px-3 py-2 font-mono text-xs leading-relaxed ${bad ? 'text-bad' : ''}`}
  >
    {children}
  </pre>
)
