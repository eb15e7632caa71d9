import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import type { HistoryPage } from '../../../bridge/records/chat.ts'
import { backToComposer } from '../composer/composer.ts'
import { isInDoubt } from '../rows/rows.ts'
import { type AppState, type ChatState, EMPTY_CHAT } from '../state.ts'
import { parseAskUserQuestionNotif } from './question-answers.ts'
import { waitsOnExecution } from './queue-holds.ts'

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
  const back = { drafts: state.drafts, attachments: state.attachments }
  for (const { message } of lost.toReversed()) Object.assign(back, backToComposer(back, id, message))
  return { chats: { ...state.chats, [id]: { ...chat, rows } }, ...back }
}
