/*
 * Shows the ways to plan for later as a short list, with the current one in plain bold and the
 * others as links that change the app's store.
 */
import { useStoreApi } from '../../store/use-app-store.tsx'
import { TextLink } from '../../ui/text-link.tsx'

/**
 * `Way` is derived from these ids, so a new entry widens the type as well, and its id must be one
 * that `goTo` can lead to.
 */
const WAYS = [
  { id: 'calendar', title: 'Calendar', text: 'Remember an event or reminder.' },
  { id: 'schedules', title: 'Schedules', text: 'Ask your companion to act at a chosen time.' },
  { id: 'intentions', title: 'Intentions', text: 'Keep conversation loose ends, with optional follow-ups.' },
] as const

type Way = (typeof WAYS)[number]['id']

/** Leads from one way of planning to the others, for whoever came to the wrong one. */
export function LaterActions({ current }: { current: Way }) {
  const store = useStoreApi()
  // Intentions open within the settings, the other two are views of their own. For those the
  // settings are closed in the same update as the view changes.
  const goTo = (way: Way) =>
    way === 'intentions' ? store.getState().openSettings(way) : store.setState({ view: way, settingsOpen: false })
  return (
    <nav aria-label="Ways to plan for later" className="text-quiet text-sm leading-relaxed">
      {WAYS.map(({ id, title, text }) => (
        <p key={id}>
          {id === current ? (
            <strong className="font-semibold text-ink">{title}</strong>
          ) : (
            <TextLink onClick={() => goTo(id)}>{title}</TextLink>
          )}{' '}
          · {text}
        </p>
      ))}
    </nav>
  )
}
