// A question may be data in place of words: {message: {text}, …}, to be answered with {decisions: […]}. The built-in model
// has nothing to decide. With scripts, each line "!decide {"kind":"notice",…}" in that text gives one decision; what it
// leaves out is null.

import type { StoredMessage } from '../../store/store.ts'
import { plainText } from '../model.ts'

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
  const text = question ? plainText(question) : ''
  if (!text.startsWith('{')) return undefined
  let message: unknown
  try {
    message = JSON.parse(text).message?.text
  } catch {}
  if (typeof message !== 'string') return undefined
  const told = scripts ? [...message.matchAll(/^!decide (.+)$/gm)].map(([, decision]) => JSON.parse(decision!)) : []
  return JSON.stringify({ decisions: told.map(decision => ({ ...UNDECIDED, ...decision })) })
}
