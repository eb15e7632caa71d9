// What goes on in a companion's chats.
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { AppState } from '../../store/state.ts'

const RECENT_LIMIT = 4

/** The main chat, then those that moved last. */
export const recentChats = (chats: ConversationSummary[]) =>
  chats
    .toSorted((a, b) => Number(b.main ?? false) - Number(a.main ?? false) || b.updatedAt - a.updatedAt)
    .slice(0, RECENT_LIMIT)

export function activityOf({ chats, unread, connection }: AppState, id: string) {
  const elsewhere = connection?.status !== 'ready' && connection?.activeRemoteConversationIds?.includes(id)
  return {
    running: Boolean(chats[id]?.running || chats[id]?.helpersAtWork || elsewhere),
    asks: (chats[id]?.approvals.length ?? 0) > 0,
    mark: unread[id],
  }
}

export function activityCounts(state: AppState) {
  const counts = { running: 0, waiting: 0, replied: 0 }
  for (const { id } of state.conversations) {
    const { running, asks, mark } = activityOf(state, id)
    if (running) counts.running++
    if (asks || mark === 'waiting') counts.waiting++
    if (mark === 'replied') counts.replied++
  }
  return counts
}
