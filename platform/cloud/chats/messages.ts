// Messages as an account keeps them: those of the runtime, the compiled prompt that stands before them, and whatever an
// imported agent brought. Each is listed as one record or several, which share the message's id.
import { messageRecords as recordsOf, textOf } from '../../letta-runtime/store/message-records.ts'
import type { MessageRecord, StoredMessage } from '../../letta-runtime/store/store.ts'

export type { MessageRecord }

type SystemMessage = {
  id: string
  role: 'system'
  content: string | { type: 'text'; text: string }[]
  timestamp: number
  metadata?: { compiled?: Record<string, unknown>; compaction?: undefined }
}

export type Message = StoredMessage | SystemMessage

/** When it was; an imported message may say so in its own way. */
export function timeOf(message: Message): string {
  const { timestamp, created_at } = message as { timestamp?: number; created_at?: string }
  return new Date(timestamp ?? (Date.parse(created_at ?? '') || 0)).toISOString()
}

export function messageRecords(message: Message): MessageRecord[] {
  const date = timeOf(message)
  if (message.role === 'system')
    return [{ id: message.id, message_type: 'system_message', date, content: textOf(message.content ?? '') }]
  const known = message.content && ['user', 'assistant', 'toolResult'].includes(message.role)
  if (!known) return [{ id: message.id, message_type: 'user_message', date, content: textOf(message.content ?? '') }]
  return recordsOf({ ...message, timestamp: Date.parse(date) }, id => id)
}
