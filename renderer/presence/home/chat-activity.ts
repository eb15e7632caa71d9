// What goes on in a companion's chats.
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import { newChatKey } from '../../store/composer/composer.ts'
import { waitsForPerson } from '../../store/sending/queue-holds.ts'
import type { AppState } from '../../store/state.ts'

const RECENT_LIMIT = 4

/** The main chat, then those that moved last. */
export const recentChats = (chats: ConversationSummary[]) =>
  chats
    .toSorted((a, b) => Number(b.main ?? false) - Number(a.main ?? false) || b.updatedAt - a.updatedAt)
    .slice(0, RECENT_LIMIT)

/**
 * The live state of one chat, for an id that may have no entry in `chats` yet; everything missing
 * then reads as not running.
 */
export function activityOf({ chats, unread, connection }: AppState, id: string) {
  // Until the connection is ready, the ids it reports as active stand in for live state; once it
  // is ready, `chats` alone decides.
  const elsewhere = connection?.status !== 'ready' && connection?.activeRemoteConversationIds?.includes(id)
  return {
    running: Boolean(chats[id]?.running || chats[id]?.helpersAtWork || elsewhere),
    asks: waitsForPerson(chats[id]),
    mark: unread[id],
  }
}

export function activityCounts(state: AppState) {
  // The first message of a new chat may wait, too.
  const counts = { running: 0, waiting: waitsForPerson(state.chats[newChatKey(state.agentId)]) ? 1 : 0, replied: 0 }
  // Going through the conversations, and not through `unread`, keeps out marks of chats that
  // aren't in this list.
  for (const { id } of state.conversations) {
    const { running, asks, mark } = activityOf(state, id)
    if (running) counts.running++
    // A chat that both asks and is marked 'waiting' counts once, though it may count as running as
    // well.
    if (asks || mark === 'waiting') counts.waiting++
    if (mark === 'replied') counts.replied++
  }
  return counts
}
