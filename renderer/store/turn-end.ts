import type { ChatState } from './state.ts'

/** How a chat's record reads when no turn runs in it. */
export const NO_TURN = {
  running: false,
  liveChannelCallIds: [],
  activity: null,
  activityPhase: null,
  activityDetail: null,
  approvals: [],
  approvalSending: null,
  approvalError: null,
  stopRequested: false,
} satisfies Partial<ChatState>
