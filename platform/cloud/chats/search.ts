// Search through everything that an agent ever wrote or read, summarised messages included.
import type { Agent } from './agents.ts'
import { type MessageRecord, messageRecords } from './messages.ts'

export type Hit = MessageRecord & { conversation_id: string }

/** The newest records first that hold every word of the query. */
export function searchMessages(agent: Agent, query: string, limit: number): Hit[] {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (words.length === 0) return []
  const hits: Hit[] = []
  for (const { record, log } of [agent.chats.main, ...agent.chats.named()]) {
    // A hidden conversation is a program's own work, in which nobody spoke.
    if (record.hidden) continue
    for (const message of log.messages) {
      if (message.role === 'system') continue
      for (const found of messageRecords(message)) {
        const text = searchable(found).toLowerCase()
        if (words.every(word => text.includes(word))) hits.push({ ...found, conversation_id: record.id })
      }
    }
  }
  return hits.sort((a, b) => (a.date < b.date ? 1 : -1)).slice(0, limit)
}

function searchable({ content, reasoning, summary, tool_return, tool_call }: MessageRecord): string {
  if (Array.isArray(content)) return content.map(part => part.text ?? '').join('\n')
  return String(content ?? reasoning ?? summary ?? tool_return ?? JSON.stringify(tool_call ?? ''))
}
