// Chats with news that the person hasn't seen.
import type { AppState, UnreadKind } from './state.ts'

/** Whether the person has this chat before their eyes. */
export const watchingChat = (state: AppState, conversationId: string) =>
  state.view === 'chat' &&
  state.activeId === conversationId &&
  !state.settingsOpen &&
  !state.agentSettingsOpen &&
  !state.newAgentOpen &&
  document.hasFocus()

/**
 * A chat that waits for the person keeps that mark when its reply then ends. Without a companion there is no chat to go
 * to: the reply was cut off with the sign-in.
 */
export function markUnread(state: AppState, conversationId: string, kind: UnreadKind): Partial<AppState> {
  if (state.agentId === null || watchingChat(state, conversationId)) return {}
  if (state.unread[conversationId] === 'waiting' && kind === 'replied') return {}
  return { unread: { ...state.unread, [conversationId]: kind }, finished: { conversationId, kind } }
}

export function readChat(state: AppState, conversationId: string): Partial<AppState> {
  const change: Partial<AppState> = {}
  if (conversationId in state.unread) change.unread = without(state.unread, [conversationId])
  if (state.finished?.conversationId === conversationId) change.finished = null
  return change
}

/** The record without these keys. */
export const without = <Value>(record: Record<string, Value>, keys: string[]): Record<string, Value> =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key)))
