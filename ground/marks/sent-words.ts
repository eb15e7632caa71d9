// What a companion says on Telegram or Discord, or aloud, stands in the call that sends it.
import { fieldsOf, textOf } from '../is-record.ts'

export const CHANNEL_TOOLS = ['MessageChannel', 'message_channel']

export const MESSAGE_ACTIONS = ['', 'send', 'reply', 'message']

export const UPLOAD_ACTIONS = ['upload-file', 'upload_file']

const SAYING = [...MESSAGE_ACTIONS, ...UPLOAD_ACTIONS]

/** The words that a call sends, also beside a file, and through which channel; null for one that says nothing. */
export function sentWords(toolName: string, input: unknown): { text: string; channel: string } | null {
  if (!CHANNEL_TOOLS.includes(toolName)) return null
  const { message, action, channel } = fieldsOf(input)
  const text = textOf(message).trim()
  if (!text || !SAYING.includes(textOf(action).trim().toLowerCase())) return null
  return { text, channel: textOf(channel).trim() }
}

/** A connector's; a digest may follow that tells it from another connector's. */
const VOICE_MESSAGE = /^mcp__.+__voice_message(?:_[0-9a-f]{16})?$/s

/** What a call says aloud to the person. */
export const spokenWords = (toolName: string, input: unknown): string | null =>
  (VOICE_MESSAGE.test(toolName) && textOf(fieldsOf(input).text).trim()) || null

/** What the companion said with a call, in whichever way. */
export const wordsOfCall = (toolName: string, input: unknown): string | null =>
  sentWords(toolName, input)?.text ?? spokenWords(toolName, input)
