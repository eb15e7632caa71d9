// An event as its form holds it, and the way from there to what is saved.
import { localDate } from '../../../bridge/calendar-time.ts'
import type { CalendarEventInput, CalendarOccurrence } from '../../../bridge/requests/calendar.ts'
import { isExplicitInstant, resolveWallTime } from '../planning/wall-time.ts'
import { addDays, clockReading } from './calendar-days.ts'

export interface EventDraft {
  id?: string
  revision?: number
  title: string
  allDay: boolean
  date: string
  /** The last day itself. */
  endDate: string
  /** HH:MM, or empty. */
  start: string
  end: string
  location: string
  notes: string
  reminder: number | null
  tellAgent: boolean
  /** The selected companion when absent. */
  tellAgentId?: string
}

export type WholeEvent = CalendarEventInput & Required<Omit<CalendarEventInput, 'id' | 'revision' | 'timezone'>>

/** How the clock times of a draft become instants. */
export interface DraftTiming {
  zone: string
  /** Of a clock time that comes twice: the instant that is meant. */
  chosen: { start: string; end: string }
  /** Explicit instants in place of the fields. */
  override: { start: string; end: string }
}

export function blankDraft(now = Date.now()): EventDraft {
  const inAnHour = new Date(now + 3_600_000)
  const date = localDate(inAnHour.getTime())
  const start = `${String(inAnHour.getHours()).padStart(2, '0')}:00`
  return {
    title: '',
    allDay: false,
    date,
    endDate: date,
    start,
    end: '',
    location: '',
    notes: '',
    reminder: 15,
    tellAgent: false,
  }
}

export function draftFrom(occurrence: CalendarOccurrence, agentId: string | null): EventDraft {
  const { eventId, revision, title, allDay, location, notes, reminderMinutes, remindAgentId } = occurrence
  return {
    id: eventId,
    revision,
    title,
    allDay,
    ...daysAndTimes(occurrence),
    location: location ?? '',
    notes: notes ?? '',
    reminder: reminderMinutes,
    tellAgent: Boolean(remindAgentId),
    tellAgentId: remindAgentId ?? agentId ?? undefined,
  }
}

function daysAndTimes({ allDay, start, end }: CalendarOccurrence) {
  if (allDay) return { date: start, endDate: end && end > start ? addDays(end, -1) : start, start: '', end: '' }
  const first = clockReading(start).toISOString()
  // One that ends when it starts has no end to show: the same time would read as the next day's.
  const last = end && Date.parse(end) !== Date.parse(start) ? clockReading(end).toISOString() : ''
  const [date, lastDate] = [first.slice(0, 10), (last || first).slice(0, 10)]
  const times = { start: first.slice(11, 16), end: last.slice(11, 16) }
  // The night that follows belongs to the day, as `wallTimes` reads it.
  const endsAtNight = lastDate === addDays(date, 1) && times.end < times.start
  return { date, endDate: endsAtNight ? date : lastDate, ...times }
}

const lastDay = ({ date, endDate }: EventDraft) => (endDate >= date ? endDate : date)

/** No end without an end time. One that isn't after the start of a one-day event lies in the night that follows. */
export function wallTimes(draft: EventDraft): { start: string; end: string } {
  const { date, start, end } = draft
  const overnight = date !== '' && lastDay(draft) === date && start !== '' && end <= start
  return { start: `${date}T${start || '09:00'}`, end: end && `${overnight ? addDays(date, 1) : lastDay(draft)}T${end}` }
}

/** Fails where a time doesn't exist, or it is open which one is meant. */
function startAndEnd(draft: EventDraft, { zone, chosen, override }: DraftTiming) {
  if (draft.allDay) return { start: draft.date, end: addDays(lastDay(draft), 1) }
  const wall = wallTimes(draft)
  function instant(side: 'start' | 'end'): string {
    if (override[side] === '') return wall[side] && resolveWallTime(wall[side], zone, chosen[side])
    if (!isExplicitInstant(override[side])) throw new Error('Advanced timestamps need an explicit ISO timezone offset.')
    return override[side]
  }
  return { start: instant('start'), end: instant('end') || null }
}

export function hasValidTiming(draft: EventDraft, timing: DraftTiming): boolean {
  try {
    return draft.allDay || Boolean(startAndEnd(draft, timing))
  } catch {
    return false
  }
}

/** Fields that aren't sent are emptied. No zone is: it only turns clock times into instants. */
export function eventInput(draft: EventDraft, timing: DraftTiming, agentId: string | null): WholeEvent {
  const { id, revision, title, allDay, location, notes, reminder, tellAgent, tellAgentId } = draft
  return {
    ...(id && { id, revision }),
    title,
    allDay,
    ...startAndEnd(draft, timing),
    location: location || null,
    notes: notes || null,
    reminderMinutes: reminder,
    remindAgentId: tellAgent ? (tellAgentId ?? agentId) : null,
  }
}
