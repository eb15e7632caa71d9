// The instances of one event: its rules, its added and excluded dates, and the instances that were moved or called off.
import ICAL from 'ical.js'
import type { Span } from '../../../bridge/calendar-time.ts'
import { allProperties, type Component, type Property, property, textOf } from './feed-components.ts'
import {
  DAY_MS,
  endOf,
  type FeedTime,
  instantOf,
  type Length,
  lengthBetween,
  lengthOf,
  readDuration,
  readTime,
  timeOf,
  type Zones,
} from './feed-times.ts'

export interface Instance {
  /** The event that describes it: a changed instance has one of its own. */
  event: Component
  start: number
  end: number | null
  allDay: boolean
}

export interface Reading {
  zones: Zones
  window: Span
}

export const isCancelled = (event: Component) => textOf(event, 'status').toUpperCase() === 'CANCELLED'

export const sequenceOf = (event: Component) => Number(property(event, 'sequence')?.[3]) || 0

/** Nothing when it lies outside of the window or was called off. */
function instanceAt(event: Component, time: FeedTime, length: Length | null, window: Span): Instance[] {
  const start = instantOf(time)
  const end = length && endOf(time, length)
  const lastsUntil = end ?? endOf(time, { days: 0, ms: 0 })
  const overlaps = start < window.to && (start >= window.from || lastsUntil > window.from)
  return overlaps && !isCancelled(event) ? [{ event, start, end, allDay: time.isDate }] : []
}

function ownTimes(event: Component, zones: Zones) {
  const start = timeOf(event, 'dtstart', zones) ?? timeOf(event, 'recurrence-id', zones)
  if (!start) throw new Error('The event has no start.')
  return { start, length: lengthOf(event, start, zones) }
}

export function singleInstance(event: Component, { zones, window }: Reading): Instance[] {
  const { start, length } = ownTimes(event, zones)
  return instanceAt(event, start, length, window)
}

/** The first `limit` in the window, earliest first. `changes` are the events that stand for single instances of it. */
export function seriesInstances(event: Component, changes: Component[], reading: Reading, limit: number): Instance[] {
  const { zones, window } = reading
  const { start, length } = ownTimes(event, zones)
  const timesIn = (list: Property) => list.slice(3).map(value => readTime(firstOf(value), list, zones, start.zone))
  const isExcluded = matcher(start, allProperties(event, 'exdate').flatMap(timesIn))
  // One that was changed before the whole series stays so, unless the series no longer comes at that time.
  const isCurrent = (change: Component) => sequenceOf(change) >= sequenceOf(event)
  const comesAt = (time: FeedTime) => {
    const isMeant = matcher(start, [time])
    if (isMeant(start) || allProperties(event, 'rdate').flatMap(timesIn).some(isMeant)) return true
    return allProperties(event, 'rrule').some(rule => {
      for (const other of repetitions(rule, start, zones, instantOf(time) - 3 * DAY_MS)) {
        if (isMeant(other)) return true
        if (instantOf(other) > instantOf(time) + DAY_MS) break
      }
      return false
    })
  }
  const changed = changes
    .map(change => ({ change, replaces: timesIn(property(change, 'recurrence-id')!)[0]! }))
    .filter(({ change, replaces }) => !isExcluded(replaces) && (isCurrent(change) || comesAt(replaces)))
    .sort((a, b) => instantOf(a.replaces) - instantOf(b.replaces))
  const isChanged = matcher(
    start,
    changed.map(({ replaces }) => replaces),
  )
  // "This and all following": the instances after it move as far as it did.
  const onwards = changed
    .filter(({ change }) => String(property(change, 'recurrence-id')![1].range).toUpperCase() === 'THISANDFUTURE')
    .map(({ change, replaces }) => {
      const own = ownTimes(change, zones)
      return { change, since: instantOf(replaces), by: instantOf(own.start) - instantOf(replaces), length: own.length }
    })
  const last = window.to + Math.max(0, ...onwards.map(({ by }) => -by))
  const reach = Math.max(inMs(length), ...onwards.map(({ by, length }) => by + inMs(length)))
  // With room for what a zone's clock may differ from UTC.
  const since = window.from - reach - 3 * DAY_MS

  function instancesAt(time: FeedTime, ownLength = length): Instance[] {
    if (isExcluded(time) || isChanged(time)) return []
    const moved = onwards.findLast(({ since }) => since <= instantOf(time))
    if (!moved) return instanceAt(event, time, ownLength, window)
    const by = time.isDate ? Math.round(moved.by / DAY_MS) * DAY_MS : moved.by
    return instanceAt(moved.change, { ...time, wall: time.wall + by }, moved.length, window)
  }

  const regular = instancesAt(start)
  for (const added of allProperties(event, 'rdate')) {
    for (const value of added.slice(3)) {
      const time = readTime(firstOf(value), added, zones, start.zone)
      regular.push(...instancesAt(time, Array.isArray(value) ? periodLength(time, value[1], added, zones) : length))
    }
  }
  for (const rule of allProperties(event, 'rrule')) {
    const enough = regular.length + limit
    for (const time of repetitions(rule, start, zones, since)) {
      if (instantOf(time) >= last || regular.length >= enough) break
      regular.push(...instancesAt(time))
    }
  }
  // A date that several rules name comes once, and so does an instance that was changed twice.
  const distinct = new Map(regular.map(instance => [instance.start, instance]))
  const latestChanges = new Map(changed.map(({ change, replaces }) => [instantOf(replaces), change]))
  return [...distinct.values(), ...[...latestChanges.values()].flatMap(change => singleInstance(change, reading))]
    .sort((a, b) => a.start - b.start)
    .slice(0, limit)
}

const inMs = (length: Length | null) => (length ? length.days * DAY_MS + length.ms : 0)

/** A period is a start with an end or a duration. */
const firstOf = (value: unknown) => (Array.isArray(value) ? value[0] : value)

const periodLength = (start: FeedTime, end: string, added: Property, zones: Zones) =>
  end.includes('P') ? readDuration(end) : lengthBetween(start, readTime(end, added, zones, start.zone))

/** Whether a time of the series is among those named. A date names all of its day. */
function matcher(start: FeedTime, named: FeedTime[]): (time: FeedTime) => boolean {
  const dayOf = ({ wall }: FeedTime) => Math.floor(wall / DAY_MS)
  const days = new Set(named.filter(time => start.isDate || time.isDate).map(dayOf))
  const instants = new Set(named.filter(time => !start.isDate && !time.isDate).map(instantOf))
  return time => days.has(dayOf(time)) || instants.has(instantOf(time))
}

interface Rule {
  freq?: string
  interval?: number
  until?: string
  count?: number
  byday?: unknown
  bymonthday?: unknown
  bymonth?: number | number[]
  byweekno?: number | number[]
}

/**
 * The library mistakes rules that name months, and those for a day that not each year has. It is given monthly ones, and the
 * months are picked here. The day that such a rule leaves open is that of the first instance.
 */
function asMonthly(rule: Rule, first: Date): { pattern: Rule; fits(time: ICAL.Time): boolean } {
  const { bymonth, interval = 1, ...pattern } = rule
  const isYearly = rule.freq === 'YEARLY'
  const hasDay = pattern.byday !== undefined || pattern.bymonthday !== undefined
  const months = [bymonth ?? (isYearly && pattern.byday === undefined ? first.getUTCMonth() + 1 : [])].flat()
  const countsOverYear =
    months.length === 0 || (months.length > 1 && 'bysetpos' in rule) || 'byyearday' in rule || 'byweekno' in rule
  if (isYearly ? countsOverYear : rule.freq !== 'MONTHLY') return { pattern: rule, fits: () => true }
  const day = hasDay ? {} : { bymonthday: [first.getUTCDate()] }
  // From one such month to the next there's nothing to look at.
  const isOneMonth = months.length === 1 && months[0] === first.getUTCMonth() + 1
  const everyMonths = isOneMonth ? 12 * interval : 1
  return {
    pattern: { ...pattern, ...day, freq: 'MONTHLY', interval: isYearly ? everyMonths : interval },
    fits: ({ year, month }) =>
      (months.length === 0 || months.includes(month)) &&
      (!isYearly || (year - first.getUTCFullYear()) % interval === 0),
  }
}

/** A rule is mostly the same after any number of its periods: the years before `since` needn't be gone through. */
function laterStart({ freq, interval = 1, count }: Rule, wall: number, since: number): number {
  const ahead = count ? 0 : Math.max(0, since - wall)
  const steps = (days: number) => Math.floor(ahead / (days * DAY_MS * Math.max(1, interval))) * Math.max(1, interval)
  if (freq === 'MONTHLY') return new Date(wall).setUTCMonth(new Date(wall).getUTCMonth() + steps(31), 1)
  if (freq === 'WEEKLY') return wall + steps(7) * 7 * DAY_MS
  return freq === 'DAILY' ? wall + steps(1) * DAY_MS : wall
}

/** A rule that no date ever meets would be followed for ever. */
const LAST_YEAR = 2200

/**
 * The times after the first; some before `since` may be left out. The library counts on the zone's clock alone, and
 * where the rule ends is decided here.
 */
function* repetitions(rule: Property, start: FeedTime, zones: Zones, since: number): Generator<FeedTime> {
  const { pattern, fits } = asMonthly(rule[3] as Rule, new Date(start.wall))
  const { until, count, byweekno, ...rest } = pattern
  const end = until ? readTime(until, rule, zones, start.zone) : undefined
  const isOver = (time: FeedTime) =>
    end !== undefined &&
    (end.isDate || start.isDate
      ? time.wall >= (Math.floor(end.wall / DAY_MS) + 1) * DAY_MS
      : instantOf(time) > instantOf(end))
  const written = new Date(laterStart(pattern, start.wall, since)).toISOString()
  const recurrence = ICAL.Recur.fromData(rest as object)
  const iterator = recurrence.iterator(ICAL.Time.fromString(written.slice(0, start.isDate ? 10 : 19), undefined))
  // The library mistakes the weeks of the year too, so they are picked here.
  const weeks = byweekno === undefined ? [] : [byweekno].flat()

  // Some programs write a count of -1 for none.
  const most = count && count > 0 ? count : Number.POSITIVE_INFINITY
  for (let given = 1; given < most; ) {
    const next = iterator.next()
    if (!next || next.year > LAST_YEAR) return
    const time = { ...start, wall: Date.UTC(next.year, next.month - 1, next.day, next.hour, next.minute, next.second) }
    if (isOver(time)) return
    if (time.wall <= start.wall || !fits(next)) continue
    if (weeks.length > 0 && !weeks.includes(next.weekNumber(recurrence.wkst))) continue
    given++
    yield time
  }
}
