// When an event of a feed begins and ends.
import ICAL from 'ical.js'
import { type Component, type Property, property } from './feed-components.ts'
import { LOCAL, UTC, type Zone } from './feed-zones.ts'

export const DAY_MS = 86_400_000

const TIME = /^(\d{4})-(\d\d)-(\d\d)(?:T(\d\d):(\d\d):(\d\d)?(Z)?)?/

/** A reading of a zone's clock, or a whole day on the computer's. */
export interface FeedTime {
  wall: number
  isDate: boolean
  zone: Zone
}

export type Zones = (tzid: string) => Zone

export const instantOf = ({ wall, zone }: FeedTime) => zone(wall)

/** One value of a property. A time that names no zone is read in `otherwise`. */
export function readTime(value: unknown, [, { tzid }]: Property, zones: Zones, otherwise = LOCAL): FeedTime {
  const [, year, month, day, hour, minute = 0, second = 0, utc] = TIME.exec(String(value)) ?? []
  const wall = Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hour ?? 0), Number(minute), Number(second))
  if (Number.isNaN(wall)) throw new Error('The event has no readable time.')
  if (hour === undefined) return { wall, isDate: true, zone: LOCAL }
  return { wall, isDate: false, zone: utc ? UTC : typeof tzid === 'string' ? zones(tzid) : otherwise }
}

export function timeOf(event: Component, name: string, zones: Zones, otherwise?: Zone): FeedTime | undefined {
  const found = property(event, name)
  return found && readTime(found[3], found, zones, otherwise)
}

/** Days on the calendar, whatever the clocks do on them, and then exact time. */
export interface Length {
  days: number
  ms: number
}

export function readDuration(value: unknown): Length {
  const { weeks, days, hours, minutes, seconds, isNegative } = ICAL.Duration.fromString(String(value))
  if (isNegative) return { days: 0, ms: 0 }
  return { days: weeks * 7 + days, ms: ((hours * 60 + minutes) * 60 + seconds) * 1000 }
}

export const lengthBetween = (start: FeedTime, end: FeedTime): Length =>
  start.isDate
    ? { days: Math.ceil((end.wall - start.wall) / DAY_MS), ms: 0 }
    : { days: 0, ms: Math.max(0, instantOf(end) - instantOf(start)) }

/** Null for an event without an end. */
export function lengthOf(event: Component, start: FeedTime, zones: Zones): Length | null {
  const end = timeOf(event, 'dtend', zones, start.isDate ? LOCAL : start.zone)
  if (end) return lengthBetween(start, end)
  const duration = property(event, 'duration')
  return duration ? readDuration(duration[3]) : null
}

export function endOf(start: FeedTime, { days, ms }: Length): number {
  if (!start.isDate) return start.zone(start.wall + days * DAY_MS) + ms
  return start.zone(start.wall + Math.max(1, days + Math.ceil(ms / DAY_MS)) * DAY_MS)
}
