import { createTranscript, type Session, type TranscriptRow } from '#letta-client'
import type { ActivityPhase, ConversationSummary, TurnUsage } from '../../../bridge/records/chat.ts'
import { watchHelpers } from '../../execution/helpers/chat-helpers.ts'
import { explainTurnError, isHandoffError, logHandoff } from '../../execution/owner/handoff.ts'
import type { DesktopAcceptance, PendingApproval, Timer, Turn } from '../../live/turn.ts'
import type { AgentTool } from '../../tools/agent-tool.ts'
import { readMessages } from '../history/message-pages.ts'
import type { MessageRoad } from '../message-road.ts'
import { flushRows, rowsToRetire, setActivity, settleApprovals } from './live-transcript.ts'

const RESULT_GRACE_MS = 5000
const BACKGROUND_CAP_MS = 6 * 60_000
/** Among so many of the newest messages one that arrived last is found. */
const NEWEST = 100
const STOPPED_BEFORE = 'This was stopped before your message left. Nothing was sent.'
const NEVER_ARRIVED = 'Your message never reached Letta. Send it again.'
const LOST_TRACK =
  'Tallowmere lost track of this reply, and nothing runs in this chat any more. The chat now shows what Letta holds; send your message again if nothing more appears.'

/** One reply that runs in this application's runtime, from its preparation to the end of its last tool. */
export class RunningTurn implements Turn {
  readonly conversationId: string
  readonly otid: string
  readonly accumulator = createTranscript()
  readonly sent = new Map<string, TranscriptRow>()
  readonly approvals = new Map<string, PendingApproval>()
  readonly stream: Turn['stream']
  readonly validateExecutionSource: Turn['validateExecutionSource']
  retired: string[] = []
  /** Opened right after the turn is made, since it calls back to it. */
  session!: Session
  usage: TurnUsage
  activity: string | null = 'Starting'
  stopped = false
  finished = false
  sessionClosed = false
  submissionUnknown = false
  /** How far the message has come; "uncertain" when nobody said whether it arrived. */
  delivery: 'waiting' | 'leaving' | 'uncertain' | 'sent' = 'waiting'
  /** How the runtime ended the turn while the message was on its way. */
  lostBecause?: string
  handoffBlocked = false
  nativeTeleportPending = false
  pendingTools = 0
  flushTimer: Timer | null = null
  closeTimer: Timer | null = null
  executionObserver: Timer | null = null
  executionConnectionId?: string
  desktopAcceptance?: DesktopAcceptance

  readonly #road: MessageRoad
  readonly #end = Promise.withResolvers<void>()

  constructor(
    road: MessageRoad,
    { id, agentId, contextWindowLimit }: ConversationSummary,
    otid: string,
    validateExecutionSource: Turn['validateExecutionSource'],
  ) {
    const { agentContextWindow, clock, usageByConversation } = road.live
    this.#road = road
    this.conversationId = id
    this.otid = otid
    this.validateExecutionSource = validateExecutionSource
    this.stream = { startedAt: clock.now(), text: 0, reasoning: 0, first: null, last: null }
    this.usage = {
      contextTokens: usageByConversation.get(id)?.contextTokens ?? null,
      contextWindow: contextWindowLimit ?? agentContextWindow.get(agentId) ?? null,
      promptTokens: 0,
      completionTokens: 0,
    }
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

    flushRows(live, this)
    const keys = rowsToRetire(this.retired, this.sent.keys(), !error && !this.stopped)
    this.retired = []
    if (keys.length > 0) live.emit({ type: 'turn.rows.removed', conversationId, keys })
    settleApprovals(live, this, 'The turn ended.')
    this.#closeAfterTools()

    if (live.turns.get(conversationId) === this) live.turns.delete(conversationId)
    live.turnEndedAt.set(conversationId, live.clock.now())
    execution.publishOwnControls(conversationId)
    watchHelpers(execution, conversationId)
    const reply = this.accumulator.rows().findLast(row => row.kind === 'assistant' && row.text.trim() !== '')
    if (reply?.kind === 'assistant') live.lastReplies.set(conversationId, reply.text)
    if (live.connection.cloudLink) execution.announce(conversationId)
    live.emit({ type: 'turn.finished', conversationId, ...(told && { error: told }) }, { quiet: this.stopped })
    this.#showNewest()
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

  async release(): Promise<void> {
    const { live } = this.#road
    const { conversationId, otid } = this
    this.detach()
    const newest = await readMessages(live, conversationId, { limit: NEWEST, order: 'desc' }).catch(() => null)
    if (live.isHeld(conversationId)) return
    const isMissing = newest !== null && !newest.messages.some(message => message.otid === otid)
    live.emit({ type: 'turn.finished', conversationId, error: isMissing ? NEVER_ARRIVED : LOST_TRACK })
  }

  closeSession(): void {
    if (this.sessionClosed) return
    this.sessionClosed = true
    this.closeTimer?.()
    if (this.pendingTools > 0) {
      console.warn(`[turn] ${this.conversationId}: closing with ${this.pendingTools} tool(s) still running`)
    }
    this.session.close().catch(() => {})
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
    if (this.pendingTools === 0) {
      this.closeSession()
      return
    }
    this.#showBackgroundTools()
    this.closeTimer = this.#road.live.clock.after(BACKGROUND_CAP_MS, () => this.closeSession())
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

  #showNewest(): void {
    const { conversations, clock, emit } = this.#road.live
    const known = conversations.get(this.conversationId)
    if (!known) return
    const conversation = { ...known, updatedAt: clock.now() }
    conversations.set(conversation.id, conversation)
    emit({ type: 'conversation.updated', conversation })
  }

  #logEnd(failure: string | undefined): void {
    const { conversationId } = this
    const { startedAt, text, reasoning, first, last } = this.stream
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
