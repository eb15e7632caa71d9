// "minute hour day month weekday" on this computer's clock, with lists, ranges, steps and names.
const FIELDS = [
  { name: 'minute', from: 0, to: 59 },
  { name: 'hour', from: 0, to: 23 },
  { name: 'day', from: 1, to: 31 },
  { name: 'month', from: 1, to: 12, names: 'jan feb mar apr may jun jul aug sep oct nov dec'.split(' ') },
  { name: 'weekday', from: 0, to: 7, names: 'sun mon tue wed thu fri sat'.split(' ') },
]

export interface Cron {
  minutes: Set<number>
  hours: Set<number>
  days: Set<number>
  months: Set<number>
  weekdays: Set<number>
  /** With both restricted, either a day or a weekday that fits is enough. */
  anyDay: boolean
  anyWeekday: boolean
}

export function parseCron(text: string): Cron {
  const parts = text.trim().split(/\s+/)
  if (parts.length !== 5) throw new Error(`"${text}" is no schedule: it needs minute, hour, day, month and weekday.`)
  const [minutes, hours, days, months, weekdays] = parts.map((part, index) => values(part, FIELDS[index]!))
  if (weekdays!.has(7)) weekdays!.add(0)
  return {
    minutes: minutes!,
    hours: hours!,
    days: days!,
    months: months!,
    weekdays: weekdays!,
    anyDay: parts[2]!.startsWith('*'),
    anyWeekday: parts[4]!.startsWith('*'),
  }
}

function values(text: string, { name, from, to, names = [] }: (typeof FIELDS)[number]): Set<number> {
  const found = new Set<number>()
  const number = (word: string): number => {
    const named = names.indexOf(word.toLowerCase())
    const value = named >= 0 ? named + (name === 'month' ? 1 : 0) : /^\d+$/.test(word) ? Number(word) : Number.NaN
    if (!(value >= from && value <= to)) throw new Error(`"${word}" is no ${name} from ${from} to ${to}.`)
    return value
  }
  for (const item of text.split(',')) {
    const [, range = '', step] = /^(.*?)(?:\/(\d+))?$/.exec(item)!
    const [first, last] = range === '*' ? [from, to] : range.split('-', 2).map(number)
    const end = last ?? (step ? to : first!)
    const by = step === undefined ? 1 : Number(step)
    if (by < 1 || end < first!) throw new Error(`"${item}" is no ${name}.`)
    for (let value = first!; value <= end; value += by) found.add(value)
  }
  return found
}

const MINUTE_MS = 60_000
const DAY_MS = 86_400_000

/** What the clock reads at an instant, counted as if it were UTC. */
const readingAt = (time: number) => time - new Date(time).getTimezoneOffset() * MINUTE_MS

/**
 * The first minute after `time` that fits, or null when none does within five years. When the clocks change, a time
 * that they skip comes as they jump, and one that they repeat comes once; what comes in every hour just goes on.
 */
export function nextTime(cron: Cron, time: number): number | null {
  const isHourly = cron.hours.size === 24
  const last = time + 5 * 366 * DAY_MS
  let at = (Math.floor(time / MINUTE_MS) + 1) * MINUTE_MS
  while (at <= last) {
    const reading = readingAt(at)
    const earliest = isHourly ? reading : readingAt(at - MINUTE_MS) + MINUTE_MS
    for (let skipped = earliest; skipped < reading; skipped += MINUTE_MS) if (fits(cron, skipped)) return at
    if (fits(cron, reading) && (isHourly || !isRepeated(at))) return at
    const clock = new Date(reading)
    const isNear = fitsDay(cron, clock) && cron.hours.has(clock.getUTCHours())
    at += (isNear ? 1 : 60 - clock.getUTCMinutes()) * MINUTE_MS
  }
  return null
}

/** Whether the clock was set back, and has read the same before. */
function isRepeated(time: number): boolean {
  const setBack = readingAt(time - DAY_MS) + DAY_MS - readingAt(time)
  return setBack > 0 && readingAt(time - setBack) === readingAt(time)
}

function fits(cron: Cron, reading: number): boolean {
  const clock = new Date(reading)
  return fitsDay(cron, clock) && cron.hours.has(clock.getUTCHours()) && cron.minutes.has(clock.getUTCMinutes())
}

function fitsDay({ months, days, weekdays, anyDay, anyWeekday }: Cron, clock: Date): boolean {
  const day = days.has(clock.getUTCDate())
  const weekday = weekdays.has(clock.getUTCDay())
  return months.has(clock.getUTCMonth() + 1) && (anyDay || anyWeekday ? day && weekday : day || weekday)
}
