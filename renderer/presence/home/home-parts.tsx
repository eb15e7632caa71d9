// The shapes that the home is made of.
import { type ReactNode, useId } from 'react'
import { ChevronRightIcon } from '../../ui/icons.tsx'

const TONES = { accent: 'bg-accent', warn: 'bg-warn', good: 'bg-good', bad: 'bg-bad', neutral: 'bg-line-strong' }

export type Tone = keyof typeof TONES

export const Dot = ({ tone }: { tone: Tone }) => (
  <span aria-hidden data-tone={tone} className={`size-[7px] shrink-0 rounded-full ${TONES[tone]}`} />
)

export const Eyebrow = ({ children }: { children: ReactNode }) => (
  <span className="block font-medium text-[0.72rem] text-hint uppercase tracking-[0.08em]">{children}</span>
)

export function HomeSection({ eyebrow, title, children }: { eyebrow: string; title: string; children: ReactNode }) {
  const id = useId()
  return (
    <section aria-labelledby={id}>
      <Eyebrow>{eyebrow}</Eyebrow>
      <h2 id={id} className="mt-0.5 mb-3 font-semibold text-lg">
        {title}
      </h2>
      {children}
    </section>
  )
}

interface TerritoryProps {
  icon: ReactNode
  eyebrow: string
  title: string
  detail: string
  onOpen: () => void
}

/** One thing that a companion has beyond its chats: how it stands, and the way there. */
export const Territory = ({ icon, eyebrow, title, detail, onOpen }: TerritoryProps) => (
  <button
    type="button"
    onClick={onOpen}
    className="group flex min-w-0 flex-col gap-2.5 rounded-box border border-line bg-card p-4 text-left transition-colors hover:border-line-hover"
  >
    <span className="flex w-full items-center gap-3">
      <span className="grid size-9 shrink-0 place-items-center rounded-full bg-chosen text-accent">{icon}</span>
      <span className="min-w-0 flex-1">
        <Eyebrow>{eyebrow}</Eyebrow>
        <span className="block font-semibold">{title}</span>
      </span>
      <ChevronRightIcon className="shrink-0 text-hint opacity-0 transition-opacity group-hover:opacity-100 group-focus-visible:opacity-100" />
    </span>
    <span className="wrap-anywhere min-h-[2lh] text-pretty text-quiet text-sm leading-normal">{detail}</span>
  </button>
)
