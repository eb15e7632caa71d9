// Days and times of a transcript, in the person's zone and language.
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { ShownRow } from '../../store/rows/rows.ts'

const MOST_FORMATTERS = 32
const formatters = new Map<string, Intl.DateTimeFormat>()

/** Formatters are costly to make, so the latest kinds are kept. */
function formatter(locale: string | undefined, timeZone: string, options: Intl.DateTimeFormatOptions) {
  const key = JSON.stringify([locale, timeZone, options])
  const known = formatters.get(key)
  if (known) return known
  const made = new Intl.DateTimeFormat(locale, { ...options, timeZone })
  if (formatters.size >= MOST_FORMATTERS) formatters.delete(formatters.keys().next().value!)
  formatters.set(key, made)
  return made
}

const TIMESTAMP = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d):(\d\d)(?:\.\d+)?(?:Z|[+-]\d\d:\d\d)$/i

/** The instant of a complete ISO 8601 timestamp with its zone, or null for anything else. */
export function timestampDate(value: string | null | undefined): Date | null {
  const parts = TIMESTAMP.exec(value ?? '')
  if (!parts) return null
  const [year, month, day, hour, minute, second] = parts.slice(1).map(Number) as [number, ...number[]]
  const calendar = new Date(Date.UTC(2000, month! - 1, day))
  // Not by the constructor, which takes the years below 100 for the last century's.
  calendar.setUTCFullYear(year, month! - 1, day)
  const exists = calendar.getUTCMonth() === month! - 1 && calendar.getUTCDate() === day
  if (!exists || hour! > 23 || minute! > 59 || second! > 59) return null
  const date = new Date(value!.toUpperCase())
  return Number.isFinite(date.getTime()) ? date : null
}

/** The day of an instant in a zone, as YYYY-MM-DD. */
function calendarDay(date: Date | number, timeZone: string): string {
  const parts = formatter('en-US', timeZone, { year: 'numeric', month: '2-digit', day: '2-digit' }).formatToParts(date)
  const part = (type: string) => parts.find(part => part.type === type)!.value
  return `${part('year').padStart(4, '0')}-${part('month')}-${part('day')}`
}

/** By row, since a transcript of thousands is looked through with each word that streams into it. */
const rowDays = new WeakMap<ShownRow, { timeZone: string; day: string | null }>()

function rowDay(row: ShownRow, timeZone: string): string | null {
  if (row.kind !== 'user' && row.kind !== 'assistant') return null
  const known = rowDays.get(row)
  if (known?.timeZone === timeZone) return known.day
  const date = timestampDate(row.date)
  const day = date && calendarDay(date, timeZone)
  rowDays.set(row, { timeZone, day })
  return day
}

/** Row key to day, for each row that opens a new one. */
export function dayStarts(rows: readonly ShownRow[], timeZone: string): Map<string, string> {
  const starts = new Map<string, string>()
  let current: string | null = null
  for (const row of rows) {
    const day = rowDay(row, timeZone)
    if (!day || day === current) continue
    starts.set(row.key, day)
    current = day
  }
  return starts
}

const noon = (day: string) => new Date(`${day}T12:00:00Z`)

export function transcriptDayLabel(day: string, now: number, timeZone: string, locale?: string): string {
  const today = calendarDay(now, timeZone)
  if (day === today) return 'Today'
  const yesterday = noon(today)
  yesterday.setUTCDate(yesterday.getUTCDate() - 1)
  if (day === yesterday.toISOString().slice(0, 10)) return 'Yesterday'
  const year = day.slice(0, 4) === today.slice(0, 4) ? undefined : 'numeric'
  return formatter(locale, 'UTC', { month: 'long', day: 'numeric', year }).format(noon(day))
}

export interface TimestampLabels {
  /** In UTC, for machines. */
  dateTime: string
  short: string
  precise: string
}

export function timestampLabels(
  value: string | null | undefined,
  timeZone: string,
  locale?: string,
): TimestampLabels | null {
  const date = timestampDate(value)
  if (!date) return null
  const precise = formatter(locale, timeZone, {
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
    second: '2-digit',
    timeZoneName: 'longOffset',
  })
  return {
    dateTime: date.toISOString(),
    short: formatter(locale, timeZone, { hour: 'numeric', minute: '2-digit' }).format(date),
    precise: precise.format(date),
  }
}

const readDate = (value: string | null | undefined) => {
  const date = new Date(value || Number.NaN)
  return Number.isFinite(date.getTime()) ? date : null
}

/** From when to when a read-only volume of history reaches. */
export function historySpan({ history }: ConversationSummary): string {
  const first = readDate(history?.firstAt)
  const last = readDate(history?.lastAt)
  if (!first) return 'Undated'
  const inWords = (date: Date) =>
    date.toLocaleDateString(undefined, { day: 'numeric', month: 'short', year: 'numeric' })
  if (!last || last.toDateString() === first.toDateString()) return inWords(first)
  return `${inWords(first)} – ${inWords(last)}`
}
