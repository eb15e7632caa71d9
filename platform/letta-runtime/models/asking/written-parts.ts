// Small models, and servers that don't know their templates, write as text what is none: thoughts of which only the end
// is marked, and calls.
import type { AssistantMessage } from '../../store/store.ts'
import { UNREADABLE } from '../model.ts'
import { plainCallId } from './sent-messages.ts'

type Content = AssistantMessage['content']
type Call = Extract<Content[number], { type: 'toolCall' }>

const END = /(?<!`)<\/think>(?!`)/
const CALLS = /<tool_call>([\s\S]*?)(?:<\/tool_call>|$)/g
/** Nothing but the call: anything else that looks like one may be what the person asked to see. */
const ALONE = /^(?:```(?:json|tool_call)?\s*)?(\{[\s\S]*\})\s*(?:```)?$/

/** The parts as they are meant; the same list where nothing was written otherwise. */
export function asMeant(content: Content, offered: string[]): Content {
  const withThoughts = content.some(({ type }) => type === 'thinking') ? content : content.flatMap(thoughtsApart)
  if (withThoughts.some(({ type }) => type === 'toolCall')) return sameOr(content, withThoughts)
  return sameOr(
    content,
    withThoughts.flatMap(part => callsApart(part, offered)),
  )
}

const sameOr = (before: Content, after: Content) =>
  after.length === before.length && after.every((part, index) => part === before[index]) ? before : after

/** A template that has already written the first tag leaves only the second to the model. */
function thoughtsApart(part: Content[number]): Content {
  const end = part.type === 'text' ? part.text.search(END) : -1
  if (part.type !== 'text' || end < 0 || part.text.slice(0, end).includes('<think>')) return [part]
  const text = part.text.slice(end).replace(END, '').trimStart()
  return [
    { type: 'thinking', thinking: part.text.slice(0, end).trim() },
    ...(text ? [{ type: 'text', text } as const] : []),
  ]
}

function callsApart(part: Content[number], offered: string[]): Content {
  if (part.type !== 'text') return [part]
  const { text } = part
  // In a fence or as code it is an example.
  const marked = /`[^`]*<tool_call>/.test(text) ? [] : [...text.matchAll(CALLS)].map(([, written]) => callIn(written!))
  const calls = marked.length > 0 ? marked : [callIn(ALONE.exec(text.trim())?.[1] ?? '')]
  // An unmarked one has to be right in every respect.
  if (marked.length === 0 && (calls[0]!.arguments[UNREADABLE] || !offered.includes(calls[0]!.name))) return [part]
  const rest = marked.length > 0 ? text.replace(CALLS, '').trim() : ''
  return [...(rest ? [{ type: 'text', text: rest } as const] : []), ...calls]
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
