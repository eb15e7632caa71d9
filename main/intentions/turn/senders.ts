// Tells apart, in what a chat holds, the person's own messages, the inputs of check-ins, and all the rest.
import type { MessageRecord } from '#letta-client'
import type { ChatRow } from '../../../bridge/records/chat.ts'
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { projectHistory } from '../../chat/history/chat-rows.ts'
import { conversationAgent } from '../../companions/conversation-agent.ts'
import type { Live } from '../../live/live.ts'
import type { ObservedMessage } from '../controller/hooks.ts'
import type { Intentions } from '../intentions.ts'
import type { IntentionsStore } from '../store/intentions-store.ts'
import { describeStorageFailure } from '../store/storage-error.ts'
import { isText } from '../store/value-rules.ts'

/** Another client may have sent anything as its id. */
const isOtid = (value: unknown) => isText(value, 500)

/** A broken database never makes a chat unreadable: the rows then come back as they are. */
export function markControllerRows(rows: ChatRow[], scope: FollowupScope, store?: IntentionsStore): ChatRow[] {
  if (!store) return rows
  try {
    return rows.map(row =>
      row.kind === 'user' && isOtid(row.otid) && store.isControllerOtid(scope, row.otid)
        ? { ...row, source: 'controller' }
        : row,
    )
  } catch (failure) {
    describeStorageFailure(failure, 'mark automatic messages')
    return rows
  }
}

/** The same for a chat whose companion is still to be found. */
export async function markRowsOfChat(live: Live, intentions: Intentions, chatId: string, rows: ChatRow[]) {
  const store = intentions.existingIntentionsStore()
  if (!store || !rows.some(row => row.kind === 'user' && row.otid)) return rows
  try {
    const agentId = await conversationAgent(live, chatId)
    return agentId ? markControllerRows(rows, intentions.followupScope(agentId, chatId), store) : rows
  } catch {
    console.warn(`[intentions] ${chatId}: automatic messages could not be marked.`)
    return rows
  }
}

/** What came through a channel or from another device has no text here: it is never read. */
export function decodeIntentionsPage(
  messages: MessageRecord[],
  scope: FollowupScope,
  store: IntentionsStore,
): ObservedMessage[] {
  return messages.map(message => {
    if (!isRecord(message) || typeof message.id !== 'string') throw new Error('Invalid intentions history identity.')
    const row = projectHistory([message]).find((row): row is ChatRow & { kind: 'user' } => row.kind === 'user')
    const otid = [row?.otid, message.otid].find(isOtid)
    const markedAt = otid && store.inputTimestamp(scope, otid)
    const at = markedAt ?? `${message.date ?? message.created_at ?? ''}`
    const entry = { id: message.id, at, ...(otid && { otid }), text: '' }
    if (otid && store.isControllerOtid(scope, otid)) return { ...entry, role: 'controller' }
    if (row) return markedAt ? { ...entry, role: 'user', text: row.text } : { ...entry, role: 'assistant' }
    const projection = (['reasoning_message', 'assistant_message'] as const).find(type => type === message.message_type)
    return { ...entry, role: 'assistant', ...(projection && { projection }) }
  })
}
