// A question may be data in place of words: {message: {text}, …}, to be answered with {decisions: […]}. The built-in model
// notices a plan that is plainly stated, and decides nothing else. With scripts, each line "!decide {"kind":"notice",…}"
// in that text gives one decision; what it leaves out is null.
// A message that ends in a line of {summary, intendedAction} asks it to bring that summary up, and one with a line of
// "event_data: {title, start, all_day}" to remind the person of that event.

import type { StoredMessage } from '../../store/store.ts'
import { plainText } from '../model.ts'
import { type Plan, plansIn } from './plans.ts'

const MOST_DECISIONS = 4
const LONGEST_SUMMARY = 200

const UNDECIDED = {
  kind: 'none',
  itemId: null,
  itemRevision: null,
  relatesTo: null,
  evidenceSourceId: null,
  summary: null,
  action: null,
  eventDate: null,
  eventTime: null,
  timeAmbiguous: false,
  followupOffsetHours: null,
  reason: 'As told',
}

/** Undefined for a message in words. */
export function dataAnswer(question: StoredMessage | undefined, scripts: boolean): string | undefined {
  const text = question ? plainText(question).trimEnd() : ''
  const { message, capturedAtLocal } = recordIn(text)
  if (typeof message?.text !== 'string')
    return (
      reminderOf(/^event_data: (.+)$/m.exec(text)?.[1] ?? '') ?? questionAbout(text.slice(text.lastIndexOf('\n') + 1))
    )
  const told = scripts ? [...message.text.matchAll(/^!decide (.+)$/gm)].map(([, line]) => JSON.parse(line)) : []
  const decisions =
    told.length > 0
      ? told
      : plansIn(message.text, `${capturedAtLocal}`.slice(0, 10)).slice(0, MOST_DECISIONS).map(notice)
  return JSON.stringify({ decisions: decisions.map(decision => ({ ...UNDECIDED, ...decision })) })
}

function recordIn(text: string) {
  try {
    return text.startsWith('{') ? JSON.parse(text) : {}
  } catch {
    return {}
  }
}

const notice = ({ sentence, date, time }: Plan) => ({
  kind: 'notice',
  summary: sentence.length > LONGEST_SUMMARY ? `${sentence.slice(0, LONGEST_SUMMARY - 1).toWellFormed()}…` : sentence,
  action: 'Ask how it went',
  eventDate: date,
  eventTime: time,
  timeAmbiguous: time === null,
  reason: 'The person states a plan of their own for a named day.',
})

function reminderOf(event: string): string | undefined {
  const { title, start, all_day: allDay } = recordIn(event)
  if (typeof title !== 'string' || typeof start !== 'string') return undefined
  const when = allDay
    ? new Date(`${start}T12:00`).toLocaleDateString('en', { dateStyle: 'full' })
    : new Date(start).toLocaleString('en', { dateStyle: 'full', timeStyle: 'short' })
  return `A reminder: “${title}”, ${when}.`
}

function questionAbout(lastLine: string): string | undefined {
  const { summary, intendedAction } = recordIn(lastLine)
  if (typeof summary !== 'string' || typeof intendedAction !== 'string') return undefined
  const said = summary
    .replace(/^User said: /, '')
    .replace(/\s+/g, ' ')
    .replace(/[ .!?]+$/, '')
  return `You mentioned “${said}”. How did it go?`
}
