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

/** The queue goes on only after work that ended well and wasn't stopped. A hold over no message ends here. */
export function queueAfterWork(chat: ChatState, failed: boolean): Partial<ChatState> {
  const stopped = chat.stopRequested === true
  const reason = stopped ? 'stopped' : failed ? 'error' : chat.queuePauseReason
  return {
    queuePaused: chat.queue.length > 0 && (failed || stopped || chat.queuePaused),
    ...(reason && { queuePauseReason: reason }),
  }
}
