// Once a chat has been summarised, the runtime lists only what its model still sees. The rest stays in its transcript.
import { globSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { ChatRow } from '../../bridge/records/chat.ts'
import { plainText } from '../../platform/letta-runtime/models/model.ts'
import type { StoredMessage } from '../../platform/letta-runtime/store/store.ts'

const TRANSCRIPTS = 'sandbox-home/.letta/lc-local-backend/conversations/*/messages.jsonl'

/** The messages to a companion that no page of its chats has any more. */
export function summarisedRows(userData: string, agentId: string): ChatRow[] {
  return globSync(TRANSCRIPTS, { cwd: userData }).flatMap(name => {
    const path = join(userData, name)
    const chat = JSON.parse(readFileSync(join(dirname(path), 'conversation.json'), 'utf8'))
    const listed = new Set(chat.in_context_message_ids)
    if (chat.agent_id !== agentId || listed.size === 0) return []
    const entries = readFileSync(path, 'utf8')
      .split('\n')
      .slice(1, -1)
      .map(line => JSON.parse(line))
    // Without a summary, a message that isn't listed is lost to the person.
    const beforeSummary = entries.slice(0, entries.findLastIndex(({ type }) => type === 'compaction') + 1)
    const messages: StoredMessage[] = beforeSummary.flatMap(({ type, message }) => (type === 'message' ? message : []))
    return [...new Map(messages.map(message => [message.id, message])).values()]
      .filter(({ id, role }) => role === 'user' && !listed.has(id))
      .map(message => ({
        kind: 'user' as const,
        key: message.id,
        text: plainText(message),
        date: new Date(message.timestamp).toISOString(),
      }))
  })
}
