import { useState } from 'react'
import { Chevron } from '../ui/disclosure.tsx'
import { remember, remembered } from '../ui/remembered.ts'

/** A fold that stays as the person left it, where the window can store that. */
export function useFold(name: string, atFirst: boolean) {
  const key = `tallowmere.skills.${name}`
  const [open, setOpen] = useState(() => {
    const stored = remembered(key)
    return stored === 'open' || (stored !== 'closed' && atFirst)
  })
  function onToggle() {
    setOpen(!open)
    remember(key, open ? 'closed' : 'open')
  }
  return { open, onToggle }
}

interface FoldHeaderProps extends ReturnType<typeof useFold> {
  title: string
  count: number | undefined
  /** A label inside a section, and not a section's own heading. */
  small?: boolean
}

export function FoldHeader({ title, count, open, onToggle, small }: FoldHeaderProps) {
  const Heading = small ? 'h3' : 'h2'
  return (
    <Heading className={small ? 'font-medium' : 'font-semibold text-lg'}>
      <button
        type="button"
        aria-expanded={open}
        onClick={onToggle}
        className="-mx-1.5 flex min-h-7 items-center gap-2 rounded-control px-1.5 transition-colors hover:bg-hover"
      >
        {title} {count !== undefined && <span className="font-normal text-base text-hint">{count}</span>}
        <span className="text-quiet">
          <Chevron open={open} />
        </span>
      </button>
    </Heading>
  )
}
