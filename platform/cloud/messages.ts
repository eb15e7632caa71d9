// Messages as an account keeps them: those of the runtime, and the compiled prompt that stands before them.
// Each is listed as one record or several, which share the message's id.
import { messageRecords as recordsOf, textOf } from '../letta-runtime/store/message-records.ts'
import type { MessageRecord, StoredMessage } from '../letta-runtime/store/store.ts'

export type { MessageRecord }

export type SystemMessage = {
  id: string
  role: 'system'
  content: string | { type: 'text'; text: string }[]
  timestamp: number
  metadata?: { compiled?: Record<string, unknown>; compaction?: undefined }
}

export type Message = StoredMessage | SystemMessage

export function messageRecords(message: Message): MessageRecord[] {
  if (message.role !== 'system') return recordsOf(message, id => id)
  const date = new Date(message.timestamp).toISOString()
  return [{ id: message.id, message_type: 'system_message', date, content: textOf(message.content) }]
}
