// Own events and the entries of subscriptions, on one line of time.
import { bounds, type Span } from '../../../bridge/calendar-time.ts'
import type { CalendarEvent, CalendarOccurrence } from '../../../bridge/requests/calendar.ts'

export interface Placed extends Span {
  occurrence: CalendarOccurrence
}

export const toOccurrence = (event: CalendarEvent): CalendarOccurrence => ({
  id: event.id,
  eventId: event.id,
  source: 'tallowmere',
  sourceName: 'Tallowmere',
  title: event.title,
  start: event.start,
  end: event.end,
  allDay: event.allDay,
  location: event.location,
  notes: event.notes,
  reminderMinutes: event.reminderMinutes,
  remindAgentId: event.remindAgentId,
  revision: event.revision,
  readOnly: false,
})

/** Those that overlap the window, earliest first; those that start together keep their order. */
export function placeInWindow(occurrences: CalendarOccurrence[], from: number, to: number): Placed[] {
  if (to <= from) return []
  const placed: Placed[] = []
  for (const occurrence of occurrences) {
    const span = bounds(occurrence.start, occurrence.end, occurrence.allDay)
    if (span && span.to > from && span.from < to) placed.push({ occurrence, ...span })
  }
  return placed.sort((a, b) => a.from - b.from)
}
