// What a turn leaves open when it ends early, or with its process: calls without a result, a message without an answer.
import type { AssistantMessage, Store, StoredMessage } from '../store/store.ts'
import { CHANNEL_TOOL, UNCONFIRMED } from './calls/channel-tool.ts'
import { failed } from './calls/ready-call.ts'
import { toolResult } from './exchange.ts'

/** Why a turn is stopped when the runtime ends: what it had said must not read as a whole answer. */
export const CLOSED = new Error('The runtime was closed before this answer had ended.')

/** A tool call that has no result yet lies within the last so many tokens of a chat. */
export const LATEST = 100_000

/** Results for calls that never got one: without them no model takes the conversation any more. */
export function closeOpenCalls(messages: StoredMessage[], store: Store, reason: string): StoredMessage[] {
  const answered = new Set(messages.flatMap(message => (message.role === 'toolResult' ? [message.toolCallId] : [])))
  const calls = messages.flatMap(message =>
    message.role === 'assistant' ? message.content.filter(part => part.type === 'toolCall') : [],
  )
  return calls
    .filter(call => !answered.has(call.id))
    .map(call => toolResult(store, call, failed(call.name === CHANNEL_TOOL ? UNCONFIRMED : reason)))
}

/**
 * For a turn that failed before its answer had a word. Whoever opens the chat later reads that none came; models are
 * never given an empty answer.
 */
export function closeUnanswered(messages: StoredMessage[], store: Store, errorMessage: string): StoredMessage[] {
  const last = messages.at(-1)
  // Of a thought that broke off, the chat tells so already.
  if (!isUnanswered(messages) || (last?.role === 'assistant' && last.errorMessage)) return []
  const unnamed = { api: 'none', provider: 'none', model: 'none', usage: {} }
  const failed = { stopReason: 'error', errorMessage, timestamp: Date.now() }
  return [{ id: store.newMessageId(), role: 'assistant', content: [], ...unnamed, ...failed }]
}

/** `why` nothing more comes of it: with the next message the model would else take up again what is no longer wanted. */
export function leaveAtThat(messages: StoredMessage[], store: Store, why: string): StoredMessage[] {
  if (!isUnanswered(messages)) return []
  return [{ id: store.newMessageId(), role: 'user', content: why, timestamp: Date.now() }]
}

function isUnanswered(messages: StoredMessage[]): boolean {
  const last = messages.at(-1)
  return last !== undefined && (last.role !== 'assistant' || isThoughtAlone(last))
}

const isThoughtAlone = ({ content }: AssistantMessage) =>
  content.length > 0 &&
  content.every(part => part.type === 'thinking' || (part.type === 'text' && part.text.trim() === ''))
