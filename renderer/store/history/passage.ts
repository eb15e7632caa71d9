// What a search hit leads to may lie far above the newest messages. It is shown as a stretch of its own, and becomes one
// with the newest rows only when reading on has closed the gap between them.

import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import type { HistoryPage } from '../../../bridge/records/chat.ts'
import { prependHistory, upsertRows } from '../rows/row-merging.ts'
import type { ChatState, Passage } from '../state.ts'

type Reading = Pick<HistoryPage, 'rows' | 'messageKeys' | 'nextBefore' | 'hasMore'>

/** The row that stands for a message, which a page may also have under other keys; of several, one of that kind. */
export function rowOfMessage<Row extends { key: string; kind: string }>(
  { rows, messageKeys }: { rows: Row[]; messageKeys?: Record<string, string[]> },
  messageId: string,
  kind?: string,
): Row | undefined {
  const keys = messageKeys?.[messageId] ?? []
  const isIts = ({ key }: Row) => key.includes(messageId) || keys.includes(key)
  return (
    rows.find(row => row.kind === kind && isIts(row)) ??
    // What was sent or spoken stands in a call.
    rows.find(row => row.kind !== 'reasoning' && isIts(row)) ??
    rows.find(isIts)
  )
}

/** The newest message of a passage that has rows, from which reading goes on. */
export function lastMessageOf({ rows, messageKeys }: Passage): string | undefined {
  const owners = new Map(Object.entries(messageKeys).flatMap(([id, keys]) => keys.map(key => [key, id])))
  return rows.flatMap(row => owners.get(row.key) ?? []).at(-1)
}

export const passageFrom = ({ rows, messageKeys, nextBefore, hasMore }: Reading): Passage => ({
  rows,
  messageKeys,
  nextBefore,
  hasMore,
  loading: false,
})

export const withEarlier = (passage: Passage, page: Reading): Passage => ({
  ...passageFrom(page),
  rows: prependHistory(page.rows, passage.rows),
  messageKeys: { ...passage.messageKeys, ...page.messageKeys },
  // A page that leads back to where reading already was would be offered for ever.
  hasMore: page.hasMore && page.nextBefore !== passage.nextBefore,
})

export const withLater = (passage: Passage, page: Reading): Passage => ({
  ...passage,
  rows: upsertRows(passage.rows, page.rows),
  messageKeys: { ...passage.messageKeys, ...page.messageKeys },
  loading: false,
})

/** A passage that reaches the newest rows is one with them, and reading further up goes on from its beginning. */
export function placePassage(chat: ChatState, passage: Passage): Partial<ChatState> {
  const shown = new Set(chat.rows.map(rowIdentity))
  if (!passage.rows.some(row => shown.has(rowIdentity(row)))) return { passage }
  const begins = !shown.has(rowIdentity(passage.rows[0]!))
  const { nextBefore, hasMore, messageKeys } = passage
  return {
    passage: null,
    rows: prependHistory(passage.rows, chat.rows),
    messageKeys: { ...messageKeys, ...chat.messageKeys },
    ...(begins && { nextBefore, hasMore, historyCursors: [] }),
  }
}
