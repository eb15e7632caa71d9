// Days as the calendar's screen counts and names them. A day is a text, YYYY-MM-DD, on the computer's calendar.
import { localDate, parseDateTime } from '../../../bridge/calendar-time.ts'
import type { CalendarOccurrence } from '../../../bridge/requests/calendar.ts'

const DAY_MS = 86_400_000
const MOST_DAYS_COVERED = 62

export const GRID_DAYS = 42

// Dates alone are counted in UTC, where every day has the same length.
export const addDays = (day: string, days: number) =>
  new Date(Date.parse(day) + days * DAY_MS).toISOString().split('T')[0]!
export const daysBetween = (first: string, second: string) => (Date.parse(second) - Date.parse(first)) / DAY_MS

/** A time of day, HH:MM, as much later as `to` is than `from`. */
export function movedTime(time: string, from: string, to: string): string {
  const instant = (time: string) => Date.parse(`2000-01-01T${time}Z`)
  return new Date(instant(time) + instant(to) - instant(from)).toISOString().slice(11, 16)
}

export const today = () => localDate(Date.now())

/** A month is named by its first day. */
export const monthOf = (day: string) => `${day.slice(0, 8)}01`
export const monthBeside = (month: string, step: -1 | 1) => monthOf(addDays(month, step === 1 ? 31 : -1))

/** Six weeks, from the Monday on or before the first. */
export function monthGrid(month: string): string[] {
  const sinceMonday = (new Date(month).getUTCDay() + 6) % 7
  return Array.from({ length: GRID_DAYS }, (_, place) => addDays(month, place - sinceMonday))
}

/** Where a key leads from a day of the month's grid: by days and weeks, to the week's ends, and by months. */
export function dayByKey(day: string, key: string): string | undefined {
  const weekday = (new Date(day).getUTCDay() + 6) % 7
  const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7, Home: -weekday, End: 6 - weekday }[key]
  if (step !== undefined) return addDays(day, step)
  if (key !== 'PageUp' && key !== 'PageDown') return
  const month = monthBeside(monthOf(day), key === 'PageUp' ? -1 : 1)
  const length = daysBetween(month, monthBeside(month, 1))
  return addDays(month, Math.min(Number(day.slice(8)), length) - 1)
}

export const dayKey = ({ allDay, start }: CalendarOccurrence) => (allDay ? start : localDate(parseDateTime(start)))

/** A timed occurrence shows on its first day only, however long it runs. */
function daysCovered(occurrence: CalendarOccurrence): string[] {
  const { allDay, start, end } = occurrence
  if (!allDay || !end || end <= start) return [dayKey(occurrence)]
  return Array.from({ length: Math.min(daysBetween(start, end), MOST_DAYS_COVERED) }, (_, place) =>
    addDays(start, place),
  )
}

export function byCoveredDay(occurrences: CalendarOccurrence[]): Map<string, CalendarOccurrence[]> {
  const days = new Map<string, CalendarOccurrence[]>()
  for (const occurrence of occurrences) {
    for (const day of daysCovered(occurrence)) {
      if (!days.has(day)) days.set(day, [])
      days.get(day)!.push(occurrence)
    }
  }
  return days
}

// Making a format takes far longer than using it. These are given clock readings as if they were UTC, so that they
// stay right when the computer changes its zone.
const format = (options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(undefined, { ...options, timeZone: 'UTC' })
const TIME = format({ hour: '2-digit', minute: '2-digit' })
const DAY = format({ weekday: 'long', day: 'numeric', month: 'long' })
const DAY_AND_TIME = format({ day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' })
const MONTH = format({ month: 'long', year: 'numeric' })

/** What the computer's clock reads at that time, as if it were UTC. */
export function clockReading(time: string): Date {
  const moment = new Date(parseDateTime(time))
  return new Date(moment.getTime() - moment.getTimezoneOffset() * 60_000)
}

export const localTime = (time: string) => TIME.format(clockReading(time))
export const monthLabel = (month: string) => MONTH.format(new Date(month))
export const dayName = (day: string) => DAY.format(new Date(day))

export function dayLabel(day: string, present: string): string {
  if (day === present) return 'Today'
  return day === addDays(present, 1) ? 'Tomorrow' : dayName(day)
}

export function timeLabel({ allDay, start, end }: CalendarOccurrence): string {
  if (allDay) return 'All day'
  if (!end) return localTime(start)
  // A weekend away would read as two hours.
  const isLong = parseDateTime(end) - parseDateTime(start) >= DAY_MS
  return `${localTime(start)} – ${isLong ? DAY_AND_TIME.format(clockReading(end)) : localTime(end)}`
}
