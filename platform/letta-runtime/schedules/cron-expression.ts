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

/** The first minute after `time` that fits, or null when none does within five years. */
export function nextTime(cron: Cron, time: number): number | null {
  const date = new Date(time)
  date.setSeconds(0, 0)
  date.setMinutes(date.getMinutes() + 1)
  const last = time + 5 * 366 * 86_400_000
  while (date.getTime() <= last) {
    if (!cron.months.has(date.getMonth() + 1)) startOf(date, date.getMonth() + 1, 1)
    else if (!fitsDay(cron, date)) startOf(date, date.getMonth(), date.getDate() + 1)
    // By the clock's own hours, so that the night of a time change can't hold it up.
    else if (!cron.hours.has(date.getHours())) date.setTime(date.getTime() + (60 - date.getMinutes()) * 60_000)
    else if (!cron.minutes.has(date.getMinutes())) date.setTime(date.getTime() + 60_000)
    else return date.getTime()
  }
  return null
}

function startOf(date: Date, month: number, day: number): void {
  date.setMonth(month, day)
  date.setHours(0, 0)
}

function fitsDay({ days, weekdays, anyDay, anyWeekday }: Cron, date: Date): boolean {
  const day = days.has(date.getDate())
  const weekday = weekdays.has(date.getDay())
  return anyDay || anyWeekday ? day && weekday : day || weekday
}
