// The life of one chat in this process: what runs, what waits in the queue, who may be asked.
// Its state is pushed at every change, and "busy" is true to the moment: a turn counts from the input on.
import { randomUUID } from 'node:crypto'
import type { Audience, Connection } from '../audience.ts'
import type { PermissionMode, Scope } from '../protocol/frames.ts'
import type { Delta, LoopStatusFrame } from '../protocol/pushed-frames.ts'
import type { Guest } from '../protocol/requests.ts'
import type { AssistantMessage, UserMessage } from '../store/store.ts'
import { quotesStrangers } from '../stranger-mark.ts'
import { failureText } from '../system/failure-text.ts'
import { FewAtATime } from '../system/few-at-a-time.ts'
import { SeenFiles } from '../tools/seen-files.ts'
import { Approvals } from './approvals.ts'
import { ChatState } from './chat-state.ts'
import { ClientTools } from './client-tools.ts'
import { type Input, inputOf, type Outcome, outsideChatOf, rankOf } from './input.ts'
import { Notices } from './notices.ts'
import type { OpenTurn, OpenTurns } from './open-turns.ts'
import type { Limits, Rights } from './rights.ts'
import { NOT_WANTED } from './strangers-words.ts'

export interface Turn {
  runId: string
  input: Input
  stop: AbortController
  note: OpenTurn
}

/** Runs a turn to its end; calls `taken` once the message is stored. Never fails. */
export type RunTurn = (loop: ChatLoop, turn: Turn, taken: () => void) => Promise<Outcome>

interface Waiting {
  input: Input
  taken: { resolve(): void; reject(reason: unknown): void }
  /** Its sender was told that it is taken. */
  promised: boolean
}

/** How often a queue that found no room on the disk looks again. */
const LOOK_FOR_ROOM_MS = 2000

/** Each asks a model of its own accord, and a foolish one sends dozens. */
const HELPERS_AT_ONCE = 4

export class ChatLoop {
  readonly scope: Scope
  /** Those of the latest session on each socket. */
  readonly limits = new WeakMap<Connection, Limits>()
  readonly approvals: Approvals
  readonly clientTools: ClientTools
  readonly state: ChatState
  readonly seenFiles = new SeenFiles()
  readonly helpers = new FewAtATime(HELPERS_AT_ONCE)
  readonly notices = new Notices()
  /** Ends work beside the turns, such as a compaction. */
  closing = new AbortController()
  /** Marks the companion's memory as it was after the last reply. */
  seenMemory: string | null = null
  wasSummarised = false
  readonly summaryPause = { until: 0 }

  private readonly audience: Audience
  private readonly openTurns: OpenTurns
  private readonly runTurn: RunTurn
  private readonly storeNotice: (loop: ChatLoop, notice: UserMessage, saysUnanswered?: boolean) => Promise<void>
  private readonly newMessageId: () => string
  private readonly queue: Waiting[] = []
  /** Its turn has begun, and it is still to be stored. */
  private beginning: Waiting | null = null
  /** Waited when the turn was stopped, and is still to be stored. */
  private readonly unanswered: Waiting[] = []
  /** The runtime ends: what waits then was stopped by nobody. */
  private isClosing = false
  /** Of a turn that has ended, while nothing else on disk holds the queue. */
  private earlierNote: OpenTurn | null = null
  private lookingForRoom: NodeJS.Timeout | undefined
  /** By client. */
  private readonly modes = new Map<string, PermissionMode>()
  private turn: Turn | null = null
  private ended: Promise<unknown> = Promise.resolve()
  private held = false

  constructor(
    scope: Scope,
    parts: {
      audience: Audience
      openTurns: OpenTurns
      runTurn: RunTurn
      storeNotice(loop: ChatLoop, notice: UserMessage, saysUnanswered?: boolean): Promise<void>
      newMessageId(): string
      report(status: LoopStatusFrame['loop_status']): void
    },
  ) {
    this.scope = scope
    this.audience = parts.audience
    this.openTurns = parts.openTurns
    this.runTurn = parts.runTurn
    this.storeNotice = parts.storeNotice
    this.approvals = new Approvals(scope, parts.audience, () => this.state.changed())
    this.newMessageId = parts.newMessageId
    this.state = new ChatState(scope, parts.audience, parts.report, () => ({
      runId: this.turn?.runId,
      asksPermission: this.approvals.size > 0,
      queue: this.queue.map(({ input }) => input.message),
    }))
    this.clientTools = new ClientTools(
      scope,
      text => this.notify(text),
      otherwise => this.expectReport(otherwise),
    )
  }

  modeOf(client: string): PermissionMode {
    return this.modes.get(client) ?? 'standard'
  }

  setMode(client: string, mode: PermissionMode): void {
    this.modes.set(client, mode)
    void this.approvals.review()
  }

  /** What the running reply has said and no transcript has yet. */
  get draft(): AssistantMessage | null {
    return this.turn?.note.drafted ?? null
  }

  get working(): boolean {
    return this.turn !== null || this.approvals.size > 0
  }

  get busy(): boolean {
    return this.working || this.held || this.queue.length > 0
  }

  /** Whether the message is answered now, or waits for it. */
  holds(otid: string): boolean {
    return this.turn?.input.message.otid === otid || this.unstored().some(message => message.otid === otid)
  }

  /** Talk beside a bot that more of it has followed: an answer to the last is one to all, and comes while it matters. */
  isOvertaken({ message, guest }: Input): boolean {
    if (guest?.origin.isQuestion !== false || quotesStrangers(message)) return false
    return this.queue.some(
      ({ input }) => input.guest?.mode === guest.mode && outsideChatOf(input.guest) === outsideChatOf(guest),
    )
  }

  answers = (otid: string | undefined) => this.turn?.input.message.otid === otid

  /** Completes when the message is stored, or safely waits for the turn before it. */
  take(input: Input): Promise<void> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    // Without a running turn there is no note on disk, and the input is taken once its own turn begins.
    const waiting = { input, taken: { resolve, reject }, promised: false }
    const behind = this.queue.findIndex(other => rankOf(other.input) > rankOf(input))
    this.queue.splice(behind < 0 ? this.queue.length : behind, 0, waiting)
    if (this.turn) this.promise(this.turn, waiting)
    if (this.turn || this.held) this.state.queueChanged()
    else this.next()
    return promise
  }

  private promise({ note }: Turn, waiting: Waiting): void {
    try {
      note.queue(this.unstored())
      waiting.promised = true
      waiting.taken.resolve()
    } catch (error) {
      this.refuse(waiting, error)
      this.saveQueue()
    }
  }

  /** Gives a message back to its sender, since it couldn't be written to the disk. */
  private refuse(waiting: Waiting, failure: unknown): void {
    const error = failureText(failure)
    this.queue.splice(this.queue.indexOf(waiting), 1)
    waiting.taken.reject(new Error(error))
    waiting.input.done?.({ stopReason: 'error', error })
  }

  /** Without room on the disk no turn begins: what was promised waits for room, and the rest is refused. */
  private openNote(): OpenTurn | null {
    const { message, scheduled } = this.queue[0]!.input
    try {
      const note = this.openTurns.open(this.scope, this.unstored(), scheduled === undefined ? undefined : message.id)
      this.earlierNote?.close()
      this.earlierNote = null
      return note
    } catch (error) {
      for (const waiting of this.queue.filter(({ promised }) => !promised)) this.refuse(waiting, error)
      this.state.queueChanged()
      clearTimeout(this.lookingForRoom)
      this.lookingForRoom = setTimeout(() => this.turn || this.held || this.next(), LOOK_FOR_ROOM_MS).unref()
      return null
    }
  }

  private next(): void {
    const note = this.queue.length > 0 && this.openNote()
    if (!note) return
    const waiting = this.queue.shift()!
    this.notices.turnBegins(waiting.input)
    this.beginning = waiting
    const turn = { runId: `run-${randomUUID()}`, input: waiting.input, stop: new AbortController(), note }
    this.turn = turn
    waiting.input.begins?.()
    this.state.enter('SENDING_API_REQUEST')
    this.state.queueChanged()
    this.ended = this.run(turn, waiting)
  }

  private async run(turn: Turn, { taken, promised }: Waiting): Promise<void> {
    const stored = () => {
      this.beginning = null
      taken.resolve()
      this.saveQueue()
    }
    const outcome = await this.runTurn(this, turn, stored)
    // Stopped before it was stored, though its sender was told that it is safe.
    if (this.beginning && promised && (await this.keep(turn.input.message))) stored()
    if (this.beginning) taken.reject(new Error(outcome.error ?? 'The turn was stopped before it began.'))
    const isSafe = !(this.beginning && promised)
    this.state.runsNothing()
    await this.leaveNotices(outcome)
    // A stop ends here for its own turn first.
    const isFirst = this.unanswered.length > 0
    if (isFirst) this.finished(turn, outcome)
    const isAllKept = await this.leaveUnanswered()
    this.beginning = null
    this.turn = null
    // What could not be stored keeps its note for the next start.
    this.earlierNote = isSafe && isAllKept ? turn.note : null
    this.next()
    if (!this.turn) this.state.enter('WAITING_ON_INPUT')
    if (this.queue.length === 0) this.earlierNote?.close()
    if (!isFirst) this.finished(turn, outcome)
  }

  private async leaveNotices({ stopReason }: Outcome): Promise<void> {
    const answer = (input: Input) => {
      this.queue.push({ input, taken: { resolve() {}, reject() {} }, promised: true })
    }
    const mayAnswer = this.queue.length === 0 && stopReason === 'end_turn'
    await this.notices.leave(notice => this.storeNotice(this, notice), mayAnswer ? answer : undefined)
  }

  private finished({ runId, input }: { runId?: string; input: Input }, outcome: Outcome): void {
    const { stopReason, error, detail } = outcome
    input.done?.(outcome)
    this.audience.publish({
      type: 'turn_finished',
      runtime: this.scope,
      success: stopReason === 'end_turn',
      stop_reason: stopReason,
      error: error ?? null,
      error_detail: detail ?? error ?? null,
      run_ids: runId ? [runId] : [],
      otids: input.message.otid ? [input.message.otid] : [],
    })
  }

  /** Stops the turn. What waited in the queue is stored behind it, without an answer. `reason`: when nobody asked for it. */
  async abort(reason?: Error): Promise<void> {
    this.closing.abort()
    this.closing = new AbortController()
    this.isClosing = reason !== undefined
    for (const subagent of this.state.subagents.values()) subagent.stop.abort(reason)
    const waiting = this.queue.splice(0)
    await this.setAside(reason ? waiting.filter(isOurs) : waiting, true, reason)
  }

  /** Does the same for those guests alone who aren't answered any more. */
  async dismiss(isGone: (guest: Guest) => boolean): Promise<void> {
    const goes = ({ guest }: { guest?: Guest | undefined }) => guest !== undefined && isGone(guest)
    for (const subagent of this.state.subagents.values()) if (goes(subagent)) subagent.stop.abort()
    const { gone = [], staying = [] } = Object.groupBy(this.queue, ({ input }) => (goes(input) ? 'gone' : 'staying'))
    this.queue.splice(0, this.queue.length, ...staying)
    await this.setAside(gone, this.turn !== null && goes(this.turn.input))
  }

  /** Takes back a message of a sender who keeps it until its turn begins; afterwards it does nothing. */
  withdraw(otid: string, error: string): void {
    const waiting = this.queue.find(({ input }) => input.begins && input.message.otid === otid)
    if (!waiting) return
    this.queue.splice(this.queue.indexOf(waiting), 1)
    this.state.queueChanged()
    waiting.taken.resolve()
    waiting.input.done?.({ stopReason: 'cancelled', error })
  }

  /** Those whose messages wait or are being answered, and whose helpers work or have a report that is still to be read. */
  get guests(): Guest[] {
    const helpers = [...this.state.subagents.values()].filter(
      ({ status }) => status === 'running' || status === 'pending',
    )
    const inputs = [...this.queue.map(({ input }) => input), ...(this.turn ? [this.turn.input] : [])]
    return [...[...inputs, ...helpers].flatMap(({ guest }) => guest ?? []), ...this.notices.guests]
  }

  private async setAside(waiting: Waiting[], endsTurn: boolean, reason?: Error): Promise<void> {
    this.state.queueChanged()
    this.unanswered.push(...waiting)
    if (this.turn) {
      if (!endsTurn) return
      this.turn.stop.abort(reason)
      await this.ended
    } else if (waiting.length > 0) {
      const { earlierNote } = this
      this.earlierNote = null
      if (await this.leaveUnanswered()) earlierNote?.close()
    }
  }

  /** Stores what waited when the turn was stopped; gives whether all of it could be. */
  private async leaveUnanswered(): Promise<boolean> {
    let isAllKept = true
    const isStopped = this.unanswered.length > 0 && !this.isClosing
    while (this.unanswered.length > 0) {
      const { input, taken } = this.unanswered[0]!
      // The person reads that theirs had no answer.
      const isKept = await this.keep(input.message, input.from !== null && !input.guest)
      if (isKept) taken.resolve()
      else taken.reject(new Error('The message could not be stored.'))
      isAllKept &&= isKept
      this.unanswered.shift()
      this.finished({ input }, { stopReason: 'cancelled' })
    }
    if (isStopped) await this.storeNotice(this, this.messageOf(NOT_WANTED)).catch(() => {})
    return isAllKept
  }

  private keep(message: UserMessage, saysUnanswered = false): Promise<boolean> {
    return this.storeNotice(this, message, saysUnanswered).then(
      () => true,
      () => false,
    )
  }

  /** Work on the transcript during which no turn may begin; nobody sees it as busy. */
  async exclusively<T>(work: () => Promise<T>): Promise<T> {
    if (this.busy) throw new Error('The chat is busy. Try again when the reply has finished.')
    this.held = true
    try {
      return await work()
    } finally {
      this.held = false
      this.next()
    }
  }

  /**
   * A message from the runtime: read by the running turn at its next step, else only kept. With `rights` it is a report,
   * which an idle chat answers.
   */
  notify(text: string, rights?: Rights): void {
    void this.pass(this.messageOf(text), rights).catch(() => {})
  }

  /**
   * Promises a report of work that goes on beside the chat, and gives what tells it. `otherwise` is told at the next start
   * when the runtime ended first.
   */
  expectReport(otherwise: string): (text: string, rights?: Rights) => void {
    let note: OpenTurn | undefined
    try {
      note = this.openTurns.expect(this.scope, this.messageOf(otherwise))
    } catch {} // Without room on the disk it is only told while the runtime runs.
    return (text, rights) => {
      const message = this.messageOf(text)
      try {
        note?.report(message)
      } catch {} // As above.
      void this.pass(message, rights).then(
        () => note?.close(),
        () => {},
      )
    }
  }

  private messageOf = (text: string): UserMessage => ({
    id: this.newMessageId(),
    role: 'user',
    content: text,
    timestamp: Date.now(),
  })

  /** Completes when the message is safe. */
  private async pass(message: UserMessage, rights?: Rights): Promise<void> {
    if (rights) this.notices.markReport(message, rights)
    if (this.turn) {
      this.notices.waiting.push(message)
      return this.saveQueue()
    }
    const store = () => this.storeNotice(this, message)
    await (rights && this.notices.mayBeginTurn ? this.take(inputOf(message, rights)).catch(store) : store())
  }

  say = (delta: Delta, subagentId?: string) =>
    this.audience.publish({
      type: 'stream_delta',
      runtime: this.scope,
      delta,
      ...(subagentId && { subagent_id: subagentId }),
    })

  /** Where nobody is promised anything by it. */
  private saveQueue(): void {
    try {
      this.turn?.note.queue(this.unstored())
    } catch {} // The note as it was still holds all that was promised.
  }

  /** What no transcript has yet, though its senders may have been told that it is safe. */
  private unstored(): UserMessage[] {
    const waiting = [...(this.beginning ? [this.beginning] : []), ...this.unanswered, ...this.queue.filter(isOurs)]
    return [...waiting.map(({ input }) => input.message), ...this.notices.waiting]
  }
}

/** Whether nobody else keeps what waits. */
const isOurs = ({ input }: Waiting) => !input.begins
