// What the open chat shows; for a new chat that is the first message while the chat is being made.

import { rowOfMessage } from '../store/history/passage.ts'
import type { ShownRow } from '../store/rows/rows.ts'
import { type AppState, type ChatState, EMPTY_CHAT } from '../store/state.ts'

const NO_ROWS: ShownRow[] = []
const firstRows = new WeakMap<ShownRow, ShownRow[]>()

export const openChat = ({ chats, activeId }: AppState): ChatState => (activeId && chats[activeId]) || EMPTY_CHAT

export const isStarting = ({ activeId, pendingFirstMessage }: AppState) => !activeId && pendingFirstMessage !== null

export const openRunning = (state: AppState) => openChat(state).running || isStarting(state)

export function openRows({ activeId, chats, pendingFirstMessage }: AppState): ShownRow[] {
  if (activeId) return chats[activeId]?.passage?.rows ?? chats[activeId]?.rows ?? NO_ROWS
  if (!pendingFirstMessage) return NO_ROWS
  const known = firstRows.get(pendingFirstMessage) ?? [pendingFirstMessage]
  firstRows.set(pendingFirstMessage, known)
  return known
}

/** The row that a search hit points at, once it is there. */
export function focusedRow(state: AppState): ShownRow | undefined {
  const { focus, activeId } = state
  if (!focus || focus.conversationId !== activeId) return
  const chat = openChat(state)
  return rowOfMessage(chat.passage ?? chat, focus.messageId, focus.kind)
}

/** Names the open chat of one companion. It outlasts a lost connection, and so does the place where somebody reads. */
export const openScope = ({ agentId, activeId }: AppState) => JSON.stringify([agentId, activeId])
