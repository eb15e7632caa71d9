// Replies that nobody here began, shown as if they were: those of a chat that has moved, and what bots, schedules and
// others have the companions answer on this application's own runtime.
import { setImmediate as afterReading } from 'node:timers/promises'
import {
  createTranscript,
  type PermissionAnswer,
  type PermissionContext,
  type StreamMessage,
  type TranscriptRow,
} from '#letta-client'
import { describeError } from '../../../../bridge/describe-error.ts'
import type { ActivityPhase } from '../../../../bridge/records/chat.ts'
import type { DestinationWatch, PendingApproval, Timer, WatchedPlace } from '../../../live/turn.ts'
import { loadHistory } from '../../history/history.ts'
import type { MessageRoad } from '../../message-road.ts'
import {
  type Activity,
  activityOf,
  addToTranscript,
  flushRows,
  isLeftAtThat,
  noteLastReply,
  restartTranscript,
  setActivity,
  settleApprovals,
  showCompaction,
  showFinalRows,
  showNewest,
} from '../live-transcript.ts'
import { STOP_GRACE_MS, STOPPED_BY_USER } from '../stop-turn.ts'
import { approvalRequest, awaitAnswer, freeTools } from '../turn-approvals.ts'

const NEWEST_MESSAGES = 30
const ASKING: Activity = ['Waiting for approval', 'approval']

export class WatchedDestination implements DestinationWatch {
  readonly conversationId: string
  readonly connectionId: string | null
  readonly account: string
  readonly accumulator = createTranscript()
  readonly sent = new Map<string, TranscriptRow>()
  readonly approvals = new Map<string, PendingApproval>()
  retired: string[] = []
  activity: string | null = null
  activityPhase: ActivityPhase | undefined
  flushTimer: Timer | null = null
  running = false

  readonly #road: MessageRoad
  readonly #place: WatchedPlace
  #stopped = false
  #stopTimer: Timer | null = null
  #released = false
  /** How the last reply ended, until its result has come too. */
  #endedAs: 'well' | 'otherwise' | null = null
  /** An error has ended a reply whose result is still to come; one that waited behind it begins before that. */
  #isResultDue = false
  /** The reply of this application that the destination streams now. It shows itself, and asks; resolved at its end. */
  #ours: PromiseWithResolvers<void> | null = null

  constructor(road: MessageRoad, place: WatchedPlace) {
    this.#road = road
    this.#place = place
    this.conversationId = place.conversationId
    this.connectionId = place.connectionId
    this.account = place.account
  }

  take(message: StreamMessage): void {
    if (this.#released || !this.#isOfThisAccount()) return
    if (message.type === 'result') {
      this.#takeResult(message.success ? undefined : message.errorDetail || message.error || 'The turn failed.')
    } else if (message.type === 'loop_status') {
      this.#takeActivity(activityOf(message.status))
    } else if (!this.#isOwnReply()) {
      // A reply begins with its status. What the runtime notes in an idle chat, such as a stopped helper, has no end.
      if (message.type !== 'stream_event') this.beginTurn()
      this.#takeContent(message)
    }
  }

  #takeActivity(activity: Activity | undefined): void {
    if (activity?.[0] === null) {
      this.#endTurn()
      this.#isResultDue = false
    }
    if (!activity?.[0] || this.#isOwnReply()) return
    this.beginTurn()
    if (!this.#stopped) setActivity(this.#road.live, this, ...activity)
  }

  #takeContent(message: StreamMessage): void {
    const { live } = this.#road
    if (message.type === 'error') {
      this.#endTurn(describeError(message.errorDetail || message.message))
      this.#isResultDue = true
    } else if (message.type === 'retry') restartTranscript(live, this, message)
    else {
      if (message.type === 'stream_event') showCompaction(live, this, message.event)
      addToTranscript(live, this, message)
    }
  }

  /** A reply's end is often told twice, by its status and by its result; the person hears of it once. */
  #takeResult(failure: string | undefined): void {
    const isOfEarlier = this.#isResultDue
    this.#isResultDue = false
    if (!isOfEarlier) {
      const isKnown = this.#ours !== null || this.#endedAs === 'otherwise' || (this.#endedAs === 'well' && !failure)
      if (!isKnown) this.beginTurn()
      this.#endTurn(failure && describeError(failure))
      this.#ours?.resolve()
      this.#ours = null
    }
    this.#endedAs = null
    // A retry withdraws everything that was sent, and that must not be earlier replies.
    this.accumulator.reset()
    this.sent.clear()
  }

  /** Decided where a reply begins, and kept to its result: the two sessions don't hear it at the same pace. */
  #isOwnReply(): boolean {
    if (!this.running && this.#place.isOurs()) this.#ours ??= Promise.withResolvers()
    return this.#ours !== null
  }

  beginTurn(): void {
    if (this.running || this.#released) return
    this.running = true
    this.#stopped = false
    this.#endedAs = null
    this.#road.live.lastReplies.delete(this.conversationId)
    this.#road.live.emit({ type: 'turn.started', conversationId: this.conversationId })
    // Stop reaches it from now on.
    if (this.connectionId === null) this.#road.execution.announce(this.conversationId)
  }

  showAgain(): void {
    if (!this.running) return
    const { emit } = this.#road.live
    const { conversationId, activity, activityPhase: phase } = this
    emit({ type: 'turn.started', conversationId })
    emit({ type: 'turn.activity', conversationId, activity, ...(phase && { phase }) })
    for (const { request } of this.approvals.values()) {
      emit({ type: 'approval.requested', conversationId, request }, { quiet: true })
    }
  }

  #endTurn(error?: string): void {
    const { live, execution } = this.#road
    const { conversationId } = this
    this.#stopTimer?.()
    if (!this.running) return
    const stopped = this.#stopped
    const isWell = !error && !stopped
    this.running = false
    this.#stopped = false
    this.#endedAs = isWell ? 'well' : 'otherwise'
    showFinalRows(live, this, isWell)
    setActivity(live, this, null)
    noteLastReply(live, this)
    // A message that was handed over tells of its end when the service has confirmed it, and one that waited for this
    // reply has its own still before it.
    const isAwaited = live.destinationTurns.has(conversationId) || live.preparingTurns.has(conversationId)
    if (!isAwaited && !this.#place.isOurs()) {
      const noNews = this.#place.isForChannel() || isLeftAtThat(this)
      const quiet = stopped || this.#released || noNews
      const how = stopped ? { stopped } : error && ({ error, unasked: true } as const)
      const end = { ...how, ...(noNews && ({ noNews } as const)) }
      live.emit({ type: 'turn.finished', conversationId, ...end }, { quiet })
    }
    if (this.approvals.size > 0) this.#askOn()
    execution.announce(conversationId)
    if (this.connectionId !== null) return
    void this.#showStored()
    if (!this.#released) showNewest(live, conversationId).catch(() => {})
  }

  /** A reply's own questions are withdrawn before its end: what is still open is a helper's, and outlives the reply. */
  #askOn(): void {
    this.running = true
    this.showAgain()
    setActivity(this.#road.live, this, ...ASKING)
  }

  /** Whoever began to listen when the reply already ran has only its end. */
  async #showStored(): Promise<void> {
    const { live } = this.#road
    const page = await loadHistory(live, this.conversationId, NEWEST_MESSAGES).catch(() => null)
    if (!page || this.running) return
    const asked = page.rows.findLastIndex(({ kind }) => kind === 'user')
    const rows = page.rows.slice(Math.max(asked, 0))
    live.emit({ type: 'turn.rows', conversationId: this.conversationId, rows })
  }

  async ask(
    toolName: string,
    input: Record<string, unknown>,
    context: PermissionContext,
  ): Promise<PermissionAnswer | undefined> {
    const { live } = this.#road
    // What was streamed before the question is read first, so that the call already stands in the chat.
    await afterReading()
    // What is still open when our own reply has ended is a helper's question.
    if (!this.#released && this.#isOwnReply()) await this.#ours?.promise
    if (context.settled.aborted) return undefined
    if (this.#released) {
      return { behavior: 'deny', message: 'Tallowmere stopped watching this conversation.', interrupt: true }
    }
    if (this.#stopped) return { behavior: 'deny', message: STOPPED_BY_USER, interrupt: true }
    if (!this.#isOfThisAccount()) {
      return { behavior: 'deny', message: 'The Letta account changed, so Tallowmere could not ask about this tool.' }
    }
    // What this application lends to the others' replies is as free as in its own.
    if (this.connectionId === null && freeTools(this.#road).has(toolName)) return { behavior: 'allow' }
    this.beginTurn()
    return awaitAnswer(live, this, approvalRequest(this.#road, toolName, input, context), {
      activity: ASKING,
      settled: context.settled,
    })
  }

  stop(): void {
    const { live } = this.#road
    if (!this.running) throw new Error("Nothing is running on this conversation's destination right now.")
    if (this.#stopped) return
    this.#stopped = true
    settleApprovals(live, this, STOPPED_BY_USER)
    setActivity(live, this, 'Stopping', 'stopping')
    this.#stopTimer = live.clock.after(STOP_GRACE_MS, () => {
      // The reply didn't end as a stopped one, and the person has to read why.
      this.#stopped = false
      this.#place.abandonUnconfirmedStop()
    })
    this.#place.requestStop()
  }

  release(denial: string, error?: string): void {
    this.#released = true
    settleApprovals(this.#road.live, this, denial)
    this.#endTurn(error)
    flushRows(this.#road.live, this)
  }

  #isOfThisAccount(): boolean {
    return this.account === this.#road.live.settings.getSettings().connectionRevision
  }
}
