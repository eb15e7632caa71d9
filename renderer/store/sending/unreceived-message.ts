import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import type { ChatRow, HistoryPage } from '../../../bridge/records/chat.ts'
import { backToComposer, clearComposer } from '../composer/composer.ts'
import { isInDoubt } from '../rows/rows.ts'
import { type AppState, type ChatState, EMPTY_CHAT, type QueuedMessage } from '../state.ts'
import { parseAskUserQuestionNotif } from './question-answers.ts'
import { hasUnconfirmed, waitsOnExecution } from './queue-holds.ts'

/**
 * After a failed turn, the last message is in doubt unless the main process has told of it. It stays so through later
 * turns. One that `isUnderway` hasn't had its turn yet, for all that is known.
 */
export function doubtLastMessage(chat: ChatState, isUnderway: (messageId: string) => boolean): Partial<ChatState> {
  if (chat.running || chat.error === null) return {}
  const at = chat.rows.findLastIndex(row => row.kind === 'user' && row.optimistic)
  const row = chat.rows[at]
  if (row?.kind !== 'user' || !row.message || !row.otid || isUnderway(row.otid)) return {}
  if (parseAskUserQuestionNotif(row.message.text).length > 0) return {}
  return { rows: chat.rows.with(at, { ...row, inDoubt: true }) }
}

/**
 * What stands in the chat was sent, whatever the window believes of it: an earlier one may have ended before it had noted
 * that. Its queue's copy goes, and so does the draft that it was.
 */
export function settleArrived(state: AppState, id: string, rows: ChatRow[]): Partial<AppState> {
  const chat = state.chats[id]
  const sent = new Set(rows.map(row => (row.kind === 'user' ? row.otid : undefined)))
  const queue = chat?.queue.filter(message => !sent.has(message.id)) ?? []
  const drafts = Object.keys(state.draftIds).filter(key => sent.has(state.draftIds[key]))
  return {
    ...(drafts.length > 0 && clearComposer(state, ...drafts)),
    ...(chat && queue.length < chat.queue.length && { chats: { ...state.chats, [id]: { ...chat, queue } } }),
  }
}

/**
 * A message that may have arrived, and that the newest page of an idle chat lacks although it would reach back to it, is
 * still to be sent. The person says when.
 */
export function settleUnconfirmed(chat: ChatState, page: HistoryPage): Partial<ChatState> {
  if (chat.running || !chat.execution || waitsOnExecution(chat) || !hasUnconfirmed(chat)) return {}
  const inPage = new Set(page.rows.map(rowIdentity))
  const reaches = ({ triedAfter }: QueuedMessage) => !page.hasMore || (triedAfter && inPage.has(triedAfter))
  const queue = chat.queue.map(message =>
    message.deliveryUnconfirmed && reaches(message) ? { ...message, deliveryUnconfirmed: false } : message,
  )
  return { queue, queuePauseReason: chat.queuePauseReason ?? 'failed-send' }
}

/**
 * A message in doubt that the newest page of an idle chat lacks never got there. Its words go back to the composer,
 * before what was written since.
 */
export function takeBackUnreceived(state: AppState, id: string, page: HistoryPage): Partial<AppState> {
  const chat = state.chats[id] ?? EMPTY_CHAT
  // While its delivery isn't settled, it may still arrive.
  if (chat.running || waitsOnExecution(chat) || !chat.rows.some(isInDoubt)) return {}
  const inPage = new Set(page.rows.map(rowIdentity))
  const reach = page.hasMore ? chat.rows.findIndex(row => inPage.has(rowIdentity(row))) : 0
  const lost = chat.rows.slice(reach === -1 ? chat.rows.length : reach).filter(isInDoubt)
  const rows = chat.rows.filter(row => !isInDoubt(row) || !lost.includes(row))
  let back: Partial<AppState> = {}
  for (const { message } of lost.toReversed()) back = { ...back, ...backToComposer({ ...state, ...back }, id, message) }
  return { chats: { ...state.chats, [id]: { ...chat, rows } }, ...back }
}
