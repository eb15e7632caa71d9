// The shapes that the home is made of.
import { type ReactNode, useId } from 'react'

/**
 * The class names are written out in full because Tailwind finds classes by scanning the source;
 * one put together as `bg-${tone}` would get no style.
 */
const TONES = { accent: 'bg-accent', warn: 'bg-warn', good: 'bg-good', bad: 'bg-bad', neutral: 'bg-line-strong' }

/**
 * Taken from the keys above, so a tone can't be used without a class for it.
 */
export type Tone = keyof typeof TONES

/**
 * Hidden from screen readers, so the text beside it has to carry the meaning of the colour.
 */
export const Dot = ({ tone }: { tone: Tone }) => (
  <span aria-hidden data-tone={tone} className={`size-[7px] shrink-0 rounded-full ${TONES[tone]}`} />
)

/**
 * A span shown as a block, because Territory puts it inside a button, where a paragraph or div
 * isn't allowed.
 */
export const Eyebrow = ({ children }: { children: ReactNode }) => (
  <span className="block font-medium text-[0.72rem] text-hint uppercase tracking-[0.08em]">{children}</span>
)

export function HomeSection({ eyebrow, title, children }: { eyebrow: string; title: string; children: ReactNode }) {
  // An id for each instance links the section to its own heading, which makes it a region named by
  // its title. The eyebrow stays outside the heading and so out of that name.
  const id = useId()
  return (
    <section aria-labelledby={id}>
      <div className="mb-3 flex flex-wrap items-baseline justify-between gap-x-4">
        <h2 id={id} className="font-semibold text-lg">
          {title}
        </h2>
        <Eyebrow>{eyebrow}</Eyebrow>
      </div>
      {children}
    </section>
  )
}

interface TerritoryProps {
  icon: ReactNode
  eyebrow: string
  title: string
  /**
   * The finished line, with loading and failure already put into words by the caller.
   */
  detail: string
  onOpen: () => void
}

/** One thing that a companion has beyond its chats: how it stands, and the way there. */
export const Territory = ({ icon, eyebrow, title, detail, onOpen }: TerritoryProps) => (
  <button
    type="button"
    onClick={onOpen}
    className="flex min-w-0 items-start gap-3 rounded-box border border-line bg-card px-4 py-3 text-left transition-colors hover:border-line-hover"
  >
    <span className="mt-1 grid size-9 shrink-0 place-items-center rounded-full bg-chosen text-accent">{icon}</span>
    <span className="flex min-w-0 flex-1 flex-col gap-0.5">
      <span className="flex flex-row-reverse items-baseline justify-between gap-x-3">
        <Eyebrow>{eyebrow}</Eyebrow>
        <span className="font-semibold">{title}</span>
      </span>
      {/* Room for two lines, so that nothing moves when the reading comes. */}
      <span className="wrap-anywhere min-h-[2lh] text-pretty text-quiet text-sm leading-normal">{detail}</span>
    </span>
  </button>
)
