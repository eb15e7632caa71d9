// The simple time-phrase reader, for when no model can be asked. It knows one kind of sentence, and would rather miss
// an appointment than misread one.

import type { FollowupInput } from '../../../bridge/records/followups.ts'
import { cutText } from '../../../ground/cut-text.ts'
import {
  DAY_MS,
  HOUR_MS,
  iso,
  isValidLocalDateTime,
  type LocalDateTime,
  resolveLocalDateTime,
  stamp,
  zonedParts,
} from '../wall-clock.ts'

/**
 * An apostrophe inside a word, as in "doctor's", passes; one at the edge of a word counts as a
 * quotation mark.
 */
const QUOTED_OR_ASKED = /["“”`?\n]|(?:^|\s)['‘]|['’](?:\s|$)/
const REFUSAL =
  /\b(?:if|would|could|might|maybe|suppose|imagine|wish|not|never|cancelled|canceled|or|approximately|around|about|possibly|probably|rescheduled|joking|pretend|example|hypothetical)\b/i
const STATEMENT =
  /^(?:I have|I['’]ve got|I am having|I['’]m having)\s+(?:(?:a|an|my)\s+)?(?:(?:doctor['’]s|dentist['’]s|medical|job|work|dental)\s+)?(?:appointment|meeting|interview|exam)\b/i
/**
 * A closing full stop is fine, since the mark must be followed by space and more text to count.
 */
const GOES_ON = /\b(?:and|but|then)\b|[.!]\s+\S/i
const DAY_WORD = /\b(?:today|tomorrow|\d{4}-\d\d-\d\d)\b/gi
const TIME_PHRASE = /\bat\s+(\d{1,2})(?::(\d\d))?\s*(am|pm)?\b/gi

export function extractFollowup(
  message: { id: string; at: string; text: string },
  timezone: string,
): FollowupInput | undefined {
  if (typeof message?.text !== 'string' || message.text.length > 4000) return
  if (typeof message.id !== 'string' || message.id === '' || message.id.length > 500) return
  const saidOn = typeof message.at === 'string' ? zonedParts(message.at, timezone) : null
  if (!saidOn) return
  const text = message.text.trim()
  // The text is trimmed first, so a line break at its end doesn't refuse it, while one in the
  // middle does.
  if (QUOTED_OR_ASKED.test(text) || REFUSAL.test(text) || !STATEMENT.test(text) || GOES_ON.test(text)) return

  const today = { ...saidOn, hour: 0, minute: 0 }
  const day = namedDay(text, today)
  // Both stamps are at midnight, so today passes whatever the hour. Dates that don't exist, such
  // as 2026-02-30, end here.
  if (!day || !isValidLocalDateTime(day) || stamp(day) < stamp(today)) return
  const time = namedTime(text)
  // An unclear time doesn't drop the follow-up: it is kept with `eventAt` null. That also goes for
  // a local time the zone skips or passes twice.
  const eventAt = time ? resolveLocalDateTime({ ...day, ...time }, timezone) : null
  const saidAt = Date.parse(message.at)
  if (eventAt && Date.parse(eventAt) <= saidAt) return

  // An event at 09:30 on 20 March may be asked about from 11:30, and expires seven days after
  // that, on 27 March at 11:30.
  const notBefore = eventAt ? Date.parse(eventAt) + 2 * HOUR_MS : null
  return {
    summary: `User said: ${cutText(text, 300)}`,
    action: 'askhowitwent',
    eventAt,
    notBefore: notBefore === null ? null : iso(notBefore),
    expiresAt: iso((notBefore ?? saidAt) + 7 * DAY_MS),
    timezone,
    sourceMessageId: message.id,
    sourceAt: iso(saidAt),
  }
}

function namedDay(text: string, today: LocalDateTime): LocalDateTime | null {
  // Two day words leave it open which one is meant, so they count as none.
  const [word, ...others] = text.toLowerCase().match(DAY_WORD) ?? []
  if (!word || others.length > 0) return null
  if (word === 'today') return today
  // The local date is reckoned as if it were UTC, where a day has 24 hours. In the person's own
  // zone a clock change could make it 23 or 25.
  if (word === 'tomorrow') return zonedParts(stamp(today) + DAY_MS, 'UTC')
  const [year, month, day] = word.split('-').map(Number) as [number, number, number]
  return { ...today, year, month, day }
}

/** Only a time that can mean one thing: with "am" or "pm", or with its minutes. */
function namedTime(text: string): { hour: number; minute: number } | null {
  const [phrase, ...others] = text.toLowerCase().matchAll(TIME_PHRASE)
  if (!phrase || others.length > 0) return null
  const [, hours, minutes, half] = phrase
  const hour = Number(hours)
  const minute = Number(minutes ?? 0)
  if (minute >= 60) return null
  // "at 15:30" is clear, but "at 3" could be morning or afternoon, and 24:00 is out of range.
  if (!half) return minutes !== undefined && hour < 24 ? { hour, minute } : null
  // The remainder turns 12am into 0 and 12pm into 12, while 3pm becomes 15. An hour such as 13pm
  // gives null.
  return hour >= 1 && hour <= 12 ? { hour: (hour % 12) + (half === 'pm' ? 12 : 0), minute } : null
}
