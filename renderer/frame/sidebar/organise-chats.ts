/*
 * Filters the chats by words and stars, then splits them into pinned and other ones, with titles
 * compared as they are displayed.
 */
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { ChatPreference } from '../../../bridge/requests/chat-preferences.ts'
import { comparable } from '../../../ground/search-words.ts'

export const displayTitle = ({ title }: ConversationSummary) => title || 'New chat'

/** The chats that pass the filters: the pinned ones in the order of their pins, the others as they come. */
export function organiseChats(
  chats: readonly ConversationSummary[],
  preferences: Record<string, ChatPreference>,
  query: string,
  starredOnly: boolean,
): { pinned: ConversationSummary[]; rest: ConversationSummary[] } {
  // An empty query gives an empty string, which each title includes, so all chats pass.
  const words = comparable(query.trim())
  const visible = chats.filter(
    chat => (!starredOnly || preferences[chat.id]?.starred) && comparable(displayTitle(chat)).includes(words),
  )
  // A pin without a time goes last. Times of 10 and 20 give -10, so the earlier pin leads; equal
  // times give 0, and the ids decide, which keeps the order steady.
  const pinTime = ({ id }: ConversationSummary) => preferences[id]?.pinnedAt ?? Number.MAX_VALUE
  return {
    pinned: visible
      .filter(({ id }) => preferences[id]?.pinned)
      .sort((a, b) => pinTime(a) - pinTime(b) || a.id.localeCompare(b.id)),
    rest: visible.filter(({ id }) => !preferences[id]?.pinned),
  }
}
