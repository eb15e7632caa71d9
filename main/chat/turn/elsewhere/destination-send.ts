// A message for a chat that another place has: Ruror Oviva hands it on, and it is watched from here until it has ended.
// The chat is held under the message's own ids all the while, so that it never goes twice.
import type { MessageContent } from '#letta-client'
import { describeError } from '../../../../bridge/describe-error.ts'
import type { ConversationSummary } from '../../../../bridge/records/chat.ts'
import type { PendingDelivery } from '../../../../bridge/records/execution.ts'
import { accountCheck, currentAccount } from '../../../execution/account.ts'
import {
  CloudConversationRefusedError,
  currentDestinationContent,
  enqueueCurrentDestination,
} from '../../../execution/delivery/enqueue.ts'
import {
  COMPLETION_NOT_SAVED,
  type DeliveryObservation,
  deliveryDiagnosticDetail,
  hasEnded,
  observeEnqueuedTurn,
  sameDeliveryReceipt,
} from '../../../execution/delivery/observe-delivery.ts'
import { throwIfStopped } from '../../../execution/stop-reason.ts'
import type { CloudLink } from '../../../live/cloud-link.ts'
import { runtimeScope } from '../../../live/runtime-scope.ts'
import type { DestinationTurn, Timer } from '../../../live/turn.ts'
import { every } from '../../../system/every.ts'
import { loadHistory } from '../../history/history.ts'
import type { MessageRoad } from '../../message-road.ts'
import { NeverSent } from '../not-submitted.ts'
import { tellReleased } from '../released-chat.ts'
import type { Send } from '../send.ts'

/**
 * The pause between two looks at a message that was handed over; the first look comes at once.
 */
const OBSERVE_MS = 3000
const NEWEST_MESSAGES = 100
export const CLOUD_UNAVAILABLE = 'Cloud is unavailable; nothing was sent.'
const NO_TOOLS_ELSEWHERE =
  'Tools are disabled for this manual-only recovery copy, and the place that has this chat would use them. Choose where this chat runs; nothing was sent.'
const HOLD_PENDING =
  'A destination-owned input is pending. Do not replay it; destination approvals and Stop remain in Letta.'
const HOLD_ACCEPTED =
  'An accepted input is running at its current destination. Its exact delivery IDs are retained for recovery.'
const UNCERTAIN =
  'Delivery acceptance is uncertain. Keep this input held; check its current destination in Letta. Do not resend it.'

/** Completes once the message was handed over, or nobody knows whether it was. */
export async function sendToCurrentDestination(
  road: MessageRoad,
  conversation: ConversationSummary,
  content: MessageContent,
  send: Send,
): Promise<ConversationSummary> {
  const { live } = road
  const link = live.connection.cloudLink
  if (!link) throw new Error(CLOUD_UNAVAILABLE)
  // A message that is handed on carries no limits: its destination answers with all its tools.
  if (road.fences.isManualOnlyRecovery(conversation.agentId)) throw new Error(NO_TOOLS_ELSEWHERE)
  // The content is converted and the stop checked before the chat is recorded or held, so a
  // failure in either leaves nothing to undo.
  const parts = currentDestinationContent(content)
  throwIfStopped(send.signal)
  live.conversations.set(conversation.id, conversation)
  // This resolves when the handover is settled, not when the reply has ended; the observer goes on
  // after it.
  await new DestinationSend(road, link, conversation, send.input.otid).send(parts, send)
  return conversation
}

/**
 * One message on its way through another place. It blocks the chat under its own ids, enqueues the
 * message, swaps those ids for the receipt, and then observes until the destination reports an
 * end. It is the chat's entry in live.destinationTurns meanwhile. While it awaits something,
 * another send, a release or a change of account may overtake it, so it asks #isLive or
 * #stillHolds before it touches the chat again.
 */
class DestinationSend implements DestinationTurn {
  readonly account: string
  readonly controller = new AbortController()
  activity = "Sending to the conversation's current destination"
  observer: Timer | null = null
  acceptanceUnknown = false
  /**
   * Read only when the destination reports a failure: the turn then ends as stopped instead of
   * with an error.
   */
  stopped = false

  readonly #road: MessageRoad
  readonly #link: CloudLink
  readonly #chatId: string
  readonly #sameAccount: () => boolean
  /** What the chat is held under. */
  #hold: PendingDelivery
  /**
   * A look that takes longer than the interval makes the timer's next calls pass, so two looks
   * never overlap.
   */
  #isObserving = false

  constructor(road: MessageRoad, link: CloudLink, { id, agentId }: ConversationSummary, otid: string) {
    this.#road = road
    this.#link = link
    this.#chatId = id
    this.account = currentAccount(road.live)
    this.#sameAccount = accountCheck(road.live)
    // The conversation id in the hold comes from runtimeScope and may differ from the chat's id,
    // which the events and maps here use.
    this.#hold = { agentId, conversationId: runtimeScope(id, agentId).conversation_id, clientMessageId: otid }
  }

  async send(content: MessageContent, { signal, submissionPossible }: Send): Promise<void> {
    const { live, execution } = this.#road
    const conversationId = this.#chatId
    // The hold comes before the request. If it can't be set, this throws and nothing has left; the
    // other way round, a message could be out with nothing to keep it from going twice.
    execution.states.blockExecution(conversationId, HOLD_PENDING, this.#hold)
    live.destinationTurns.set(conversationId, this)
    // The reply before this one must not pass for the answer to this message. #observe sets the
    // new one at the end.
    live.lastReplies.delete(conversationId)
    this.#announce()
    live.emit({ type: 'turn.started', conversationId })
    live.emit({ type: 'turn.activity', conversationId, activity: this.activity })
    submissionPossible()
    let receipt: PendingDelivery
    try {
      // Either the caller's stop or #retire breaks off the request.
      const either = AbortSignal.any([signal, this.controller.signal])
      receipt = await enqueueCurrentDestination(this.#link, this.#hold, content, either)
    } catch (failure) {
      // Only a refusal proves that the message was not taken. After any other failure, a stop
      // included, it may have arrived, so the hold stays and send resolves instead of inviting a
      // second try.
      if (failure instanceof CloudConversationRefusedError) throw this.#refused(failure)
      if (!this.#isLive()) return
      console.warn(
        `[turn] ${conversationId}: no answer to a handed-over message: ${describeError((failure as Error).cause)}`,
      )
      this.acceptanceUnknown = true
      this.#show(UNCERTAIN)
      execution.held.follow(conversationId)
      return
    }
    if (this.#stillHolds()) this.#accepted(receipt)
  }

  /**
   * Retiring comes first, so that a look still under way is broken off and can't emit anything
   * after the chat was released.
   */
  async release(): Promise<void> {
    this.#retire()
    await tellReleased(this.#road.live, this.#chatId, this.#hold.clientMessageId)
  }

  /** Gives what the send fails with. */
  #refused({ message }: Error): Error {
    // If the hold is no longer this send's, there is nothing to release or announce, and only the
    // fact that nothing was sent is passed on.
    if (!this.#stillHolds()) return new NeverSent(message)
    const isReleased = this.#releaseHold()
    this.#retire()
    this.#announce()
    if (isReleased) return new NeverSent(message)
    // The hold could not be removed, so the chat is still blocked. The turn is closed with the
    // refusal, and the send fails with a plain Error rather than NeverSent.
    this.#road.live.emit({ type: 'turn.finished', conversationId: this.#chatId, error: message })
    this.#road.execution.held.follow(this.#chatId)
    return new Error(message)
  }

  #accepted(receipt: PendingDelivery): void {
    const { live, execution } = this.#road
    try {
      execution.states.blockExecution(this.#chatId, HOLD_ACCEPTED, receipt)
      // Set only once the receipt is stored. #stillHolds compares the two, so if storing fails
      // both keep the earlier ids; with the receipt here alone, the next look would retire this
      // send.
      this.#hold = receipt
    } catch (error) {
      // It is followed all the same; only a restart would not find it again.
      console.warn(`[turn] ${this.#chatId}: the receipt could not be saved: ${describeError(error)}`)
    }
    this.#announce()
    this.#show('Waiting for the current destination; approvals and Stop are available there')
    const observe = () => {
      if (this.#isObserving) return
      this.#isObserving = true
      // A failed look is dropped without a word, since the timer brings the next one.
      this.#observe(receipt)
        .catch(() => {})
        .finally(() => {
          this.#isObserving = false
        })
    }
    this.observer = every(live.clock, OBSERVE_MS, observe)
    observe()
  }

  /**
   * One look: ask for the state of the delivery, show the newest rows, and close the turn if it
   * has ended. Each await is followed by a new check, because the hold may have gone meanwhile.
   */
  async #observe(receipt: PendingDelivery): Promise<void> {
    const { live } = this.#road
    const conversationId = this.#chatId
    if (!this.#stillHolds()) return
    const observation = await observeEnqueuedTurn(this.#link, receipt, this.controller.signal)
    if (!this.#stillHolds()) return
    // A watched destination streams the reply itself, and knows better what it does.
    const isStreamed = () => live.destinationWatch(conversationId)?.running === true
    // Who answers is known a little later than that the message was taken, and from then on it is watched.
    if (!isStreamed()) this.#road.execution.getConversationExecution(conversationId).catch(() => {})
    const detail = deliveryDiagnosticDetail(observation)
    if (detail && !isStreamed()) this.#show(detail)
    // A history that can't be read doesn't delay the end; the rows and the last reply are merely
    // left out.
    const page = await loadHistory(live, conversationId, NEWEST_MESSAGES).catch(() => null)
    if (!this.#stillHolds()) return
    if (page) live.emit({ type: 'turn.rows', conversationId, rows: page.rows })
    if (!hasEnded(observation)) return
    // Blank assistant rows are passed over. After a question, "Done." and a blank row, this finds
    // "Done."; if the question comes last, there is no reply to note.
    const last = page?.rows.findLast(row => row.kind === 'user' || (row.kind === 'assistant' && row.text.trim() !== ''))
    if (last?.kind === 'assistant') live.lastReplies.set(conversationId, last.text)
    // The turn ends only when the end of the hold was saved. Otherwise the observer keeps running,
    // and its next look tries again.
    if (this.#releaseHold()) this.#finish(observation)
    else this.#show(COMPLETION_NOT_SAVED)
  }

  #finish({ state, error = 'The destination reported that this input failed.' }: DeliveryObservation): void {
    const { live, execution } = this.#road
    this.#retire()
    this.#announce()
    const failure = this.stopped ? ({ stopped: true } as const) : { error }
    // An error or a stop is added only for the state failed; any other end is told as a plain one.
    live.emit({ type: 'turn.finished', conversationId: this.#chatId, ...(state === 'failed' && failure) })
    execution.getConversationExecution(this.#chatId).catch(() => {})
  }

  /** Gives whether that could be saved. */
  #releaseHold(): boolean {
    try {
      this.#road.execution.states.completeExecutionDelivery(this.#chatId)
      return true
    } catch (error) {
      console.warn(`[turn] ${this.#chatId}: the end of its hold could not be saved: ${describeError(error)}`)
      return false
    }
  }

  #isLive(): boolean {
    // Another send may have taken the chat's entry, or the account may have changed since the
    // start. In both cases this one must stay silent.
    return this.#road.live.destinationTurns.get(this.#chatId) === this && this.#sameAccount()
  }

  /** A send whose hold was replaced has nothing more to say, and goes. */
  #stillHolds(): boolean {
    // Not being live gives false without retiring. Only a live send whose stored hold no longer
    // matches is retired here, so the question itself can end the observation.
    if (!this.#isLive()) return false
    const { pendingDelivery } = this.#road.execution.states.getExecutionState(this.#chatId)
    if (sameDeliveryReceipt(pendingDelivery, this.#hold)) return true
    this.#retire()
    return false
  }

  #retire(): void {
    const { destinationTurns } = this.#road.live
    // First: the watch leaves it to this message to tell of its end.
    this.#road.execution.destinations.leaveDelivery(this.#chatId)
    this.observer?.()
    // Breaks off a request or a look that is still open; the code that awaited it then finds this
    // send no longer live.
    this.controller.abort()
    // A newer send may already stand under this chat, and its entry must stay.
    if (destinationTurns.get(this.#chatId) === this) destinationTurns.delete(this.#chatId)
  }

  #announce(): void {
    this.#road.execution.announce(this.#chatId, { followsOwner: true })
  }

  #show(activity: string): void {
    // Each look may bring the same text again; only a change is worth an event.
    if (activity === this.activity) return
    this.activity = activity
    this.#road.live.emit({ type: 'turn.activity', conversationId: this.#chatId, activity })
  }
}
