import { useState } from 'react'

interface StepCountProps {
  value: number
  /** Otherwise the keyboard goes past it: coming here chooses it. */
  inUse: boolean
  onFocus: () => void
  onChange: (steps: number) => void
}

/** "Every 25 steps", with the number to type. */
export function StepCount({ value, inUse, onFocus, onChange }: StepCountProps) {
  /** The field may be empty for a moment; what counts is never less than 1. */
  const [typed, setTyped] = useState<string | null>(null)
  const settle = () => setTyped(null)
  return (
    <span className="-mt-1 flex items-center gap-2">
      Every
      <input
        type="number"
        min={1}
        max={10_000}
        aria-label="Steps between dreams"
        tabIndex={inUse ? 0 : -1}
        value={typed ?? value}
        onFocus={onFocus}
        onChange={({ target }) => {
          setTyped(target.value)
          onChange(Math.max(1, Math.round(Number(target.value)) || 1))
        }}
        onBlur={settle}
        onKeyDown={event => {
          if (event.key === 'Enter') settle()
          // These keys are for the number, not for the choices around it.
          if (/^(?:Arrow|Home|End)/.test(event.key)) event.stopPropagation()
        }}
        className="h-7 w-20 rounded-control border border-line-strong bg-card px-2 font-normal hover:border-line-hover focus:border-accent focus:outline-none"
      />
      steps
    </span>
  )
}
