import type { Live } from '../live/live.ts'

/** Forgets whatever is kept under a chat's id: the chat is new, or it goes away. */
export function startsFresh(live: Live, chatId: string): void {
  live.settings.forgetConversation(chatId)
  live.helpers.forgetHelpers(chatId)
  live.forgetReadings(chatId)
}
