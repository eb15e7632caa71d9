// The messages of a chat as one model gets them. The same message always gives the same bytes, since providers cache the
// beginning of a request, and pay for it.
import { createHash } from 'node:crypto'
import { textOf } from '../../store/message-records.ts'
import type { AssistantMessage, ImagePart, StoredMessage, TextPart, UserMessage } from '../../store/store.ts'
import { localTime } from '../local-time.ts'

export interface Reader {
  /** Whether its reasoning and signatures are good for this model. */
  isOwn(answer: AssistantMessage): boolean
  takesTools: boolean
  /** The place of the first message whose pictures it gets. */
  picturesFrom: number
}

const NO_PICTURE: TextPart = { type: 'text', text: '[Here was a picture, which you can’t see.]' }

/** Nine letters and digits: the one form of an id that every provider takes. */
export const plainCallId = (from: string) =>
  createHash('sha256').update(from).digest('base64').replace(/[+/]/g, '').slice(0, 9)

export function sentMessages(messages: StoredMessage[], reader: Reader): StoredMessage[] {
  const sent: StoredMessage[] = []
  /** The ids under which the calls of the last answer went. */
  let calls = new Map<string, string>()

  for (const [place, message] of messages.entries()) {
    const seen = (parts: (TextPart | ImagePart)[]) =>
      place >= reader.picturesFrom ? parts : parts.map(part => (part.type === 'image' ? NO_PICTURE : part))
    if (message.role === 'assistant') {
      const answer = sentAnswer(message, reader)
      const ids = (of: AssistantMessage) => of.content.flatMap(part => (part.type === 'toolCall' ? [part.id] : []))
      const stored = ids(message)
      calls = new Map(ids(answer).map((id, index) => [stored[index]!, id]))
      if (answer.content.some(part => part.type !== 'thinking')) sent.push(answer)
    } else if (message.role === 'user') {
      calls.clear()
      const parts = typeof message.content === 'string' ? [text(message.content)] : seen(message.content)
      say(sent, message, [text(heading(message)), ...parts])
    } else {
      const toolCallId = calls.get(message.toolCallId)
      if (toolCallId) sent.push({ ...message, toolCallId, content: seen(message.content) })
      // No provider takes a result without its call right before it.
      else say(sent, message, [text(`[Result of ${message.toolName}]`), ...seen(message.content)])
    }
  }
  return sent.map(message => (message.role === 'user' ? withPlainText(message) : message))
}

const text = (text: string): TextPart => ({ type: 'text', text })

const heading = ({ metadata, timestamp }: UserMessage) =>
  metadata?.compaction
    ? '[A summary of the earlier part of this conversation]'
    : `<sent-at>${localTime(timestamp)}</sent-at>`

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
  if (isWhole && isOwn(answer) && (takesTools || answer.stopReason === 'stop')) return answer
  const content = answer.content.flatMap((part): AssistantMessage['content'] => {
    if (part.type === 'thinking') return []
    if (part.type === 'text') return part.text.trim() === '' ? [] : [text(part.text)]
    const { id, name, arguments: input } = part
    if (!takesTools) return [text(`[Called ${name} with ${JSON.stringify(input)}]`)]
    return [{ type: 'toolCall', id: plainCallId(id), name, arguments: input }]
  })
  return { ...answer, content, api: 'another', stopReason: 'stop' }
}
