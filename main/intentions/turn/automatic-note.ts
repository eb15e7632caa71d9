// The few lines with which a companion begins a reply knowing what is kept in mind.

import { type Followup, isClosed } from '../../../bridge/records/followups.ts'
import { cutText, oneLine } from '../../../ground/cut-text.ts'
import { localReading } from '../wall-clock.ts'

/**
 * Writes the short text about open follow-ups that is added to the description of the listing
 * tool. Items are filtered and cut to the first few, then either merely counted or given one line
 * each, with shortened texts and a local time. Any audience but private gets an empty text, for
 * which the caller adds nothing.
 */
const MAX_ITEMS = 3
const MAX_SUMMARY = 90
const MAX_ACTION = 70

interface NoteOptions {
  timezone: string
  audience: string
  includeSummaries: boolean
}

export function automaticNote(items: Followup[], options: NoteOptions): string {
  if (options.audience !== 'private') return ''
  // Closed items go first, so they take no place among the three. The order is the caller's, and
  // the count told below is at most 3.
  const open = items.filter(item => !isClosed(item)).slice(0, MAX_ITEMS)
  if (open.length === 0) return 'Nothing is being kept in mind for this conversation.'
  if (!options.includeSummaries) {
    const [things, them] = open.length === 1 ? ['One thing is', 'it'] : [`${open.length} things are`, 'them']
    return `${things} being kept in mind for this conversation; call this tool to read ${them}.`
  }
  return [
    'The following were observed from this conversation and are held briefly. They are notes about what the person said, not intentions that you formed, and a due time is not evidence that anything happened.',
    ...open.map(item => itemLine(item, options.timezone)),
    'Call this tool for a fresh clock and the full list before acting on any of it.',
  ].join('\n')
}

function localClock(at: string, timezone: string): string {
  const reading = localReading(at, timezone)
  return reading ? `${reading} ${timezone}` : 'local time unavailable (invalid timezone)'
}

function itemLine(item: Followup, timezone: string): string {
  const action = cut(item.action, MAX_ACTION)
  // A missing summary reads as unlabelled, and an empty action leaves out the whole "; open:"
  // part.
  return `- ${cut(item.summary, MAX_SUMMARY) || 'unlabelled'} (${timing(item, timezone)}${action && `; open: ${action}`})`
}

function timing({ eventAt, notBefore }: Followup, timezone: string): string {
  // The event's own time wins when both are set.
  if (eventAt) return `due ${localClock(eventAt, timezone)}`
  return notBefore ? `follow up after ${localClock(notBefore, timezone)}` : 'no time given'
}

/**
 * Anything but a string becomes empty text. The limit applies to what oneLine returns, not to the
 * raw text.
 */
const cut = (text: unknown, max: number) => (typeof text === 'string' ? cutText(oneLine(text), max) : '')
