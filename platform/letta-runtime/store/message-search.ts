import type { LocalChat } from './local-chat.ts'
import { localRecordId } from './local-chat.ts'
import { messageRecords, textOf, withoutReminders } from './message-records.ts'
import type { MessageRecord, SearchHit } from './store.ts'

/** The newest messages of these chats that hold every word of the query, whatever its case. */
export async function searchChats(chats: LocalChat[], query: string, limit: number): Promise<SearchHit[]> {
  const words = query.toLowerCase().split(/\s+/).filter(Boolean)
  if (words.length === 0) return []
  const hits: SearchHit[] = []
  for (const chat of chats) {
    const found = await searchChat(chat, words, limit)
    hits.push(...found.map(record => ({ ...record, conversation_id: chat.id })))
  }
  return hits.sort((a, b) => (a.date < b.date ? 1 : a.date > b.date ? -1 : 0)).slice(0, limit)
}

async function searchChat(chat: LocalChat, words: string[], limit: number): Promise<MessageRecord[]> {
  const hits: MessageRecord[] = []
  const seen = new Set<string>()
  for await (const { entry } of chat.transcript.backward()) {
    // A summary only repeats what its messages say.
    if (entry.type === 'compaction' || seen.has(entry.message.id)) continue
    seen.add(entry.message.id)
    for (const record of messageRecords(entry.message, localRecordId).reverse()) {
      const text = searchedText(record).toLowerCase()
      if (words.every(word => text.includes(word))) hits.push(record)
      if (hits.length === limit) return hits
    }
  }
  return hits
}

const searchedText = ({ content, reasoning }: MessageRecord) =>
  withoutReminders(textOf((content ?? reasoning ?? '') as string | { type: string }[]))
