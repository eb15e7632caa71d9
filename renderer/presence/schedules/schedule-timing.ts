// From what the person picks to a cron pattern, and from a schedule back to words.

import type { Schedule } from '../../../bridge/requests/schedules.ts'
import { dateAndTime } from '../../ui/relative-time.ts'

/**
 * Indexed by cron's day of the week, 0 for Sunday. Cron's other Sunday, 7, has to be reduced
 * modulo 7 first.
 */
export const DAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

/** A recurring choice as the form holds it; `time` is HH:MM, `day` 0 for Sunday. */
export type ScheduleTiming =
  | { kind: 'daily'; time: string }
  | { kind: 'weekly'; time: string; day: number }
  | { kind: 'hours'; every: number; from: number; to: number }
  | { kind: 'custom'; cron: string }

const DAY_MINUTES = 1440
const EVERY_HOURS = /^\*\/(\d+)$/
/**
 * The step is required: `9-17` alone doesn't match and is worded as custom.
 */
const HOURS_BETWEEN = /^(\d+)-(\d+)\/(\d+)$/

/**
 * The remainder in JavaScript keeps the sign of the dividend, so -180 % 1440 is -180. Adding the
 * divisor and reducing again gives 1260, which is 21:00 on the day before.
 */
const mod = (value: number, divisor: number) => ((value % divisor) + divisor) % divisor
const isNum = (text: string | undefined) => /^\d+$/.test(text ?? '')
const isWhole = (value: number, least: number, most: number) =>
  Number.isInteger(value) && value >= least && value <= most
const fieldsOf = (cron: string) => cron.trim().split(/\s+/)

/**
 * Takes numbers or digit strings: `'9'` and `'5'` give 09:05, and a missing minute gives 09:00.
 */
export const clockTime = (hour: unknown, minute: unknown = 0) =>
  [hour, minute].map(value => String(Number(value)).padStart(2, '0')).join(':')

/** What is wrong with it, or null. The runtime checks a custom pattern's fields itself. */
export function validateScheduleTiming(timing: ScheduleTiming): string | null {
  if (timing.kind === 'custom') return cronProblem(timing.cron.trim())
  if (timing.kind === 'hours') {
    const { every, from, to } = timing
    // The interval stops at 23, so 24 is refused here and never reaches `toCron` from a checked
    // timing.
    if (!isWhole(from, 0, 23) || !isWhole(to, 0, 23) || !isWhole(every, 1, 23))
      return 'Choose valid hours and an interval.'
    // Equal hours pass: 9 to 9 is one start a day.
    return from > to ? 'Until must be at or after From. For an overnight pattern, use advanced cron.' : null
  }
  if (!/^([01]\d|2[0-3]):[0-5]\d$/.test(timing.time)) return 'Choose a valid time (00:00–23:59).'
  return timing.kind === 'weekly' && !isWhole(timing.day, 0, 6) ? 'Choose a day of the week.' : null
}

/**
 * The order matters. `9:00 – 17:00` and `16:15` would also fail the field count below, but with a
 * message that doesn't explain what was mistaken for a pattern.
 */
function cronProblem(cron: string): string | null {
  if (/\d{1,2}:\d{2}\s*[-–—]\s*\d{1,2}:\d{2}/.test(cron)) {
    return 'A time range is not a cron pattern. Choose Every day, Every week or Once for a start time. A schedule starts an agent turn; it does not enforce an end time or a work-session duration.'
  }
  if (/^\d{1,2}:\d{2}$/.test(cron)) {
    return 'For a clock time, choose Every day, Every week or Once and enter the time there. Advanced cron needs five fields: for example, 15 16 * * * starts a turn daily at 16:15.'
  }
  // An empty text still splits into one empty field, so it fails the count. The colon is looked
  // for separately because `0 9:30 * * *` does have five fields.
  if (fieldsOf(cron).length !== 5 || cron.includes(':')) {
    return 'Enter five space-separated cron fields: minute hour day-of-month month day-of-week. For example: 15 16 * * * (daily at 16:15).'
  }
  return null
}

/**
 * Expects a timing that `validateScheduleTiming` accepts and doesn't check again. Hours 9 to 22
 * every 4 become `0 9-22/4 * * *`, which starts at 9, 13, 17 and 21.
 */
export function toCron(timing: ScheduleTiming): string {
  if (timing.kind === 'custom') return timing.cron.trim()
  if (timing.kind === 'hours') {
    const { every, from, to } = timing
    return `0 ${from === 0 && to === 23 ? '*' : `${from}-${to}`}/${every} * * *`
  }
  // Going through `Number` drops leading zeros: `09:05` becomes `5 9 * * *`.
  const [hour, minute] = timing.time.split(':').map(Number)
  return `${minute} ${hour} * * ${timing.kind === 'weekly' ? timing.day : '*'}`
}

/** On this computer's clock; the exact moment travels beside it. */
export const onceCron = (at: Date) => `${at.getMinutes()} ${at.getHours()} ${at.getDate()} ${at.getMonth() + 1} *`

/**
 * Words only the shapes that `toCron` makes from the simple choices, and shows other patterns as
 * they are. A single schedule without a readable moment falls through to its pattern.
 */
export function describeCron(cron: string, recurring: boolean, scheduledFor?: string | null): string {
  if (!recurring && scheduledFor && !Number.isNaN(Date.parse(scheduledFor))) return `Once, ${dateAndTime(scheduledFor)}`
  const [minute, hour = '', dayOfMonth, month, weekday] = fieldsOf(cron)
  const custom = `Custom: ${cron}`
  if (dayOfMonth !== '*' || month !== '*') return custom
  if (isNum(minute) && isNum(hour) && (weekday === '*' || isNum(weekday))) {
    return `Every ${weekday === '*' ? 'day' : DAYS[Number(weekday) % 7]} at ${clockTime(hour, minute)}`
  }
  // The hourly wording names no minute and no weekday, so a pattern with either would lose part of
  // its meaning.
  if (minute !== '0' || weekday !== '*') return custom
  const [, always] = EVERY_HOURS.exec(hour) ?? []
  if (always) return `Every ${always} hours`
  const [, from, to, every] = HOURS_BETWEEN.exec(hour) ?? []
  return every ? `Every ${every} hours, ${clockTime(from)}–${clockTime(to)}` : custom
}

/** The times of a pattern in UTC on a clock that is `offset` minutes ahead; null where no pattern says them. */
export function cloudCronToLocal(cron: string, offset = -new Date().getTimezoneOffset()): string | null {
  const [minute, hour = '', dayOfMonth, month, weekday, ...more] = fieldsOf(cron)
  if (more.length > 0 || dayOfMonth !== '*' || month !== '*') return null
  if (isNum(minute) && isNum(hour) && (weekday === '*' || isNum(weekday))) {
    // `Number('*')` is NaN, and NaN > 7 is false, so a daily pattern passes the weekday check.
    if (Number(minute) > 59 || Number(hour) > 23 || Number(weekday) > 7) return null
    // Minutes from the start of the UTC day; the result may be negative or beyond 1440. Saturday
    // 23:30 with an offset of 60 gives 1470: the time is 00:30, and the floor of 1470 / 1440 moves
    // day 6 to 7, which wraps to Sunday, 0.
    const total = Number(hour) * 60 + Number(minute) + offset
    const time = mod(total, DAY_MINUTES)
    const day = weekday === '*' ? '*' : mod(Number(weekday) + Math.floor(total / DAY_MINUTES), 7)
    return `${time % 60} ${Math.floor(time / 60)} * * ${day}`
  }
  if (minute !== '0' || weekday !== '*') return null
  // Returned unshifted; its wording, such as "Every 6 hours", names no clock hour.
  if (EVERY_HOURS.test(hour)) return cron
  const [, from, to, every] = HOURS_BETWEEN.exec(hour) ?? []
  // Hours above 23 must be refused before `shifted`, which would wrap 25 to 1. An offset with a
  // part of an hour would need another minute, which the hourly wording has no place for.
  if (!every || Number(from) > 23 || Number(to) > 23 || offset % 60 !== 0) return null
  // A range may end up crossing midnight: 18-23 shifted by 180 minutes becomes 21-2.
  const shifted = (hour: string | undefined) => mod(Number(hour) + offset / 60, 24)
  return `0 ${shifted(from)}-${shifted(to)}/${every} * * *`
}

type Timed = Pick<Schedule, 'cron' | 'recurring' | 'scheduledFor'>

/**
 * Only recurring cloud patterns are read as UTC. The others are worded as they stand, and a single
 * one by its moment.
 */
export function scheduleTiming({ cron, recurring, scheduledFor }: Timed, cloud: boolean, offset?: number): string {
  if (!cloud || !recurring) return describeCron(cron, recurring, scheduledFor)
  const local = cloudCronToLocal(cron, offset)
  return local ? describeCron(local, true) : `${describeCron(cron, true)} (UTC)`
}
