// Small models, and servers that don't know their templates, write as text what is none: thoughts of which only the end
// is marked, and calls.
import type { AssistantMessage } from '../../store/store.ts'
import { UNREADABLE } from '../model.ts'
import { plainCallId } from './sent-messages.ts'

type Content = AssistantMessage['content']
type Call = Extract<Content[number], { type: 'toolCall' }>

const END = '</think>'
const CALLS = /<tool_call>([\s\S]*?)(?:<\/tool_call>|$)/g
/** Nothing but the call: anything else that looks like one may be what the person asked to see. */
const ALONE = /^(?:```(?:json|tool_call)?\s*)?(\{[\s\S]*\})\s*(?:```)?$/

/**
 * The parts as they are meant; the same list where nothing was written otherwise. `given` is what the model had to read: a
 * call that stands there is somebody's text, which it only repeats.
 */
export function asMeant(content: Content, offered: string[], given: string[] = []): Content {
  const withThoughts = content.some(({ type }) => type === 'thinking') ? content : content.flatMap(thoughtsApart)
  if (withThoughts.some(({ type }) => type === 'toolCall')) return sameOr(content, withThoughts)
  return sameOr(
    content,
    withThoughts.flatMap(part => callsApart(part, offered, given)),
  )
}

const sameOr = (before: Content, after: Content) =>
  after.length === before.length && after.every((part, index) => part === before[index]) ? before : after

/** A template that has already written the first tag leaves only the second to the model. */
function thoughtsApart(part: Content[number]): Content {
  const end = part.type === 'text' ? endOfThoughts(part.text) : -1
  if (part.type !== 'text' || end < 0 || part.text.slice(0, end).includes('<think>')) return [part]
  const text = part.text.slice(end + END.length).trimStart()
  return [
    { type: 'thinking', thinking: part.text.slice(0, end).trim() },
    ...(text ? [{ type: 'text', text } as const] : []),
  ]
}

/** The place of the first end of thoughts that isn't part of code. */
function endOfThoughts(text: string): number {
  for (let at = text.indexOf(END); at !== -1; at = text.indexOf(END, at + 1)) {
    const before = text.slice(0, at)
    const line = before.slice(before.lastIndexOf('\n') + 1)
    if (before.split('```').length % 2 === 1 && line.split('`').length % 2 === 1) return at
  }
  return -1
}

function callsApart(part: Content[number], offered: string[], given: string[]): Content {
  if (part.type !== 'text' || offered.length === 0) return [part]
  const { text } = part
  const isQuoted = (written: string) => given.some(words => words.includes(written.trim()))
  const marked = callsAtEnd(text)
  if (marked.length > 0) {
    if (marked.some(([, written]) => isQuoted(written!))) return [part]
    const rest = text.slice(0, marked[0]!.index).trim()
    return [...(rest ? [{ type: 'text', text: rest } as const] : []), ...marked.map(([, written]) => callIn(written!))]
  }
  // An unmarked one has to be right in every respect.
  const written = ALONE.exec(text.trim())?.[1] ?? ''
  const call = callIn(written)
  return call.arguments[UNREADABLE] || !offered.includes(call.name) || isQuoted(written) ? [part] : [call]
}

/** A model that calls waits for the result: what goes on after a call, or stands in a fence or as code, is an example. */
function callsAtEnd(text: string): RegExpExecArray[] {
  if (/`[^`]*<tool_call>/.test(text)) return []
  const found = [...text.matchAll(CALLS)]
  let end = text.trimEnd().length
  const first = found.findLastIndex(call => {
    const isLast = call.index + call[0].trimEnd().length < end
    if (!isLast) end = text.slice(0, call.index).trimEnd().length
    return isLast
  })
  return found.slice(first + 1)
}

function callIn(written: string): Call {
  const call = (name: unknown, input: Record<string, unknown>): Call => ({
    type: 'toolCall',
    id: plainCallId(crypto.randomUUID()),
    name: typeof name === 'string' && name ? name : 'unnamed',
    arguments: input,
  })
  try {
    const { name, arguments: given, parameters } = JSON.parse(written)
    const input = typeof given === 'string' ? JSON.parse(given) : (given ?? parameters)
    if (typeof input === 'object' && input !== null && !Array.isArray(input)) return call(name, input)
  } catch {
    // Small models often lose a bracket.
  }
  const [, name] = /"name"\s*:\s*"([^"]+)"/.exec(written) ?? []
  return call(name, { [UNREADABLE]: `it is no JSON with "name" and "arguments": ${written.trim().slice(0, 1_000)}` })
}
