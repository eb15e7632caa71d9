/*
 * Stops a write to a history chat by throwing. The id is judged first, then what is already known
 * of the chat, and the runtime is asked only when no summary is at hand.
 */
import { mainChatAgent } from '../../bridge/chat/main-chat.ts'
import type { Live } from '../live/live.ts'
import { toConversationSummary } from './conversation-summary.ts'

export const HISTORY_READ_ONLY =
  "This is part of a chat's history, kept read-only. Use “Continue from here” to carry on in a new chat."

/** Refuses a chat that only keeps the history of an older one. */
export async function assertWritableConversation(live: Live, chatId: string): Promise<void> {
  if (mainChatAgent(chatId) !== null) return
  if (live.higherRooms.isRecordedHistoryVolume(chatId)) throw new Error(HISTORY_READ_ONLY)
  const summary = live.conversations.get(chatId) ?? (await retrieveSummary(live, chatId))
  if (summary.history) throw new Error(HISTORY_READ_ONLY)
}

/**
 * A failed connection or retrieval rejects, so the write doesn't go ahead on a guess.
 */
async function retrieveSummary(live: Live, chatId: string) {
  const client = await live.connection.ensureClient()
  return toConversationSummary(live, await client.conversations.retrieve(chatId))
}
