// Small models, and servers that don't know their templates, write as text what is none: thoughts of which only the end
// is marked, and calls.
import type { AssistantMessage } from '../../store/store.ts'
import { UNREADABLE } from '../model.ts'
import { plainCallId } from './sent-messages.ts'
import { callsIn } from './written-calls.ts'

type Content = AssistantMessage['content']
type Call = Extract<Content[number], { type: 'toolCall' }>

const END = '</think>'
/** No person and no program writes these but to call. The end is often missing. */
const MARKED = new RegExp(
  [
    /<(tool_calls?|function_call)>([\s\S]*?)(?:<\/\1>|(?=<\1>)|$)/,
    /<\|tool_call(?:_start)?\|>([\s\S]*?)(?:<\|\/?tool_call(?:_end)?\|>|$)/,
    /(?:<\|python_tag\|>|\[TOOL_CALLS\])([\s\S]*?)(?=\[TOOL_CALLS\]|$)/,
    /\[TOOL_REQUEST\]([\s\S]*?)(?:\[END_TOOL_REQUEST\]|(?=\[TOOL_REQUEST\])|$)/,
    /(?:<\|\w+\|>\w*){1,9} to=functions\.([\s\S]*?)(?:<\|call\|>|$)/,
    /(<function=[\s\S]*?(?:<\/function>|$))/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
)
/** Some go on as if their call had been answered. */
const MADE_UP_RESULT = /(?<=<\/tool_call>\s*)<tool_response>[\s\S]*$/
const MARKS = /<\/?(?:tool_calls?|function_call)>/g
const CLOSED = /<(?:\/\w+|\|\/?(?:tool_)?call(?:_end)?\|)>\s*$/
/** What follows an open mark that calls, whole or not; other words only speak of it. */
const CALLS = /^\s*(?:$|[[{]|"\w|<(?!function=[\w.-]+>\s*[^\s{<])|[\w.-]+(?:[[(]|\s+\w+<\||\s*(?:\{|<\||<arg_)))/
/**
 * Where a server doesn't know the model's template, the marks of an answer's beginning and end stay in it. Small models also
 * begin as the person's messages do, with a time.
 */
const BEGINS = /^\s*(?:<\|channel\|>final<\|message\|>|<sent-at>[^<]*<\/sent-at>\s*)/
const ENDS = /<\|(?:im_end|eot_id|endoftext|end|return)\|>\s*(?:<\|[\s\S]*)?$/
/** Before such a mark: a model ends its own answer right behind a word or a sentence, and has written none before. */
const SPEAKS_OF_MARKS = /<\||[\p{L}\p{N},:][^\S\n]+$/u
const FENCED = /```(\w*)[^\S\n]*\n([\s\S]*?)(?:```|$)/g

/**
 * The parts as they are meant; the same list where nothing was written otherwise. `given` is what the model had to read: a
 * call that stands there is somebody's text, which it only repeats.
 */
export function asMeant(content: Content, offered: string[], given: string[] = []): Content {
  const withThoughts = content.some(({ type }) => type === 'thinking') ? content : content.flatMap(thoughtsApart)
  if (withThoughts.some(({ type }) => type === 'toolCall')) return sameOr(content, withThoughts)
  const hasWords = withThoughts.some(part => part.type === 'text' && part.text.trim() !== '')
  return sameOr(
    content,
    withThoughts
      .flatMap(part => (part.type === 'thinking' && hasWords ? part : callsApart(part, offered, given)))
      .map(withoutTurnMarks),
  )
}

function withoutTurnMarks(part: Content[number]): Content[number] {
  if (part.type !== 'text') return part
  const text = part.text
    .replace(BEGINS, '')
    .replace(ENDS, (end, at, whole) => (isCode(whole, at) || SPEAKS_OF_MARKS.test(whole.slice(0, at)) ? end : ''))
  return text === part.text ? part : { ...part, text }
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
  let at = text.indexOf(END)
  while (at !== -1 && isCode(text, at)) at = text.indexOf(END, at + 1)
  return at
}

function isCode(text: string, at: number): boolean {
  const before = text.slice(0, at)
  const line = before.slice(before.lastIndexOf('\n') + 1)
  const isQuoted = line.startsWith('>') || /^["“]<[^<>]+>["”]/.test(text.slice(at - 1))
  return isQuoted || before.split('```').length % 2 === 0 || line.split('`').length % 2 === 0
}

/** Some call while they still think, and then wait for the result. */
function callsApart(part: Content[number], offered: string[], given: string[]): Content {
  if (part.type === 'toolCall' || offered.length === 0) return [part]
  const text = (part.type === 'text' ? part.text : part.thinking).replace(MADE_UP_RESULT, '')
  const marked = callsAtEnd(text)
  if (marked.length > 0) {
    if (marked.some(({ written }) => isQuoted(written, given))) return [part]
    const rest = text.slice(0, marked[0]!.index).trim()
    const calls = marked.flatMap(({ written }) => markedCalls(written, offered))
    const before = part.type === 'text' ? ({ type: 'text', text: rest } as const) : { ...part, thinking: rest }
    return [...(rest ? [before] : []), ...calls]
  }
  if (part.type === 'thinking') return [part]
  // An unmarked one has to be right in every respect, and all that is said.
  const written = unmarked(text)
  if (!written || isQuoted(written, given)) return [part]
  try {
    const calls = callsIn(written).map(({ name, input }) => callOf(offeredName(name, offered), input))
    return calls.every(({ name }) => offered.includes(name)) ? calls : [part]
  } catch {
    return [part]
  }
}

/** A model that calls waits for the result: what goes on after a call, or stands in a fence or as code, is an example. */
function callsAtEnd(text: string): { index: number; written: string }[] {
  const writtenIn = (call: RegExpExecArray) => call.slice(2).find(Boolean) ?? ''
  const found = [...text.matchAll(MARKED)].filter(call => CLOSED.test(call[0]) || CALLS.test(writtenIn(call)))
  let end = text.trimEnd().length
  const first = found.findLastIndex(call => {
    const isLast = call.index + call[0].trimEnd().length >= end
    if (isLast) end = text.slice(0, call.index).trimEnd().length
    return !isLast
  })
  const last = found.slice(first + 1)
  if (last[0] && isCode(text, last[0].index)) return []
  return last.map(call => ({ index: call.index, written: writtenIn(call) }))
}

/** The text without its fences, when it may be a call: words are none, and Python only in a block for calls. */
function unmarked(text: string): string | undefined {
  const blocks = [...text.matchAll(FENCED)]
  if (blocks.length === 0) return /^\s*[[{]/.test(text) ? text : undefined
  if (text.replace(FENCED, '').trim() !== '') return undefined
  const written = blocks.map(([, , inner]) => inner!.replace(MARKS, '\n')).join('\n')
  const areForCalls = blocks.every(([, kind]) => kind!.startsWith('tool'))
  const areData = blocks.every(([, kind]) => ['', 'json', 'xml'].includes(kind!))
  return areForCalls || (areData && /^\s*(?:[[{]|<function=)/.test(written)) ? written : undefined
}

const SIGNS: Record<string, string> = { lt: '<', gt: '>', quot: '"', '#34': '"', '#39': "'", amp: '&' }

/**
 * Whether it stands, line by line, in what the model has read. It leaves out the numbers of a file's lines, sets spaces and
 * quotation marks anew, and reads the signs of HTML and JSON.
 */
function isQuoted(written: string, given: string[]): boolean {
  const plain = (text: string) =>
    text
      .replace(/&(lt|gt|quot|#34|#39|amp);/g, (_, name: string) => SIGNS[name]!)
      .replace(/^ *\d+\t/gm, '')
      .replace(/[\s\\"'“”‘’]+/g, '')
  const read = plain(given.join('\n'))
  return written.split('\n').every(line => read.includes(plain(line)))
}

function markedCalls(written: string, offered: string[]): Call[] {
  try {
    return callsIn(written).map(({ name, input }) => {
      const known = offeredName(name, offered)
      return callOf(known, offered.includes(known) ? input : { [UNREADABLE]: `there is no tool named “${name}”.` })
    })
  } catch {
    // Small models often lose a bracket.
    const [, name = 'unnamed'] = /"name"\s*:\s*"([^"]+)"/.exec(written) ?? []
    const why = `it is no JSON with "name" and "arguments": ${written.trim().slice(0, 1_000)}`
    return [callOf(name, { [UNREADABLE]: why })]
  }
}

/** Some put the name of a library before it. */
const offeredName = (name: string, offered: string[]) =>
  offered.find(known => name === known || name.endsWith(`.${known}`)) ?? name

const callOf = (name: string, input: Record<string, unknown>): Call => ({
  type: 'toolCall',
  id: plainCallId(crypto.randomUUID()),
  name,
  arguments: input,
})
