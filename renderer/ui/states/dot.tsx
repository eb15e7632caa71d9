const TONES = { accent: 'bg-accent', warn: 'bg-warn', good: 'bg-good', bad: 'bg-bad', neutral: 'bg-line-hover' }

export type Tone = keyof typeof TONES

/** How something stands, at a glance; the words beside it say the same. */
export const Dot = ({ tone }: { tone: Tone }) => (
  <span aria-hidden data-tone={tone} className={`block size-[7px] shrink-0 rounded-full ${TONES[tone]}`} />
)
