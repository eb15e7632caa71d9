// Some models can't call `MessageChannel`: those without tools, and small ones that have no room for it. What such a model
// answers to somebody on Telegram or Discord is sent for it, and it reads the chat as if it had always just answered.
import { REMINDER } from '../channel-reminder.ts'
import { plainText } from '../models/model.ts'
import type { Guest } from '../protocol/requests.ts'
import type { AssistantMessage, StoredMessage, TextPart, ToolCallPart } from '../store/store.ts'
import { CHANNEL_TOOL } from './channel-tool.ts'

/** The last line of a schedule that reports through a bot. */
const REPORT = /\[Deliver via (telegram|discord): "((?:[^"\\]|\\.)*)"\][^\n]*$/

const READ_BY_SENDER = 'The sender reads your answer as you write it.'
const READ_BY_PERSON = 'Your person reads your answer as you write it.'

/** Where the answer to this message belongs; undefined when that is the chat itself. */
export function addresseeOf(asked: StoredMessage | undefined, guest: Guest | undefined, scheduled = false) {
  if (guest) return { channel: String(guest.origin.channel) }
  const [, channel, name = ''] = (scheduled && asked && REPORT.exec(plainText(asked))) || []
  return channel ? { channel, account_id: name.replace(/\\(.)/g, '$1') } : undefined
}

/** The answer as the call that sends it; undefined when it has no words, or calls something itself. */
export function asCall({ id, content }: AssistantMessage, to: object): AssistantMessage['content'] | undefined {
  const message = content.flatMap(part => (part.type === 'text' ? part.text : [])).join('\n\n')
  if (message.trim() === '' || content.some(({ type }) => type === 'toolCall')) return undefined
  const call = { type: 'toolCall', id: `call-${id}`, name: CHANNEL_TOOL, arguments: { ...to, message } } as const
  return [...content.filter(({ type }) => type === 'thinking'), call]
}

/** For a model that can't call the tool: without a word of it. */
export const asPlainTalk = (messages: StoredMessage[]): StoredMessage[] =>
  messages.flatMap((message): StoredMessage[] => {
    if (message.role === 'toolResult') return message.toolName === CHANNEL_TOOL && !message.isError ? [] : [message]
    if (message.role === 'assistant') {
      if (!message.content.some(isSent)) return [message]
      const content = message.content.map(part => (isSent(part) ? textPart(part.arguments.message) : part))
      // Its signature is over what it was.
      return [{ ...message, content, api: 'plain' }]
    }
    const { content } = message
    if (typeof content === 'string') return [{ ...message, content: inPlainWords(content) }]
    return [
      { ...message, content: content.map(part => (part.type === 'text' ? textPart(inPlainWords(part.text)) : part)) },
    ]
  })

const inPlainWords = (text: string) => text.replace(REMINDER, READ_BY_SENDER).replace(REPORT, READ_BY_PERSON)

const textPart = (text: string): TextPart => ({ type: 'text', text })

const isSent = (part: AssistantMessage['content'][number]): part is ToolCallPart & { arguments: { message: string } } =>
  part.type === 'toolCall' && part.name === CHANNEL_TOOL && typeof part.arguments.message === 'string'
