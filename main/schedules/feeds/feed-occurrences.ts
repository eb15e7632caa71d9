// From the text of a feed to its occurrences in a window.
import { randomUUID } from 'node:crypto'
import { localDate, type Span } from '../../../bridge/calendar-time.ts'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { type Component, parseComponents, property, textOf } from './feed-components.ts'
import { type Instance, isCancelled, sequenceOf, seriesInstances, singleInstance } from './feed-series.ts'
import { feedZones } from './feed-zones.ts'
import { withinTime } from './within-time.ts'

const MAX_OCCURRENCES = 5000

export interface FeedJob {
  text: string
  /** The subscription. */
  source: { id: string; name: string }
  window: Span
  /** An event that takes longer to expand is skipped. */
  eventMs: number
}

const isChange = (event: Component) => property(event, 'recurrence-id') !== undefined

/**
 * Some feeds keep what an event was before it was changed. Its highest SEQUENCE counts. Events that share a UID at the same
 * one are different events.
 */
function newestRevisions(events: Component[]): Component[] {
  const newest = new Map<string, number>()
  for (const event of events) {
    const uid = textOf(event, 'uid')
    if (uid && !isChange(event)) newest.set(uid, Math.max(newest.get(uid) ?? 0, sequenceOf(event)))
  }
  return events.filter(event => isChange(event) || sequenceOf(event) >= (newest.get(textOf(event, 'uid')) ?? 0))
}

/** Null when the text is no calendar after all. */
export function feedOccurrences({ text, source, window, eventMs }: FeedJob): CalendarOccurrence[] | null {
  const components = parseComponents(text)
  if (!components) return null
  const events = newestRevisions(components.filter(([name]) => name === 'vevent'))
  const reading = { window, zones: feedZones(components, new Date(window.to).getFullYear(), eventMs) }
  // Of two changes of one instance the later counts.
  const changes = events.filter(isChange).sort((a, b) => sequenceOf(a) - sequenceOf(b))
  const changesByUid = Map.groupBy(changes, event => textOf(event, 'uid'))
  const seriesUids = new Set(events.filter(event => !isChange(event)).map(event => textOf(event, 'uid')))

  function instancesOf(event: Component, limit: number): Instance[] {
    const uid = textOf(event, 'uid')
    // Who was invited to one instance alone has no series for it.
    if (isChange(event)) return uid && seriesUids.has(uid) ? [] : singleInstance(event, reading)
    if (isCancelled(event)) return []
    const changes = (uid && changesByUid.get(uid)) || []
    const isSeries = changes.length > 0 || property(event, 'rrule') || property(event, 'rdate')
    return isSeries
      ? withinTime(eventMs, () => seriesInstances(event, changes, reading, limit))
      : singleInstance(event, reading)
  }

  const occurrences: CalendarOccurrence[] = []
  for (const event of events) {
    if (occurrences.length >= MAX_OCCURRENCES) break
    try {
      const instances = instancesOf(event, MAX_OCCURRENCES - occurrences.length)
      const uid = textOf(event, 'uid') || randomUUID()
      occurrences.push(...instances.map(instance => toOccurrence(instance, uid, source)))
    } catch {
      // One event that can't be understood doesn't cost the person the others.
    }
  }
  return occurrences
}

function toOccurrence(
  { event, start, end, allDay }: Instance,
  uid: string,
  source: FeedJob['source'],
): CalendarOccurrence {
  const written = allDay ? localDate : (moment: number) => new Date(moment).toISOString()
  const begins = written(start)
  return {
    id: `${source.id}:${uid}:${begins}`,
    eventId: uid,
    source: source.id,
    sourceName: source.name,
    title: cutText(textOf(event, 'summary').trim(), 200) || '(no title)',
    start: begins,
    end: end === null ? null : written(end),
    allDay,
    location: cutText(textOf(event, 'location'), 300) || null,
    notes: null,
    reminderMinutes: null,
    remindAgentId: null,
    revision: 0,
    readOnly: true,
  }
}
