import { useStoreApi } from '../../store/use-app-store.tsx'
import { TextLink } from '../../ui/text-link.tsx'

const WAYS = [
  { id: 'calendar', title: 'Calendar', text: 'Remember an event or reminder.' },
  { id: 'schedules', title: 'Schedules', text: 'Ask your companion to act at a chosen time.' },
] as const

/** Leads from one way of planning to the others, for whoever came to the wrong one. */
export function LaterActions({ current }: { current: (typeof WAYS)[number]['id'] }) {
  const store = useStoreApi()
  return (
    <nav aria-label="Ways to plan for later" className="text-quiet text-sm leading-relaxed">
      {WAYS.map(({ id, title, text }) => (
        <p key={id}>
          {id === current ? (
            <strong className="font-semibold text-ink">{title}</strong>
          ) : (
            <TextLink onClick={() => store.setState({ view: id, settingsOpen: false })}>{title}</TextLink>
          )}{' '}
          · {text}
        </p>
      ))}
    </nav>
  )
}
