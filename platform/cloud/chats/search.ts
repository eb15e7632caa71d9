// Search through everything that an agent ever wrote or read, summarised messages included.
import { type Look, matchFor } from '../../../ground/search-words.ts'
import { searchShare } from '../../letta-runtime/store/message-records.ts'
import { searchedText, withDay } from '../../letta-runtime/store/message-search.ts'
import type { Agent } from './agents.ts'
import { type MessageRecord, messageRecords } from './messages.ts'

export type Hit = MessageRecord & { conversation_id: string }

/** The records that answer the query best, the newest first among equals. */
export function searchMessages(agent: Agent, query: string, limit: number, withDays: boolean): Hit[] {
  const match = matchFor(query)
  const hits: { hit: Hit; look: Look }[] = []
  for (const { record, log } of [agent.chats.main, ...agent.chats.named()]) {
    // A hidden conversation is a program's own work, in which nobody spoke.
    if (record.hidden) continue
    for (const message of log.messages) {
      if (message.role === 'system') continue
      for (const found of messageRecords(message)) {
        const text = searchable(found)
        const look = match.look(withDays ? withDay(text, found) : text)
        if (look) hits.push({ hit: { ...found, conversation_id: record.id }, look })
      }
    }
  }
  return hits
    .map(({ hit, look }) => ({ hit, weight: match.weigh(look) * searchShare(hit) }))
    .sort((a, b) => b.weight - a.weight || (a.hit.date < b.hit.date ? 1 : -1))
    .slice(0, limit)
    .map(({ hit }) => hit)
}

function searchable(record: MessageRecord): string {
  const { summary, tool_return, tool_call } = record
  return searchedText(record) || String(summary ?? tool_return ?? JSON.stringify(tool_call ?? ''))
}
