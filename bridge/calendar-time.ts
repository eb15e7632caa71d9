// How the calendar's dates and times are read. A day is a day on the computer's calendar, never 24 hours.

const HOUR_MS = 3_600_000
const DATE = /^\d{4}-\d{2}-\d{2}$/
const DATE_TIME = /^(\d{4}-\d{2}-\d{2})(?:[T ]\d{2}:\d{2}(?::\d{2}(?:\.\d+)?)?(?:Z|[+-]\d{2}:?\d{2})?)?$/i

/** In milliseconds since the epoch; `to` is no part of it. */
export interface Span {
  from: number
  to: number
}

export const localZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone

/** Written YYYY-MM-DD, and a day that exists: the platform would take 30 February for a day in March. */
export const validCalendarDate = (text: string) =>
  DATE.test(text) && new Date(text).getUTCDate() === Number(text.slice(8))

/** ISO 8601: without an offset on the computer's clock, where a bare date begins. NaN for anything else. */
export function parseDateTime(text: string): number {
  if (DATE.test(text)) return localMidnight(text)
  const date = DATE_TIME.exec(text)?.[1]
  return date && validCalendarDate(date) ? Date.parse(text) : Number.NaN
}

/** When a date begins on the computer's clock, or the date some days after it. NaN for what is no date. */
export function localMidnight(date: string, daysLater = 0): number {
  if (!validCalendarDate(date)) return Number.NaN
  const day = new Date(`${date}T12:00`)
  day.setDate(day.getDate() + daysLater)
  return day.setHours(0, 0, 0, 0)
}

/** The date that the computer's calendar shows at a moment. */
export function localDate(moment: number): string {
  const day = new Date(moment)
  const digits = (value: number, length = 2) => String(value).padStart(length, '0')
  return `${digits(day.getFullYear(), 4)}-${digits(day.getMonth() + 1)}-${digits(day.getDate())}`
}

/** The time that an event takes: at least its first day when all-day, an hour without an end. */
export function bounds(start: string, end: string | null, allDay: boolean): Span | null {
  const read = allDay ? localMidnight : parseDateTime
  const from = read(start)
  const least = allDay ? localMidnight(start, 1) : from
  const to = Math.max(least, end ? read(end) : allDay ? least : from + HOUR_MS)
  return Number.isNaN(to) ? null : { from, to }
}
