// The messages of a chat as one model gets them. The same message always gives the same bytes, since providers cache the
// beginning of a request, and pay for it.
import { createHash } from 'node:crypto'
import { textOf, writtenAt } from '../../store/message-records.ts'
import type {
  AssistantMessage,
  ImagePart,
  StoredMessage,
  TextPart,
  ToolResultMessage,
  UserMessage,
} from '../../store/store.ts'
import { BUILT_IN } from '../built-in/built-in.ts'
import { localTime } from '../local-time.ts'
import { withoutEcho } from './endless.ts'

export interface Reader {
  /** Whether its reasoning and signatures are good for this model. */
  isOwn(answer: AssistantMessage): boolean
  takesTools: boolean
  sees(picture: ImagePart): boolean
}

const NO_PICTURE: TextPart = { type: 'text', text: '[Here was a picture, which you can’t see.]' }

/** Else a language model reads in its own words that it is none, and goes on like that. */
const NOT_THE_BUILT_IN =
  '<system-reminder>Some of the answers above came from a small built-in program. What it said of itself and of what it can’t do isn’t true of you.</system-reminder>'

/** In place of the interface, for an answer that goes without its reasoning. */
const ANOTHER = 'another'

/** Models make up names such as "functions.Read", which no provider takes back. */
const plainName = (name: string) => name.replace(/[^\w-]/g, '_').slice(0, 64)

/** Nine letters and digits: the one form of an id that every provider takes. */
export const plainCallId = (from: string) =>
  createHash('sha256').update(from).digest('base64').replace(/[+/]/g, '').slice(0, 9)

export function sentMessages(messages: StoredMessage[], reader: Reader): StoredMessage[] {
  const sent: StoredMessage[] = []
  /** By the ids under which their calls are stored. */
  const results = new Map<string, ToolResultMessage>()
  const open = new Set<StoredMessage>()
  const builtIn = messages.findLastIndex(message => message.role === 'assistant' && message.api === BUILT_IN)
  const first = builtIn < 0 ? undefined : messages.slice(builtIn).find(({ role }) => role === 'user')

  const seen = (parts: (TextPart | ImagePart)[]) =>
    parts.map(part => (part.type === 'image' && !reader.sees(part) ? NO_PICTURE : part))
  for (const message of messages) {
    if (message.role === 'assistant') {
      const answer = sentAnswer(message, reader)
      if (answer.content.some(saysSomething)) addAnswer(sent, answer, open)
      const stored = callsOf(message)
      for (const [index, { id, name }] of callsOf(answer).entries()) {
        const result = resultOf(id, name, message)
        results.set(stored[index]!.id, result)
        open.add(result)
        sent.push(result)
      }
    } else if (message.role === 'user') {
      const parts = typeof message.content === 'string' ? [text(message.content)] : seen(message.content)
      say(sent, message, [text(heading(message)), ...(message === first ? [text(NOT_THE_BUILT_IN)] : []), ...parts])
    } else {
      const result = results.get(message.toolCallId)
      const content = seen(message.content)
      if (result) fill(result, content.filter(saysSomething), message.isError, open.delete(result))
      // No provider takes a result without its call.
      else say(sent, message, [text(`[Result of ${message.toolName}]`), ...content])
    }
  }
  return sent.map(message => (message.role === 'user' ? withPlainText(message) : message))
}

const text = (text: string): TextPart => ({ type: 'text', text })

const heading = (message: UserMessage) =>
  message.metadata?.compaction
    ? '[A summary of the earlier part of this conversation]'
    : `<sent-at>${localTime(writtenAt(message))}</sent-at>`

const saysSomething = (part: AssistantMessage['content'][number] | ImagePart) =>
  part.type === 'text' ? part.text.trim() !== '' : part.type !== 'thinking'

const callsOf = (answer: AssistantMessage) => answer.content.filter(part => part.type === 'toolCall')

/** A restored chat has words and calls as messages of their own, and some models refuse two answers in a row. */
function addAnswer(sent: StoredMessage[], answer: AssistantMessage, open: Set<StoredMessage>): void {
  const last = sent.findLast(message => !open.has(message))
  if (last?.role !== 'assistant' || last.api !== ANOTHER || answer.api !== ANOTHER) sent.push(answer)
  // Texts are joined without anything between them.
  else last.content.push(...answer.content.map(part => (part.type === 'text' ? text(`\n\n${part.text}`) : part)))
}

/**
 * Providers want a result for each call, right behind its answer, and many models see no ids and go by the order. Stored
 * are results as their tools end, and another computer may have written something in between.
 */
const resultOf = (toolCallId: string, toolName: string, { id, timestamp }: AssistantMessage): ToolResultMessage => ({
  ...{ id, role: 'toolResult', toolCallId, toolName, timestamp },
  ...{ content: [text('(no result)')], isError: true },
})

/**
 * A computer that starts closes off what was left open, though another one may still be at it. No provider takes two
 * results of a call, nor a picture in one that failed.
 */
function fill(result: ToolResultMessage, content: (TextPart | ImagePart)[], isError: boolean, isFirst: boolean): void {
  result.isError = isError && (isFirst || result.isError)
  // Anthropic refuses an empty text.
  if (isFirst) result.content = content.length > 0 ? content : [text('(no output)')]
  else result.content.push(...content)
}

/** Some models refuse two messages of the person in a row. */
function say(sent: StoredMessage[], { id, timestamp }: StoredMessage, parts: (TextPart | ImagePart)[]): void {
  const content = parts.filter(part => part.type === 'image' || part.text !== '')
  const last = sent.at(-1)
  if (last?.role === 'user' && Array.isArray(last.content)) last.content.push(...content)
  else sent.push({ id, role: 'user', content, timestamp })
}

/** Not every server takes a list of parts. */
const withPlainText = (message: UserMessage): UserMessage =>
  Array.isArray(message.content) && message.content.every(part => part.type === 'text')
    ? { ...message, content: textOf(message.content) }
    : message

/** Of another model's answer, and of one that broke off, go the words and the calls. */
function sentAnswer(answer: AssistantMessage, { isOwn, takesTools }: Reader): AssistantMessage {
  const isWhole = answer.stopReason === 'stop' || answer.stopReason === 'toolUse'
  if (isWhole && isOwn(answer) && (takesTools || answer.stopReason === 'stop')) {
    const content = answer.content.map(part =>
      part.type === 'toolCall' ? { ...part, name: plainName(part.name) } : part,
    )
    return { ...answer, content }
  }
  const content = answer.content.flatMap((part): AssistantMessage['content'] => {
    if (part.type === 'thinking') return []
    if (part.type === 'text') return part.text.trim() === '' ? [] : [text(withoutEcho(part.text))]
    const { id, name, arguments: input } = part
    if (!takesTools) return [text(`[Called ${name} with ${JSON.stringify(input)}]`)]
    return [{ type: 'toolCall', id: plainCallId(id), name: plainName(name), arguments: input }]
  })
  return { ...answer, content, api: ANOTHER, stopReason: 'stop' }
}
