// Finds a person's own appointment or plan in a plain English sentence. What isn't plain is left alone.
import { ownWords } from './own-words.ts'

export interface Plan {
  sentence: string
  date: { year: number; month: number; day: number }
  /** Null when none is given, or it could mean two. */
  time: { hour: number; minute: number } | null
}

const DAY_MS = 86_400_000
const WEEKDAYS = 'sunday monday tuesday wednesday thursday friday saturday'.split(' ')
const MONTHS = 'january february march april may june july august september october november december'.split(' ')

const MONTH = `(?:${MONTHS.join('|')})`
const NTH = String.raw`\d{1,2}(?:st|nd|rd|th)?`
const DAY = new RegExp(
  String.raw`\b(?:(?:the )?day after tomorrow|today|tonight|this (?:morning|afternoon|evening)|tomorrow|\d{4}-\d\d-\d\d|(?:(?:the )?${NTH} (?:of )?${MONTH}|${MONTH} (?:the )?${NTH})(?:,? \d{4})?|(?:next )?(?:${WEEKDAYS.join('|')}))\b`,
  'g',
)
const TIME = /\bat (?:(noon)|(\d{1,2})(?:[:.](\d\d))? ?([ap]m)?)\b/g

const EVENT =
  '(?:appointment|meeting|interview|exam|test|call|check-?up|presentation|flight|date|class|lesson|dinner|lunch|party|concert|game|match|operation|surgery|deadline|trip|wedding|audition|session|dentist|doctor)'
/** "my driving test", "a dentist appointment"; not "passed my exam", nor "a headache from work". */
const AN_EVENT = String.raw`(?:(?:an?|my|our|the|another) (?:(?!(?:from|after|about|for|of|with) )\S+ ){0,3})?${EVENT}s?\b`
const DOING = `(?:going (?:to|out|away|on|for)|meeting|seeing|visiting|flying|driving|travell?ing|moving|leaving|starting|playing|picking up|planning to|getting married|(?:taking|giving|running|having|getting) ${AN_EVENT})`
const WILL_DO = `(?:see|meet|visit|fly|drive|travel|go to|pick up|(?:have|take|give) ${AN_EVENT})`
/** What people say before they come to the point. */
const LEAD_IN =
  /^(?:(?:hi|hey|hello)(?: \w+)?, |(?:by the way|btw|fyi|oh|so|well|also|anyway|and|ok|okay|just so you know),? )+/
/** At 8:30 these are hardly in the morning. */
const OF_THE_EVENING = /\b(?:dinner|party|concert|date|drinks|cinema|theat(?:re|er)|game|match)\b/
/** The time of another place. */
const ZONE = /\b(?:utc|gmt|[ecmp][sd]?t|ces?t|bst|ist|\w+ time)\b/
const OWN_PLAN = new RegExp(
  String.raw`^(?:(?:i|we)(?: have|(?: have|'ve) got) ${AN_EVENT}|(?:i'm|i am|we're|we are) ${DOING}\b|(?:i|we)(?:'ll| will) ${WILL_DO}\b|(?:i|we) (?:plan|have|need) to \w|(?:my|our) (?:(?!\S+'s )\S+ |(?:doctor|dentist)'s ){0,2}${EVENT} is\b)`,
)
const NOT_PLAIN =
  /["“”`?]|n't\b|\b(?:if|would|could|might|maybe|perhaps|probably|possibly|suppose|imagine|wish|no|not|never|or|cancell?ed|postponed|joking|pretend|last|yesterday|every|weeks?|ago|since|was|had)\b/

/** `today` is the person's local date, as "YYYY-MM-DD". */
export function plansIn(text: string, today: string): Plan[] {
  const midnight = Date.parse(today)
  const sentences = ownWords(text)
    .replace(/\b([ap])\.m\./gi, '$1m')
    .split(/(?<=[.!?])(?<!\b(?:Dr|Mr|Ms|Mrs|St)\.)\s+|\n+/)
  return sentences.flatMap(sentence => planIn(sentence.trim(), midnight) ?? [])
}

function planIn(sentence: string, today: number): Plan | undefined {
  const said = sentence.toLowerCase().replaceAll('’', "'").replace(/\s+/g, ' ').replace(LEAD_IN, '')
  const [named, ...others] = said.match(DAY) ?? []
  if (!named || others.length > 0 || NOT_PLAIN.test(said)) return
  // The day may come first: "On Friday at 3pm I have an exam".
  const statement =
    said.startsWith(named) || said.startsWith(`on ${named}`) ? /\b(?:i|we|my|our)\b.*/.exec(said) : [said]
  const at = dayOf(named, today)
  if (!OWN_PLAN.test(statement?.[0] ?? '') || !(at >= today)) return
  const day = new Date(at)
  const date = { year: day.getUTCFullYear(), month: day.getUTCMonth() + 1, day: day.getUTCDate() }
  // People disagree on which one "next Friday" is.
  return { sentence, date, time: named.startsWith('next ') ? null : timeIn(said) }
}

/** Midnight of that date in UTC; not a number for a date that doesn't exist. */
function dayOf(named: string, today: number): number {
  if (/^(?:today|tonight|this )/.test(named)) return today
  if (named.endsWith('tomorrow')) return today + (named === 'tomorrow' ? 1 : 2) * DAY_MS
  const weekday = WEEKDAYS.findIndex(name => named.endsWith(name))
  if (weekday >= 0) return today + ((weekday - new Date(today).getUTCDay() + 7) % 7 || 7) * DAY_MS

  const real = (year: number, month: number, day: number) => {
    const date = new Date(Date.UTC(year, month, day))
    return date.getUTCMonth() === month && date.getUTCDate() === day ? date.getTime() : Number.NaN
  }
  const [first, second, third] = named.match(/\d+/g)!.map(Number) as [number, number?, number?]
  const month = MONTHS.findIndex(name => named.includes(name))
  if (month < 0) return real(first, second! - 1, third!)
  if (second) return real(second, month, first)
  const year = new Date(today).getUTCFullYear()
  return real(year, month, first) >= today ? real(year, month, first) : real(year + 1, month, first)
}

function timeIn(said: string): Plan['time'] {
  const [phrase, ...others] = said.matchAll(TIME)
  if (!phrase || others.length > 0 || ZONE.test(said)) return null
  const [, noon, hours = '', minutes, written] = phrase
  if (noon) return { hour: 12, minute: 0 }
  const hour = Number(hours)
  const minute = Number(minutes ?? 0)
  if (hour > 23 || minute > 59) return null
  if (hour > 12 || hours.startsWith('0')) {
    if (!written) return minutes ? { hour, minute } : null
    if (hour > 12 || hour === 0) return null
  }
  const partOfDay =
    hour < 12 && (/\b(?:tonight|evening|afternoon)\b/.test(said) ? 'pm' : /\bmorning\b/.test(said) && 'am')
  const half = written ?? partOfDay
  if (half) return { hour: (hour % 12) + (half === 'pm' ? 12 : 0), minute }
  // "At 10:30" is read as written; "at 3:30" may well be the afternoon.
  return minutes && hour >= 8 && !OF_THE_EVENING.test(said) ? { hour, minute } : null
}
