/*
 * Supplies the queue actions as stubs: the async ones resolve at once, and nothing is sent, held
 * or removed.
 */
import type { QueueActions } from './actions.ts'
import type { StoreTools } from './store-tools.ts'

// Not built yet.
export const queueActions = (_tools: StoreTools): QueueActions => ({
  send: async () => {},
  dispatch: async () => {},
  flushQueue() {},
  removeQueued() {},
  sendQueueNow() {},
  dropStaleEmptyHold: () => false,
  recheckExecutionGate() {},
  resumeAfterDestination() {},
})
