import type { MessageRecord } from '#letta-client'
import type { Live } from '../../live/live.ts'
import { readMessages } from '../history/message-pages.ts'

/** Among so many of the newest messages one that arrived last is found. */
const NEWEST = 100
const NEVER_ARRIVED = 'Your message never reached Letta. Send it again.'
const LOST_TRACK =
  'Tallowmere lost track of this reply, and nothing runs in this chat any more. The chat now shows what Letta holds; send your message again if nothing more appears.'

/**
 * How the answer to this message ended, as the chat has it; null while it may go on: such a one ends with a tool's call or
 * its result.
 */
export async function endOfAnswer(
  live: Live,
  conversationId: string,
  otid: string,
): Promise<{ error: string | undefined } | null> {
  const { messages } = await readMessages(live, conversationId, { limit: NEWEST, order: 'desc' })
  const asked = messages.findIndex(message => message.otid === otid)
  // After long work the message itself lies further back.
  if (asked < 0 && messages.some(isWritten)) return null
  const since = asked < 0 ? messages : messages.slice(0, asked)
  // Somebody may have written again.
  const answer = since.slice(since.findLastIndex(isWritten) + 1)
  const end = answer[0]
  if (end?.message_type !== 'assistant_message') return null
  if (end.error) return { error: end.error }
  // Some models go on talking after a call, in the same message.
  return answer.some(record => record.id === end.id && isCall(record)) ? null : { error: undefined }
}

const isWritten = ({ message_type }: MessageRecord) => message_type === 'user_message'
const isCall = ({ message_type: type }: MessageRecord) =>
  type === 'tool_call_message' || type === 'approval_request_message'

/** A chat that was held is free again: tells the person what became of their message. */
export async function tellReleased(live: Live, conversationId: string, otid: string): Promise<void> {
  const newest = await readMessages(live, conversationId, { limit: NEWEST, order: 'desc' }).catch(() => null)
  if (live.isHeld(conversationId)) return
  const isMissing = newest !== null && !newest.messages.some(message => message.otid === otid)
  live.emit({ type: 'turn.finished', conversationId, error: isMissing ? NEVER_ARRIVED : LOST_TRACK })
}
