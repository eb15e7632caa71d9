// The person's own events, who may see them, and what the calendar holds for a stretch of time.
import { randomUUID } from 'node:crypto'
import { localZone, parseDateTime, validCalendarDate } from '../../../bridge/calendar-time.ts'
import type {
  CalendarEvent,
  CalendarEventInput,
  CalendarOccurrence,
  PresenceCalendarSummary,
} from '../../../bridge/requests/calendar.ts'
import { cutText } from '../../../ground/cut-text.ts'
import type { Clock } from '../../system/clock.ts'
import type { CalendarFile } from './calendar-file.ts'
import { type Placed, placeInWindow, toOccurrence } from './time-line.ts'

const GONE = 'That event no longer exists.'

/**
 * Keeps no events itself: each call goes through the file. Readers use `load`, while everything
 * that changes starts with `loadToChange`, which throws when the stored state can't be relied on,
 * and then saves just the part it changed.
 */
export class Calendar {
  readonly #file: CalendarFile
  readonly #clock: Clock

  constructor(file: CalendarFile, clock: Clock) {
    this.#file = file
    this.#clock = clock
  }

  calendarAccess(): string[] {
    return this.#file.load().agentAccess
  }

  /**
   * Returns the new list. Allowing twice or withdrawing what wasn't allowed changes nothing,
   * thanks to the set.
   */
  setCalendarAccess(agentId: string, allow: boolean): string[] {
    const allowed = new Set(this.#file.loadToChange().agentAccess)
    if (allow) allowed.add(agentId)
    else allowed.delete(agentId)
    this.#file.save({ agentAccess: [...allowed] })
    return [...allowed]
  }

  /** An own event that is about to be changed; fails when nothing can be. */
  eventToChange(id: string): CalendarEvent | undefined {
    return this.#file.loadToChange().events.find(event => event.id === id)
  }

  /** `by` is "person" or a companion's id. */
  saveEvent(input: CalendarEventInput, by: string): CalendarEvent {
    // Comes first, so that bad input is refused before the file is touched.
    validate(input)
    const { events } = this.#file.loadToChange()
    const stored = input.id ? events.find(({ id }) => id === input.id) : undefined
    if (input.id && !stored) throw new Error(GONE)
    // The check applies only if the caller names a revision; without one the last writer wins.
    if (stored && input.revision !== undefined && input.revision !== stored.revision) {
      throw new Error('The event changed in the meantime. Look at it again, then make your change.')
    }
    // The input replaces the whole event: a location, notes or reminder left out becomes null.
    // Only the id, the author, an equal start and a timezone that wasn't given are taken over from
    // the stored one.
    const event: CalendarEvent = {
      id: stored?.id ?? randomUUID(),
      title: cutText(input.title.trim(), 200),
      start: stored && isSameStart(input, stored) ? stored.start : input.start,
      end: input.end || null,
      allDay: input.allDay === true,
      timezone: input.timezone || stored?.timezone || localZone(),
      location: cutText(input.location?.trim() ?? '', 300) || null,
      notes: cutText(input.notes?.trim() ?? '', 4000) || null,
      reminderMinutes: input.reminderMinutes ?? null,
      remindAgentId: input.remindAgentId ?? null,
      createdBy: stored?.createdBy ?? by,
      revision: (stored?.revision ?? 0) + 1,
      updated: new Date(this.#clock.now()).toISOString(),
    }
    // The event goes to the end of the list. For a new one `stored` is undefined, so the filter
    // removes nothing.
    this.#file.save({ events: [...events.filter(other => other !== stored), event] })
    return event
  }

  deleteEvent(id: string): void {
    const { events } = this.#file.loadToChange()
    if (!events.some(event => event.id === id)) throw new Error(GONE)
    this.#file.save({ events: events.filter(event => event.id !== id) })
  }

  listOccurrences(from: number, to: number): CalendarOccurrence[] {
    return this.#placed(from, to).map(({ occurrence }) => occurrence)
  }

  /** Of what is under way the latest to begin, else what comes next. */
  presenceCalendar(agentId: string, from: number, to: number): PresenceCalendarSummary {
    if (!this.calendarAccess().includes(agentId)) return { shared: false, occurrence: null }
    const placed = this.#placed(from, to)
    // The events are sorted by start and those already over are gone, so the last to begin by
    // `from` is still under way. `find` then takes the first of those that share its start; if
    // none has begun, `placed[0]` is the next one.
    const latestStart = placed.findLast(span => span.from <= from)?.from
    const found = placed.find(span => span.from === latestStart) ?? placed[0]
    return { shared: true, occurrence: found?.occurrence ?? null }
  }

  #placed(from: number, to: number): Placed[] {
    const { events, subscriptions } = this.#file.load()
    const subscribed = subscriptions.flatMap(({ snapshot }) => snapshot ?? [])
    // Own events go first, and the sort keeps that order, so they precede subscribed ones that
    // start at the same time.
    return placeInWindow(events.map(toOccurrence).concat(subscribed), from, to)
  }
}

/** Written otherwise, it would bring its reminder again. */
const isSameStart = (input: CalendarEventInput, stored: CalendarEvent) =>
  !input.allDay && !stored.allDay && parseDateTime(input.start) === parseDateTime(stored.start)

function validate({ title, start, end, allDay }: CalendarEventInput): void {
  if (title.trim() === '') throw new Error('Give the event a title.')
  // An empty end counts as none and isn't checked.
  const given = end ? [start, end] : [start]
  if (allDay === true) {
    if (!given.every(validCalendarDate)) throw new Error('All-day events need a valid calendar date like 2026-10-14.')
    // Both are valid dates written year first, so comparing them as text gives their order in
    // time.
    if (end && end <= start) throw new Error('An all-day end date is exclusive and must be after the start.')
    return
  }
  if (given.map(parseDateTime).some(Number.isNaN)) {
    throw new Error('Use a date and time like 2026-10-14T15:00 (with your timezone if you know it).')
  }
  // An end equal to the start is allowed here, unlike for all-day events: it marks a moment.
  if (end && parseDateTime(end) < parseDateTime(start)) throw new Error('The end is before the start.')
}
