// Own events and the entries of subscriptions, on one line of time.
import { bounds, localDate, parseDateTime, type Span } from '../../../bridge/calendar-time.ts'
import type { CalendarEvent, CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { onTheClock } from '../../../ground/computers-zone.ts'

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

/**
 * When it is, as a companion is told: on the person's clock. Whoever moves an event past the next change of the clocks would
 * keep an offset, and be an hour off.
 */
export function toldTimes({ start, end, allDay }: Pick<CalendarOccurrence, 'start' | 'end' | 'allDay'>) {
  const told = (time: string) => (allDay ? time : onTheClock(parseDateTime(time)).slice(0, 16))
  return { start: told(start), end: end && told(end) }
}

/** When it begins, as the person reads it. */
export function shownTime({ start, allDay }: CalendarOccurrence, now: number): string {
  const begins = new Date(bounds(start, null, allDay)!.from)
  const isToday = localDate(begins.getTime()) === localDate(now)
  const day = begins.toLocaleDateString(undefined, { weekday: 'short', day: 'numeric', month: 'short' })
  if (allDay) return isToday ? 'today' : day
  const time = begins.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })
  return isToday ? time : `${day}, ${time}`
}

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
