// The time zones that a feed names: by a definition in the feed, else by their name.
import ICAL from 'ical.js'
import { type Component, textOf } from './feed-components.ts'
import { WINDOWS_ZONES } from './windows-zones.ts'
import { withinTime } from './within-time.ts'

const DAY_MS = 86_400_000

/** Gives the instant of a reading of its clock. A reading is counted in milliseconds, as if it were UTC. */
export type Zone = (wall: number) => number

/** How far a clock is ahead of UTC at an instant, in milliseconds. */
type Offset = (instant: number) => number

/** As iCalendar has it: a time that comes twice is the first, a skipped one is read with the offset before the gap. */
const zoneOf =
  (offsetAt: Offset): Zone =>
  wall => {
    const day = Math.floor(wall / DAY_MS) * DAY_MS
    const before = offsetAt(day - DAY_MS)
    const after = offsetAt(day + 2 * DAY_MS)
    if (before === after || offsetAt(wall - before) === before) return wall - before
    return wall - (offsetAt(wall - after) === after ? after : before)
  }

export const UTC: Zone = wall => wall
export const LOCAL = zoneOf(instant => -new Date(instant).getTimezoneOffset() * 60_000)

/** A zone that is neither defined nor known is the computer's own. Definitions are followed up to the year `until`. */
export function feedZones(components: Component[], until: number, limitMs: number): (tzid: string) => Zone {
  const definitions = new Map(
    components.filter(([name]) => name === 'vtimezone').map(one => [textOf(one, 'tzid'), one]),
  )
  return remembered(tzid => {
    const definition = definitions.get(tzid)
    const byName = namedOffset(tzid)
    const defined = definition && definedOffset(definition, until, limitMs, byName)
    const offsetAt = defined ?? byName ?? statedOffset(tzid)
    return offsetAt ? zoneOf(remembered(offsetAt)) : LOCAL
  })
}

/** Some definitions list the changes of a few years only: what the computer knows of the zone goes on from there. */
function definedOffset(definition: Component, until: number, limitMs: number, later: Offset | null): Offset | null {
  try {
    const zone = new ICAL.Timezone(new ICAL.Component(definition))
    // Asking for one offset makes it work out all of its changes, in UTC.
    withinTime(limitMs, () => zone.utcOffset(ICAL.Time.fromData({ year: until, month: 12, day: 31 })))
    const changes = zone.changes.map(({ year, month, day, hour, minute, second, utcOffset }) => ({
      at: Date.UTC(year, month - 1, day, hour, minute, second),
      offset: utcOffset * 1000,
    }))
    const first = zone.changes[0].prevUtcOffset * 1000
    const last = changes.at(-1)!
    return instant => {
      if (later && instant > last.at) return later(instant)
      return changes.findLast(({ at }) => at <= instant)?.offset ?? first
    }
  } catch {
    return null
  }
}

function namedOffset(tzid: string): Offset | null {
  // Some programs put their own name first: "/mozilla.org/20050126_1/Europe/Berlin".
  const parts = tzid.split('/')
  const endings = parts.map((_, place) => parts.slice(place).join('/')).slice(-3)
  const windows = / Standard Time\b/.test(tzid) && WINDOWS_ZONES[tzid.replace(' Standard Time', '')]
  for (const timeZone of windows ? [windows] : endings) {
    try {
      const format = new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' })
      return instant => {
        const [, sign = '+', hours = 0, minutes = 0] = /GMT([+-])(\d\d):(\d\d)/.exec(format.format(instant)) ?? []
        return offsetOf(sign, hours, minutes)
      }
    } catch {
      // The computer doesn't know the zone by this name; the next one is tried.
    }
  }
  return null
}

/** "GMT+0530", "UTC-3": a name that is nothing but an offset. */
function statedOffset(tzid: string): Offset | null {
  const [, sign, hours, minutes = 0] = /^(?:GMT|UTC) ?([+-])(\d\d?):?(\d\d)?$/i.exec(tzid) ?? []
  return sign ? () => offsetOf(sign, hours, minutes) : null
}

const offsetOf = (sign: string, hours: unknown, minutes: unknown) =>
  (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * 60_000

function remembered<Key, Value>(find: (key: Key) => Value): (key: Key) => Value {
  const known = new Map<Key, Value>()
  return key => {
    if (!known.has(key)) known.set(key, find(key))
    return known.get(key)!
  }
}
