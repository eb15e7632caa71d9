import { type AgentClient, createTranscript, type Session, type TranscriptRow } from '#letta-client'
import type { ActivityPhase } from '../../../bridge/records/chat.ts'
import type { PermissionMode } from '../../../bridge/records/settings.ts'
import { closeClient } from '../../execution/computers/registry.ts'
import { watchHelpers } from '../../execution/helpers/chat-helpers.ts'
import { explainTurnError, isHandoffError, logHandoff } from '../../execution/owner/handoff.ts'
import type { DesktopAcceptance, PendingApproval, Timer, Turn } from '../../live/turn.ts'
import { every } from '../../system/every.ts'
import type { AgentTool } from '../../tools/agent-tool.ts'
import { LINE_LOST } from '../../tools/question-tool.ts'
import type { MessageRoad } from '../message-road.ts'
import { noteLastReply, setActivity, settleApprovals, showFinalRows, showNewest } from './live-transcript.ts'
import { endOfAnswer, tellReleased } from './released-chat.ts'

const RESULT_GRACE_MS = 5000
const BACKGROUND_CAP_MS = 6 * 60_000
const HELPER_CHECK_MS = 2000
const STOPPED_BEFORE = 'This was stopped before your message left. Nothing was sent.'

/** One reply that this application began, here or at another place, from its preparation to the end of its last tool. */
export class RunningTurn implements Turn {
  readonly conversationId: string
  readonly otid: string
  readonly accumulator = createTranscript()
  readonly sent = new Map<string, TranscriptRow>()
  readonly approvals = new Map<string, PendingApproval>()
  readonly startedAt: number
  /** How many pieces the reply came in, and when, for the log. */
  readonly pieces = { text: 0, reasoning: 0, first: null as number | null, last: null as number | null }
  readonly validateExecutionSource: Turn['validateExecutionSource']
  retired: string[] = []
  /** Opened right after the turn is made, since it calls back to it. */
  session!: Session
  /** The person's permission mode when the session was opened. */
  readonly openedIn: PermissionMode
  activity: string | null = 'Starting'
  activityPhase: ActivityPhase | undefined = 'starting'
  /** The application sends by itself, as for a reminder. */
  unasked = false
  stopped = false
  finished = false
  sessionClosed = false
  submissionUnknown = false
  /** How far the message has come; "uncertain" when nobody said whether it arrived. */
  delivery: 'waiting' | 'leaving' | 'uncertain' | 'sent' = 'waiting'
  /** How the runtime ended the turn while the message was on its way. */
  lostBecause?: string
  /** The line was lost, and nobody here knows how the reply ends. */
  mayGoOn = false
  handoffBlocked = false
  nativeTeleportPending = false
  pendingTools = 0
  flushTimer: Timer | null = null
  closeTimer: Timer | null = null
  executionObserver: Timer | null = null
  executionClient?: AgentClient
  executionConnectionId?: string
  desktopAcceptance?: DesktopAcceptance

  readonly #road: MessageRoad
  readonly #end = Promise.withResolvers<void>()

  constructor(
    road: MessageRoad,
    conversationId: string,
    otid: string,
    validateExecutionSource: Turn['validateExecutionSource'],
  ) {
    const { clock, settings } = road.live
    this.#road = road
    this.conversationId = conversationId
    this.otid = otid
    this.openedIn = settings.getPermissionMode()
    this.validateExecutionSource = validateExecutionSource
    this.startedAt = clock.now()
  }

  /** Completes when the turn has finished. */
  get ended(): Promise<void> {
    return this.#end.promise
  }

  get isOver(): boolean {
    return this.stopped || this.finished
  }

  setActivity(activity: string | null, phase?: ActivityPhase): void {
    setActivity(this.#road.live, this, activity, phase)
  }

  finish(error?: string): void {
    if (this.finished || this.handoffBlocked) return
    const { live, execution } = this.#road
    const { conversationId } = this
    if (error && this.delivery === 'leaving' && live.connection.cloudLink) {
      // The message may have reached the account before the runtime died. The send finds out and ends the turn.
      this.lostBecause = error
      return
    }
    const failure = this.stopped ? undefined : error
    const told = this.stopped && this.delivery === 'waiting' ? STOPPED_BEFORE : failure && explainTurnError(failure)
    this.executionObserver?.()
    this.finished = true
    this.#end.resolve()
    this.#logEnd(failure)

    const leavesQuestion = this.approvals.size > 0 && !this.stopped
    showFinalRows(live, this, !error && !this.stopped)
    settleApprovals(live, this, this.mayGoOn ? LINE_LOST : 'The turn ended.')
    this.#closeAfterTools()

    if (live.turns.get(conversationId) === this) live.turns.delete(conversationId)
    live.turnEndedAt.set(conversationId, live.clock.now())
    if (!this.executionClient) watchHelpers(execution, conversationId)
    noteLastReply(live, this)
    if (live.connection.cloudLink) execution.announce(conversationId)
    const end = {
      ...(told && { error: told, ...(this.unasked && { unasked: true as const }) }),
      ...(this.stopped && { stopped: true as const }),
      ...(told && this.mayGoOn && { mayGoOn: true as const }),
    }
    live.emit({ type: 'turn.finished', conversationId, ...end }, { quiet: this.stopped })
    // Not before: while the window shows a reply, its Stop would say that it can't reach it.
    execution.publishOwnControls(conversationId)
    showNewest(live, conversationId).catch(() => {})
    if (leavesQuestion) this.#leaveQuestion()
  }

  /** Whoever follows the chat from now on asks it. */
  #leaveQuestion(): void {
    const { live, execution } = this.#road
    if (this.executionClient) {
      // A watch that asks it already was taken by the window to have ended with this reply.
      live.destinationWatch(this.conversationId)?.showAgain()
      execution.destinations.goOnWith(this)
    } else live.running.goOnWith(this.conversationId)
  }

  detach(): void {
    const { turns } = this.#road.live
    this.finished = true
    this.#end.resolve()
    this.executionObserver?.()
    this.approvals.clear()
    this.closeSession()
    if (turns.get(this.conversationId) === this) turns.delete(this.conversationId)
  }

  async endIfAnswered(): Promise<void> {
    const end = await endOfAnswer(this.#road.live, this.conversationId, this.otid).catch(() => null)
    // A companion that has moved by itself may go on where it is now.
    if (!end || this.nativeTeleportPending) return
    this.handoffBlocked = false
    this.finish(end.error)
  }

  async release(): Promise<void> {
    this.detach()
    await tellReleased(this.#road.live, this.conversationId, this.otid)
  }

  closeSession(): void {
    if (this.sessionClosed) return
    this.sessionClosed = true
    this.closeTimer?.()
    if (this.pendingTools > 0) {
      console.warn(`[turn] ${this.conversationId}: closing with ${this.pendingTools} tool(s) still running`)
    }
    this.session.close().catch(() => {})
    if (!this.executionClient) return
    const { live } = this.#road
    live.remoteHelperSessions.delete(this)
    // A later reply's session, or the watch of the place, goes on hearing of them.
    const later = live.turns.get(this.conversationId)
    const isHeard = (later && later !== this) || live.destinationWatch(this.conversationId)
    if (!isHeard) live.helpers.markHelpersUnobserved(this.conversationId)
    closeClient(this.executionClient)
  }

  /** Counts the calls of a tool while they run. */
  trackTool(tool: AgentTool): AgentTool {
    return {
      ...tool,
      execute: async (...call) => {
        this.pendingTools += 1
        try {
          return await tool.execute(...call)
        } finally {
          this.pendingTools -= 1
          this.#toolEnded()
        }
      },
    }
  }

  /** The runtime still takes the results of tools that outlive the reply. */
  #closeAfterTools(): void {
    const { clock, helpers } = this.#road.live
    if (this.pendingTools > 0) {
      this.#showBackgroundTools()
      this.closeTimer = clock.after(BACKGROUND_CAP_MS, () => this.closeSession())
    } else if (this.executionClient && !this.sessionClosed && helpers.hasRunningHelpers(this.conversationId)) {
      this.#closeAfterHelpers()
    } else this.closeSession()
  }

  /** The helpers of another place are heard of through this session. */
  #closeAfterHelpers(): void {
    const { clock, helpers, remoteHelperSessions } = this.#road.live
    const end = clock.now() + BACKGROUND_CAP_MS
    remoteHelperSessions.add(this)
    this.closeTimer = every(clock, HELPER_CHECK_MS, () => {
      if (clock.now() >= end || !helpers.hasRunningHelpers(this.conversationId)) this.closeSession()
    })
  }

  #toolEnded(): void {
    if (!this.finished || this.sessionClosed) return
    this.#showBackgroundTools()
    if (this.pendingTools > 0) return
    this.closeTimer?.()
    this.closeTimer = this.#road.live.clock.after(RESULT_GRACE_MS, () => this.closeSession())
  }

  #showBackgroundTools(): void {
    const { conversationId, pendingTools } = this
    this.#road.live.emit({ type: 'turn.background', conversationId, tools: pendingTools })
  }

  #logEnd(failure: string | undefined): void {
    const { conversationId, startedAt } = this
    const { text, reasoning, first, last } = this.pieces
    const seconds = (time: number) => `${((time - startedAt) / 1000).toFixed(1)}s`
    if (first !== null && last !== null) {
      console.log(
        `[stream] ${conversationId}: ${text} text and ${reasoning} reasoning pieces; first at ${seconds(first)}, last at ${seconds(last)}, turn ended at ${seconds(this.#road.live.clock.now())}`,
      )
    }
    if (!failure) return
    console.warn(`[turn] ${conversationId} ended with an error: ${failure.slice(0, 300)}`)
    if (isHandoffError(failure)) void logHandoff(this.#road.execution, conversationId)
  }
}
