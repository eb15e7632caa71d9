import { backToComposer } from '../composer/composer.ts'
import { parseAskUserQuestionNotif } from '../sending/question-answers.ts'
import { isGated } from '../sending/queue-holds.ts'
import { type AppState, EMPTY_CHAT } from '../state.ts'

/**
 * A message that was taken, but isn't among the chat's once its turn has failed, never got there. Its words go back to
 * the composer, before what was written since.
 */
export function takeBackUnreceived(state: AppState, id: string): Partial<AppState> {
  const chat = state.chats[id] ?? EMPTY_CHAT
  const row = chat.rows.findLast(row => row.kind === 'user' && row.optimistic)
  const message = row?.kind === 'user' ? row.message : undefined
  // While its delivery isn't settled, it may still arrive.
  if (chat.running || chat.error === null || isGated(chat) || !message) return {}
  if (parseAskUserQuestionNotif(message.text).length > 0) return {}
  return {
    chats: { ...state.chats, [id]: { ...chat, rows: chat.rows.filter(other => other !== row) } },
    ...backToComposer(state, id, message),
  }
}
