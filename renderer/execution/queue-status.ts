/*
 * Picks the sentence that explains why queued messages wait. The checks run from top to bottom and
 * the first that holds answers, so their order is their priority: an unconfirmed delivery outranks
 * the rest, and waiting for the agent is what remains when nothing else applies.
 */
import { hasDestinations } from '../store/sending/queue-holds.ts'
import type { ChatState, QueuePauseReason } from '../store/state.ts'

/**
 * The Record type makes the compiler ask for a sentence whenever a pause reason is added.
 */
const PAUSED: Record<QueuePauseReason, string> = {
  stopped: 'Queue paused after Stop.',
  offline: 'Held after disconnection. Resume when ready.',
  detached: 'Held after losing track of the turn.',
  'device-change': 'Held after changing execution device.',
  error: 'Queue held after an error or unfinished command.',
  'failed-send': 'Not submitted. Ready to retry.',
  'destination-required': 'Not submitted: this chat needs a destination. Choose where it runs.',
  delivery: 'Queue held after a delivery check.',
}
const TRIES_AGAIN = 'Not sent yet. Tallowmere tries again by itself.'

type Queue = Pick<ChatState, 'queue' | 'running' | 'stopRequested' | 'queuePauseReason' | 'execution' | 'moveSending'>

/** The line over the queued messages: why they wait. */
export function queueStatusLabel(chat: Queue, connected: boolean, recovering = false): string {
  const { queue, running, stopRequested, queuePauseReason, execution } = chat
  if (queue.some(message => message.deliveryUnconfirmed)) return 'Delivery unconfirmed — queued messages are held.'
  // With a pause reason set, a recovery is passed over, so the reader learns of the lost
  // connection or of the pause instead.
  if (recovering && !queuePauseReason) return 'Sends when the recovery has finished'
  if (!connected) return 'Offline — queued messages are held.'
  if (stopRequested) return 'Waiting for Stop to finish.'
  if (queuePauseReason) return PAUSED[queuePauseReason]
  if (chat.moveSending && !running) return 'Sends when the chosen place is ready.'
  if (execution?.pendingDelivery) return 'Waiting for delivery confirmation.'
  if (execution?.requiresDestination)
    return hasDestinations(chat) ? 'Choose where to run before this can send.' : TRIES_AGAIN
  if (execution?.status === 'blocked') return 'Waiting for execution to become available.'
  // During a turn a refused first message falls through and waits for the agent like the others.
  if (!running && queue[0]?.refusal) return TRIES_AGAIN
  return 'Sends when the agent finishes'
}
