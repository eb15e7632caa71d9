import type { ChatHelper } from '../../bridge/records/chat.ts'
import type { HelperRecords } from '../runtime/helper-aware-socket.ts'

/** The record of the helpers that companions send off beside their replies, by chat. */
export interface ChatHelpers extends HelperRecords {
  helpersFor(chatId: string): ChatHelper[]
  hasRunningHelpers(chatId: string): boolean
  /** When a helper that still runs last gave a sign; null when none runs. */
  lastHelperActivity(chatId: string): number | null
  forgetHelpers(chatId: string): void
  /** The chat's live news ended while helpers may go on. */
  markHelpersUnobserved(chatId: string): void
  /** Takes a list that names every helper of the chat: one that is missing has ended. */
  settleFromSnapshot(chatId: string, entries: unknown[]): void
}

/** Keeps nothing. */
export const noChatHelpers: ChatHelpers = {
  applySnapshot: () => {},
  applyStep: () => {},
  helpersFor: () => [],
  hasRunningHelpers: () => false,
  lastHelperActivity: () => null,
  forgetHelpers: () => {},
  markHelpersUnobserved: () => {},
  settleFromSnapshot: () => {},
}
