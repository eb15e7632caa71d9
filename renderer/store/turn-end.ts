import type { ChatState } from './state.ts'

/** What a chat does no longer when nothing runs in it. */
export const IDLE = {
  running: false,
  activity: null,
  activityPhase: null,
  activityDetail: null,
  stopRequested: false,
} satisfies Partial<ChatState>

/** How a chat's record reads when no turn runs in it. */
export const NO_TURN = {
  ...IDLE,
  liveChannelCallIds: [],
  approvals: [],
  approvalSending: null,
  approvalError: null,
} satisfies Partial<ChatState>

/**
 * The queue goes on only after work that ended well and wasn't stopped. A hold over no message ends here. A Stop that
 * came too late counts as well: whoever pressed it wants nothing more sent.
 */
export function queueAfterWork(chat: ChatState, end: { failed: boolean; stopped?: boolean }): Partial<ChatState> {
  if (chat.queue.length === 0) return { queuePauseReason: null }
  if (chat.stopRequested) return { queuePauseReason: 'stopped' }
  // Not by the person: the connection ended, as when the application quits.
  if (end.stopped) return { queuePauseReason: chat.queuePauseReason ?? 'offline' }
  return end.failed ? { queuePauseReason: 'error' } : {}
}
