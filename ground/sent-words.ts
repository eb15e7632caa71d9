// What a companion says to somebody on Telegram or Discord stands in the call that sends it.
import { fieldsOf, textOf } from './is-record.ts'

export const CHANNEL_TOOLS = ['MessageChannel', 'message_channel']

export const MESSAGE_ACTIONS = ['', 'send', 'reply', 'message']

/** The words that a call sends and through which channel; null for one that says nothing. */
export function sentWords(toolName: string, input: unknown): { text: string; channel: string } | null {
  if (!CHANNEL_TOOLS.includes(toolName)) return null
  const { message, action, channel } = fieldsOf(input)
  const text = textOf(message).trim()
  if (!text || !MESSAGE_ACTIONS.includes(textOf(action).trim().toLowerCase())) return null
  return { text, channel: textOf(channel).trim() }
}
