// People pick clock times in a zone; what is stored is an instant. A clock time may be skipped, or come twice.
import { validCalendarDate } from '../../../bridge/calendar-time.ts'

const HOUR_MS = 3_600_000
const CLOCK = String.raw`(\d{4}-\d{2}-\d{2})T((?:[01]\d|2[0-3]):[0-5]\d)(?::([0-5]\d)(?:\.(\d{1,3}))?)?`
const WALL_TIME = new RegExp(`^${CLOCK}$`)
const EXPLICIT_INSTANT = new RegExp(String.raw`^${CLOCK}(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$`, 'i')

export function isExplicitInstant(value: string): boolean {
  const date = EXPLICIT_INSTANT.exec(value)?.[1]
  return date !== undefined && validCalendarDate(date) && !Number.isNaN(Date.parse(value))
}

const clocks = new Map<string, Intl.DateTimeFormat>()

function clockOf(timeZone: string): Intl.DateTimeFormat {
  const two = '2-digit'
  const clock =
    clocks.get(timeZone) ??
    new Intl.DateTimeFormat('en-US', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: two,
      day: two,
      hour: two,
      minute: two,
      second: two,
    })
  clocks.set(timeZone, clock)
  return clock
}

const withFraction = (seconds: string, fraction: string) =>
  Number(fraction) === 0 ? seconds : `${seconds}.${fraction}`

/** What the zone's clock reads at an instant: YYYY-MM-DDTHH:MM:SS, with milliseconds where there are some. */
export function zonedFields(instant: string | number, zone: string): string {
  const moment = new Date(instant)
  const parts = clockOf(zone).formatToParts(moment)
  const { year = '', month, day, hour, minute, second } = Object.fromEntries(parts.map(part => [part.type, part.value]))
  const reading = `${year.padStart(4, '0')}-${month}-${day}T${hour}:${minute}:${second}`
  return withFraction(reading, String(moment.getUTCMilliseconds()).padStart(3, '0'))
}

/** The instants at which the zone's clock reads so, earliest first: none for a skipped time, two for a repeated one. */
export function wallTimeChoices(wall: string, zone: string): string[] {
  const [, date, time, seconds = '00', fraction = ''] = WALL_TIME.exec(wall) ?? []
  if (!date || !validCalendarDate(date)) return []
  const normalised = withFraction(`${date}T${time}:${seconds}`, fraction.padEnd(3, '0'))
  const nominal = Date.parse(`${normalised}Z`)
  const offsets = new Set<number>()
  for (let hours = -48; hours <= 48; hours += 6) {
    const probe = nominal + hours * HOUR_MS
    offsets.add(Date.parse(`${zonedFields(probe, zone)}Z`) - probe)
  }
  return [...offsets]
    .map(offset => nominal - offset)
    .filter(instant => !Number.isNaN(instant) && zonedFields(instant, zone) === normalised)
    .sort((a, b) => a - b)
    .map(instant => new Date(instant).toISOString())
}

export function resolveWallTime(wall: string, zone: string, chosen?: string): string {
  const choices = wallTimeChoices(wall, zone)
  if (choices.length === 0) throw new Error(`This date and time does not exist in ${zone}. Choose another time.`)
  if (chosen && choices.includes(chosen)) return chosen
  if (choices.length > 1) throw new Error('This clock time occurs twice. Choose an explicit offset.')
  return choices[0]!
}

/** 09:00 of the zone's next day. */
export function tomorrowMorning(zone: string, now = Date.now()): string {
  const noonTomorrow = new Date(Date.parse(`${zonedFields(now, zone).slice(0, 10)}T12:00Z`) + 24 * HOUR_MS)
  return resolveWallTime(`${noonTomorrow.toISOString().slice(0, 10)}T09:00`, zone)
}
