// Some models can't call `MessageChannel`: those without tools, and small ones that have no room for it. What such a model
// answers to somebody on Telegram or Discord is sent for it, and it reads the chat as if it had always just answered.
import { MAY_STAY_QUIET, readDelivery } from '../../../ground/marks/schedule-message.ts'
import { NOT_SENT, REMINDER } from '../channel-reminder.ts'
import { withoutEcho } from '../models/asking/endless.ts'
import { unescaped } from '../models/asking/written-calls.ts'
import { plainText } from '../models/model.ts'
import type { Guest } from '../protocol/requests.ts'
import type { AssistantMessage, StoredMessage, TextPart, ToolCallPart } from '../store/store.ts'
import { CHANNEL_TOOL, SENT_ALREADY, SENT_ENOUGH } from './calls/channel-tool.ts'

/** Telegram shows a text as it is. */
const readBy = (who: string, onTelegram: boolean) =>
  `${who} reads your answer as you write it${onTelegram ? ', so write no Markdown' : ''}.`
const STAYS_QUIET = 'If nothing needs doing, answer only “Nothing to send.”'

/** Where the answer to this message belongs; undefined when that is the chat itself. */
export function addresseeOf(asked: StoredMessage | undefined, guest: Guest | undefined, scheduled = false) {
  if (guest) return { channel: String(guest.origin.channel) }
  const delivery = scheduled && asked ? readDelivery(plainText(asked)) : undefined
  return delivery ? { channel: delivery.channel, account_id: delivery.name } : undefined
}

const CUT_OFF = '…\n\n(The answer was cut off here.)'

/** Some write the call into their answer, as JSON or as they have seen one told; its end may be missing. */
const WRITTEN = /(?:\[Called |"name"\s*:\s*")MessageChannel\b[\s\S]*?"message"\s*:\s*"((?:[^"\\]|\\[\s\S])*)/g

/**
 * The answer as the call that sends it; undefined when it calls something else itself, or has no words. Of one that was cut
 * off while its model still thought, people learn that much.
 */
export function asCall(
  { id, content }: AssistantMessage,
  to: object,
  isCutOff = false,
): AssistantMessage['content'] | undefined {
  const calls = content.filter(part => part.type === 'toolCall')
  if (!calls.every(call => isSent(call) && !call.arguments.media)) return undefined
  const text = content.flatMap(part => (part.type === 'text' ? part.text : [])).join('\n\n')
  const written = [...text.matchAll(WRITTEN)].map(([, message]) => unescaped(message!))
  const called = new Set([...calls.map(call => String(call.arguments.message)), ...written])
  const words = called.size > 0 ? [...called].join('\n\n') : text
  if (words.trim() === '' && !isCutOff) return undefined
  const message = isCutOff ? withoutEcho(words).trimEnd().replace(/…?$/, CUT_OFF) : words
  const call = { type: 'toolCall', id: `call-${id}`, name: CHANNEL_TOOL, arguments: { ...to, message } } as const
  // What stood beside a call was for nobody else.
  const beside = called.size > 0 && text.trim() ? [{ type: 'thinking', thinking: text } as const] : []
  return [...content.filter(({ type }) => type === 'thinking'), ...beside, call]
}

/** For a model that can't call the tool: without a word of it. */
export function asPlainTalk(messages: StoredMessage[]): StoredMessage[] {
  const unsaid = new Set(
    messages.flatMap(message =>
      message.role === 'toolResult' && [SENT_ALREADY, SENT_ENOUGH].some(why => plainText(message).startsWith(why))
        ? message.toolCallId
        : [],
    ),
  )
  return messages.flatMap((message): StoredMessage[] => {
    if (message.role === 'toolResult') {
      if (message.toolName !== CHANNEL_TOOL) return [message]
      return message.isError && !unsaid.has(message.toolCallId) ? [{ ...message, toolName: 'sending' }] : []
    }
    if (message.role === 'assistant') {
      if (!message.content.some(isChannelCall)) return [message]
      const content = message.content.flatMap(part => {
        if (isSent(part) && !unsaid.has(part.id)) return textPart(part.arguments.message.replace(CUT_OFF, '…'))
        return isChannelCall(part) ? [] : part
      })
      // Its signature is over what it was.
      return [{ ...message, content, api: 'plain' }]
    }
    const { content } = message
    if (content === NOT_SENT) return []
    if (typeof content === 'string') return [{ ...message, content: inPlainWords(content) }]
    return [
      { ...message, content: content.map(part => (part.type === 'text' ? textPart(inPlainWords(part.text)) : part)) },
    ]
  })
}

function inPlainWords(text: string): string {
  const isFromTelegram = text.includes('<channel-notification source="telegram"')
  const plain = text.replace(REMINDER, readBy('The sender', isFromTelegram))
  const delivery = readDelivery(plain)
  if (!delivery) return plain
  return delivery.before.replace(MAY_STAY_QUIET, STAYS_QUIET) + readBy('Your person', delivery.channel === 'telegram')
}

const textPart = (text: string): TextPart => ({ type: 'text', text })

type Part = AssistantMessage['content'][number]

const isChannelCall = (part: Part): part is ToolCallPart => part.type === 'toolCall' && part.name === CHANNEL_TOOL

const isSent = (part: Part): part is ToolCallPart & { arguments: { message: string } } =>
  isChannelCall(part) && typeof part.arguments.message === 'string'
