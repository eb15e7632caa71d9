// Follow-ups keep instants, but people speak of what the clock on their wall shows.

export const HOUR_MS = 3_600_000
export const DAY_MS = 24 * HOUR_MS
/** Wider than any zone's offset, so that a change of the clock around a date is seen. */
const PROBED_HOURS = 36

export interface LocalDateTime {
  year: number
  month: number
  day: number
  hour: number
  minute: number
}

export const iso = (at: number | string) => new Date(at).toISOString()

const hasOffset = (text: string) => /(?:Z|[+-]\d\d:\d\d)$/i.test(text)

/** A date with a time that names one instant. */
export const isZonedTime = (value: unknown): value is string =>
  typeof value === 'string' && /T/i.test(value) && hasOffset(value) && !Number.isNaN(Date.parse(value))

/** The moment at which a clock in UTC shows this reading. */
export const stamp = ({ year, month, day, hour, minute }: LocalDateTime) => Date.UTC(year, month - 1, day, hour, minute)

/** Making one takes far longer than using it. */
const formats = new Map<string, Intl.DateTimeFormat>()

function formatOf(timeZone: unknown): Intl.DateTimeFormat | undefined {
  if (typeof timeZone !== 'string' || timeZone.length > 100) return undefined
  if (formats.has(timeZone)) return formats.get(timeZone)
  try {
    const date = { calendar: 'gregory', year: 'numeric', month: 'numeric', day: 'numeric' } as const
    const time = { hourCycle: 'h23', hour: 'numeric', minute: 'numeric' } as const
    const format = new Intl.DateTimeFormat('en-US', { timeZone, ...date, ...time })
    formats.set(timeZone, format)
    return format
  } catch {
    return undefined
  }
}

export const isValidTimezone = (timezone: unknown) => formatOf(timezone) !== undefined

/** Where the zone's clocks stand at an instant. */
export function zonedParts(at: number | Date | string, timezone: string): LocalDateTime | null {
  if (typeof at === 'string' && !hasOffset(at)) return null
  const moment = new Date(at)
  const format = formatOf(timezone)
  if (!format || Number.isNaN(moment.getTime())) return null
  const parts = format.formatToParts(moment)
  const read = (type: keyof LocalDateTime) => Number(parts.find(part => part.type === type)?.value)
  return { year: read('year'), month: read('month'), day: read('day'), hour: read('hour'), minute: read('minute') }
}

export function isValidLocalDateTime(parts: LocalDateTime): boolean {
  const { year, month, day, hour, minute } = parts
  const within = (value: number, from: number, to: number) => Number.isInteger(value) && value >= from && value <= to
  const isInRange =
    within(year, 1000, 9999) &&
    within(month, 1, 12) &&
    within(day, 1, 31) &&
    within(hour, 0, 23) &&
    within(minute, 0, 59)
  return isInRange && new Date(stamp(parts)).getUTCDate() === day
}

/** The one instant at which the zone's clocks show this; null for a reading that they skip or show twice. */
export function resolveLocalDateTime(parts: LocalDateTime, timezone: string): string | null {
  if (!isValidLocalDateTime(parts) || !isValidTimezone(timezone)) return null
  const wall = stamp(parts)
  const readingAt = (at: number) => stamp(zonedParts(at, timezone)!)
  const offsets = new Set<number>()
  for (let hours = -PROBED_HOURS; hours <= PROBED_HOURS; hours++) {
    const probe = wall + hours * HOUR_MS
    offsets.add(readingAt(probe) - probe)
  }
  const instants = [...offsets].map(offset => wall - offset).filter(at => readingAt(at) === wall)
  return instants.length === 1 ? iso(instants[0]!) : null
}

/** "YYYY-MM-DD HH:MM" on the zone's clocks. */
export function localReading(at: number | string, timezone: string): string | null {
  const parts = zonedParts(at, timezone)
  if (!parts) return null
  const two = (value: number) => `${value}`.padStart(2, '0')
  const { year, month, day, hour, minute } = parts
  return `${`${year}`.padStart(4, '0')}-${two(month)}-${two(day)} ${two(hour)}:${two(minute)}`
}

/** The line that tells a companion what time it is. */
export function timeContext(now: number | string, timezone: string, previousAt?: string | null): string {
  if (typeof now === 'string' && !hasOffset(now)) return 'Current time unavailable (timestamp needs UTC or offset).'
  const at = new Date(now).getTime()
  if (Number.isNaN(at)) return 'Current time unavailable (invalid timestamp).'
  const reading = localReading(at, timezone)
  const local = reading ? `${reading} (${timezone})` : 'unavailable (invalid timezone)'
  const since = previousAt && hasOffset(previousAt) ? at - Date.parse(previousAt) : Number.NaN
  const elapsed = since >= 0 ? ` Elapsed since previous message: ${Math.floor(since / 1000)} seconds.` : ''
  return `Current UTC: ${iso(at)}. Local time: ${local}.${elapsed}`
}
