// The speech service answers with text, in which there is JSON or a list for people.
import type { ToolServerResult } from '#letta-client'
import type { ConnectorVoice } from '../../../bridge/requests/connectors.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { fieldsOf, isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'

const MOST_VOICES = 200
const LONGEST_NAME = 60

export const resultText = ({ content }: ToolServerResult) =>
  content.map(({ type, text }) => (type === 'text' && typeof text === 'string' ? text : '')).join('\n')

/** The record in a text, also when there are words around it. */
export function parseJsonText(text: string): Record<string, unknown> {
  // The second try takes what lies from the first "{" to the last "}": 'Done: {"id":1} ok' gives
  // '{"id":1}'. Without braces it gets an empty text.
  const value = parseJson(text) ?? parseJson(text.slice(text.indexOf('{'), text.lastIndexOf('}') + 1))
  return fieldsOf(value)
}

/** The value and everything in it, depth first. */
export function* valuesIn(value: unknown): Generator<unknown> {
  // Nothing here stops at a cycle, so the value must be a tree, as parsed JSON is.
  yield value
  if (typeof value === 'object' && value !== null) for (const inner of Object.values(value)) yield* valuesIn(inner)
}

export function parseVoices(text: string): ConnectorVoice[] {
  const recorded = [...valuesIn(parseJson(text))].flatMap(voiceOfRecord)
  // Lines are read only when no record names a voice. The map keeps one entry for each id: the
  // last name wins, at the place where the id first came.
  const names = new Map(recorded.length > 0 ? recorded : text.split(/\r?\n/).flatMap(voiceOfLine))
  return [...names].slice(0, MOST_VOICES).map(([id, name]) => ({ id, name }))
}

function voiceOfRecord(value: unknown): [id: string, name: string][] {
  if (!isRecord(value)) return []
  const id = value.voice_id ?? value.voiceId ?? value.id
  return typeof id === 'string' && typeof value.name === 'string' ? [[id, value.name]] : []
}

function voiceOfLine(line: string): [id: string, name: string][] {
  // Exactly twenty letters and digits between word boundaries; a longer run doesn't match.
  const id = /\b[A-Za-z0-9]{20}\b/.exec(line)?.[0]
  if (!id) return []
  // A labelled name is preferred, up to the next comma, semicolon or bar. Otherwise the whole line
  // is stripped: "- Ana (<id>)" loses the id, then its dash and brackets, and leaves "Ana".
  const name = (/name\s*[:=]\s*([^,;|]+)/i.exec(line)?.[1] ?? line)
    .replace(id, '')
    .replace(/\b(voice[_ ]?id|id|name)\s*[:=]/gi, '')
    .replace(/[,;()[\]{}"'|-]+/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  // A line with nothing besides its id gives no voice.
  return name ? [[id, cutText(name, LONGEST_NAME)]] : []
}
