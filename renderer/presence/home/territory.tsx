import type { ReactNode } from 'react'
import { PRESSABLE_CARD } from '../../ui/layout/card.tsx'
import { Eyebrow } from '../../ui/layout/prose.tsx'

interface TerritoryProps {
  icon: ReactNode
  eyebrow: string
  title: string
  detail: string
  onOpen: () => void
}

/** One thing that a companion has beyond its chats: how it stands, and the way there. */
export const Territory = ({ icon, eyebrow, title, detail, onOpen }: TerritoryProps) => (
  <button type="button" onClick={onOpen} className={`${PRESSABLE_CARD} flex min-w-0 items-start gap-3 p-3`}>
    <span className="grid size-8 shrink-0 place-items-center rounded-control bg-chosen text-accent">{icon}</span>
    <span className="flex min-w-0 flex-1 flex-col gap-0.5">
      <span className="flex flex-row-reverse items-baseline justify-between gap-x-3">
        <Eyebrow>{eyebrow}</Eyebrow>
        <span className="font-medium">{title}</span>
      </span>
      {/* Room for two lines, so that nothing moves when the reading comes. */}
      <span className="wrap-anywhere min-h-[2lh] text-pretty text-quiet text-sm leading-normal">{detail}</span>
    </span>
  </button>
)
