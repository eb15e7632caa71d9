import type { ShownRow } from '../store/rows.ts'
import type { AppState } from '../store/state.ts'

const NO_ROWS: ShownRow[] = []
const firstRows = new WeakMap<ShownRow, ShownRow[]>()

/** The rows on screen: those of the open chat, or the first message of one that is being created. */
export function openRows({ activeId, chats, pendingFirstMessage }: AppState): ShownRow[] {
  if (activeId) return chats[activeId]?.rows ?? NO_ROWS
  if (!pendingFirstMessage) return NO_ROWS
  const known = firstRows.get(pendingFirstMessage) ?? [pendingFirstMessage]
  firstRows.set(pendingFirstMessage, known)
  return known
}

/** The row that a search hit points at, once it is there. */
export function focusedRow(state: AppState): ShownRow | undefined {
  const { focus, activeId, chats } = state
  if (!focus || focus.conversationId !== activeId) return
  const keys = chats[activeId]?.messageKeys?.[focus.messageId] ?? []
  return openRows(state).find(({ key }) => key.includes(focus.messageId) || keys.includes(key))
}
