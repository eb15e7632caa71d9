import type { ReactNode } from 'react'

interface ChipProps {
  pressed: boolean
  onClick: () => void
  children: ReactNode
}

/** One of several offered values, with the one in force pressed in. */
export const Chip = ({ pressed, onClick, children }: ChipProps) => (
  <button
    type="button"
    aria-pressed={pressed}
    onClick={onClick}
    className="h-[30px] rounded-full border border-line-strong bg-card px-3 text-sm transition-colors hover:border-line-hover hover:bg-hover aria-pressed:border-accent aria-pressed:bg-chosen aria-pressed:font-medium"
  >
    {children}
  </button>
)
