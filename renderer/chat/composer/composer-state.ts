// What the open chat's composer allows, read from the store.
import type { MoveControls } from '../../../bridge/records/execution.ts'
import { composerKey } from '../../store/composer/composer.ts'
import { isHeld, isReady } from '../../store/sending/queue-holds.ts'
import { type AppState, type ChatState, EMPTY_CHAT } from '../../store/state.ts'

/** The open chat's record, or that of the companion's new chat. */
export const composerChat = (state: AppState): ChatState => state.chats[composerKey(state)] ?? EMPTY_CHAT

/** A reply is being written, or the chat made that will hold it. */
export const isReplying = (state: AppState): boolean =>
  state.activeId ? composerChat(state).running : state.pendingFirstMessage !== null

/**
 * What Stop reaches in the open chat. From the moment in which a message leaves, the main process has its chat and can
 * stop it, but says so a little later.
 */
export function stopReach(state: AppState): MoveControls | undefined {
  const { execution, rows } = composerChat(state)
  const last = rows.at(-1)
  const hasJustLeft = last?.kind === 'user' && last.optimistic === true && state.settings?.backend !== 'cloud'
  const controls = execution?.controls
  return hasJustLeft && controls?.stop === 'unavailable' && !controls.reason ? STOPPABLE : controls
}

const STOPPABLE: MoveControls = { stop: 'available' }

/** A message would wait for more than the reply that is being written. */
export function isComposerHeld(state: AppState): boolean {
  const chat = composerChat(state)
  return isHeld({ ...chat, queuePauseReason: chat.queue.length > 0 ? chat.queuePauseReason : null }, isReady(state))
}

export function hasContent(state: AppState): boolean {
  const key = composerKey(state)
  return /\S/.test(state.drafts[key] ?? '') || (state.attachments[key]?.length ?? 0) > 0
}

export const canSend = (state: AppState): boolean =>
  state.attachmentReads === 0 &&
  hasContent(state) &&
  (state.activeId !== null || (!isComposerHeld(state) && !isReplying(state)))
