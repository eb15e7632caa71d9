// The life of one chat in this process: what runs, what waits in the queue, who may be asked.
// Its state is pushed at every change, and "busy" is true to the moment: a turn counts from the input on.
import { randomUUID } from 'node:crypto'
import type { Audience, Connection } from '../audience.ts'
import type { PermissionMode, Scope } from '../protocol/frames.ts'
import type {
  Delta,
  LoopState,
  LoopStatusFrame,
  QueueFrame,
  Subagent,
  SubagentFrame,
  TurnFinishedFrame,
} from '../protocol/pushed-frames.ts'
import type { Guest } from '../protocol/requests.ts'
import type { AssistantMessage, StoredMessage, UserMessage } from '../store/store.ts'
import { quotesStrangers } from '../stranger-mark.ts'
import { failureText } from '../system/failure-text.ts'
import { FewAtATime } from '../system/few-at-a-time.ts'
import { SeenFiles } from '../tools/seen-files.ts'
import { Approvals } from './approvals.ts'
import { ClientTools } from './client-tools.ts'
import type { OpenTurn, OpenTurns } from './open-turns.ts'
import { type Limits, type Rights, rightsOf } from './rights.ts'
import { NOT_WANTED } from './strangers-words.ts'

export interface Input extends Rights {
  message: UserMessage
  /** The socket that sent it and is asked for permissions; null for schedules. */
  from: Connection | null
  /** Told when its turn begins. Until then the sender keeps it, also over the end of the runtime. */
  begins?(): void
  /** Told once, however its turn ends. */
  done?(outcome: Outcome): void
}

export interface Turn {
  runId: string
  input: Input
  stop: AbortController
  note: OpenTurn
}

export interface Outcome {
  stopReason: TurnFinishedFrame['stop_reason']
  error?: string
  detail?: string
  /** Of an answer that ended by itself: the active messages, as its model has read and written them. */
  messages?: StoredMessage[]
}

/** Runs a turn to its end; calls `taken` once the message is stored. Never fails. */
export type RunTurn = (loop: ChatLoop, turn: Turn, taken: () => void) => Promise<Outcome>

interface Waiting {
  input: Input
  taken: { resolve(): void; reject(reason: unknown): void }
  /** Its sender was told that it is taken. */
  promised: boolean
}

export type Helper = Subagent & { stop: AbortController; guest?: Guest | undefined }

/** How often a queue that found no room on the disk looks again. */
const LOOK_FOR_ROOM_MS = 2000

/** Turns in a row that reports begin, each of which may send the next helper. */
const MOST_UNASKED = 10

/** Each asks a model of its own accord, and a foolish one sends dozens. */
const HELPERS_AT_ONCE = 4

export class ChatLoop {
  readonly scope: Scope
  cwd: string | null = null
  /** Those of the latest session on each socket. */
  readonly limits = new WeakMap<Connection, Limits>()
  readonly approvals: Approvals
  readonly clientTools: ClientTools
  readonly seenFiles = new SeenFiles()
  readonly subagents = new Map<string, Helper>()
  readonly helpers = new FewAtATime(HELPERS_AT_ONCE)
  /** What tools reported after their turn and the running turn has yet to read. */
  notices: UserMessage[] = []
  /** Those that an idle chat answers. */
  private readonly reports = new WeakMap<UserMessage, Rights>()
  private unasked = 0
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
  private readonly report: (status: LoopStatusFrame['loop_status']) => void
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
  private readonly executing = new Map<string, string>()
  /** By client. */
  private readonly modes = new Map<string, PermissionMode>()
  private turn: Turn | null = null
  private ended: Promise<unknown> = Promise.resolve()
  private held = false
  private phase: LoopState = 'WAITING_ON_INPUT'
  private lastStatus = ''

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
    this.approvals = new Approvals(scope, parts.audience, () => this.statusChanged())
    this.newMessageId = parts.newMessageId
    this.report = parts.report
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
    return this.queue.some(({ input }) => input.guest?.mode === guest.mode && roomOf(input.guest) === roomOf(guest))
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
    if (this.turn || this.held) this.sendQueue()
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
      this.sendQueue()
      clearTimeout(this.lookingForRoom)
      this.lookingForRoom = setTimeout(() => this.turn || this.held || this.next(), LOOK_FOR_ROOM_MS).unref()
      return null
    }
  }

  private next(): void {
    const note = this.queue.length > 0 && this.openNote()
    if (!note) return
    const waiting = this.queue.shift()!
    this.unasked = this.reports.has(waiting.input.message) ? this.unasked + 1 : 0
    this.beginning = waiting
    const turn = { runId: `run-${randomUUID()}`, input: waiting.input, stop: new AbortController(), note }
    this.turn = turn
    waiting.input.begins?.()
    this.phase = 'SENDING_API_REQUEST'
    this.statusChanged()
    this.sendQueue()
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
    this.executing.clear()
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
    if (!this.turn) {
      this.phase = 'WAITING_ON_INPUT'
      this.statusChanged()
    }
    if (this.queue.length === 0) this.earlierNote?.close()
    if (!isFirst) this.finished(turn, outcome)
  }

  private audienceOf = (notice: UserMessage) => audienceOf(this.reports.get(notice))

  /** For the running turn: what others have their helpers find isn't read with the person's rights, nor the reverse. */
  takeNotices(turn: Pick<Rights, 'client' | 'guest'>): UserMessage[] {
    const isFor = (notice: UserMessage) =>
      this.reports.has(notice) ? this.audienceOf(notice) === audienceOf(turn) : turn.guest?.known !== false
    const taken = this.notices.filter(isFor)
    this.notices = this.notices.filter(notice => !isFor(notice))
    return taken
  }

  /** Stores what the turn didn't read any more. When a report is among it, the last begins the next turn. */
  private async leaveNotices({ stopReason }: Outcome): Promise<void> {
    const isFree = this.queue.length === 0
    let rights: Rights | undefined
    this.notices = [...Map.groupBy(this.notices, this.audienceOf).values()].flat()
    while (this.notices.length > 0) {
      const [notice, next] = this.notices as [UserMessage, UserMessage?]
      rights ??= this.reports.get(notice)
      const isLast = !next || this.audienceOf(next) !== this.audienceOf(notice)
      if (isLast && isFree && rights && stopReason === 'end_turn' && this.unasked < MOST_UNASKED) {
        this.reports.set(notice, rights)
        const taken = { resolve() {}, reject() {} }
        this.queue.push({ input: inputOf(notice, rights), taken, promised: true })
      } else await this.storeNotice(this, notice).catch(() => {})
      if (isLast) rights = undefined
      this.notices.shift()
    }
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
    for (const subagent of this.subagents.values()) subagent.stop.abort(reason)
    const waiting = this.queue.splice(0)
    await this.setAside(reason ? waiting.filter(isOurs) : waiting, true, reason)
  }

  /** Does the same for those guests alone who aren't answered any more. */
  async dismiss(isGone: (guest: Guest) => boolean): Promise<void> {
    const goes = ({ guest }: { guest?: Guest | undefined }) => guest !== undefined && isGone(guest)
    for (const subagent of this.subagents.values()) if (goes(subagent)) subagent.stop.abort()
    const { gone = [], staying = [] } = Object.groupBy(this.queue, ({ input }) => (goes(input) ? 'gone' : 'staying'))
    this.queue.splice(0, this.queue.length, ...staying)
    await this.setAside(gone, this.turn !== null && goes(this.turn.input))
  }

  /** Takes back a message of a sender who keeps it until its turn begins; afterwards it does nothing. */
  withdraw(otid: string, error: string): void {
    const waiting = this.queue.find(({ input }) => input.begins && input.message.otid === otid)
    if (!waiting) return
    this.queue.splice(this.queue.indexOf(waiting), 1)
    this.sendQueue()
    waiting.taken.resolve()
    waiting.input.done?.({ stopReason: 'cancelled', error })
  }

  /** Those whose messages wait or are being answered, and whose helpers work or have a report that is still to be read. */
  get guests(): Guest[] {
    const helpers = [...this.subagents.values()].filter(({ status }) => status === 'running' || status === 'pending')
    const inputs = [...this.queue.map(({ input }) => input), ...(this.turn ? [this.turn.input] : [])]
    const reports = this.notices.flatMap(notice => this.reports.get(notice) ?? [])
    return [...inputs, ...helpers, ...reports].flatMap(({ guest }) => guest ?? [])
  }

  private async setAside(waiting: Waiting[], endsTurn: boolean, reason?: Error): Promise<void> {
    this.sendQueue()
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
    if (rights) this.reports.set(message, rights)
    if (this.turn) {
      this.notices.push(message)
      return this.saveQueue()
    }
    const store = () => this.storeNotice(this, message)
    await (rights && this.unasked < MOST_UNASKED ? this.take(inputOf(message, rights)).catch(store) : store())
  }

  // What clients see

  say = (delta: Delta, subagentId?: string) =>
    this.audience.publish({
      type: 'stream_delta',
      runtime: this.scope,
      delta,
      ...(subagentId && { subagent_id: subagentId }),
    })

  enter(phase: LoopState): void {
    if (phase === this.phase) return
    this.phase = phase
    this.statusChanged()
  }

  runs(callId: string, tool: string, running: boolean): void {
    if (running) this.executing.set(callId, tool)
    else this.executing.delete(callId)
    this.statusChanged()
  }

  subagentsChanged(): void {
    this.audience.publish(this.subagentFrame())
  }

  private statusChanged(): void {
    const frame = this.statusFrame()
    const text = JSON.stringify(frame)
    if (text === this.lastStatus) return
    this.lastStatus = text
    this.report(frame.loop_status)
    this.audience.publish(frame)
  }

  /** Where nobody is promised anything by it. */
  private saveQueue(): void {
    try {
      this.turn?.note.queue(this.unstored())
    } catch {} // The note as it was still holds all that was promised.
  }

  /** What no transcript has yet, though its senders may have been told that it is safe. */
  private unstored(): UserMessage[] {
    const waiting = [...(this.beginning ? [this.beginning] : []), ...this.unanswered, ...this.queue.filter(isOurs)]
    return [...waiting.map(({ input }) => input.message), ...this.notices]
  }

  private lastQueue = '[]'

  private sendQueue(): void {
    const frame = this.queueFrame()
    const text = JSON.stringify(frame.queue)
    if (text === this.lastQueue) return
    this.lastQueue = text
    this.audience.publish(frame)
  }

  /** The whole state, for a socket that asks. */
  tellState(connection: Connection, withQueue = true): void {
    connection.send(this.statusFrame())
    if (withQueue) connection.send(this.queueFrame())
    if (this.subagents.size > 0) connection.send(this.subagentFrame())
  }

  private statusFrame(): LoopStatusFrame {
    const shell = [...this.executing.values()].every(tool => tool === 'Bash')
    const tools = shell ? 'EXECUTING_COMMAND' : 'EXECUTING_CLIENT_SIDE_TOOL'
    const status = this.approvals.size > 0 ? 'WAITING_ON_APPROVAL' : this.executing.size > 0 ? tools : this.phase
    return {
      type: 'update_loop_status',
      runtime: this.scope,
      loop_status: {
        status,
        active_run_ids: this.turn ? [this.turn.runId] : [],
        executing_tool_call_ids: [...this.executing.keys()],
      },
    }
  }

  private queueFrame(): QueueFrame {
    const queue = this.queue.map(({ input: { message } }) => ({
      id: message.id,
      otid: message.otid ?? null,
      kind: 'message',
    }))
    return { type: 'update_queue', runtime: this.scope, queue }
  }

  private subagentFrame(): SubagentFrame {
    const subagents = [...this.subagents.values()].map(({ stop: _stop, guest: _guest, ...subagent }) => subagent)
    return { type: 'update_subagent_state', runtime: this.scope, subagents }
  }
}

/** A chat on Telegram or Discord, in which strangers and others are apart. */
const roomOf = ({ known, origin: { accountId, chatId, threadId } }: Guest) =>
  JSON.stringify([known, accountId, chatId, threadId])

/** Each chat of strangers is one of its own, and so is everybody who uses the server. */
const audienceOf = ({ client, guest }: Pick<Rights, 'client' | 'guest'> = { client: '' }) =>
  guest?.known === false ? roomOf(guest) : client

/** Whether nobody else keeps what waits. */
const isOurs = ({ input }: Waiting) => !input.begins

/** The person comes before whoever writes from outside, and those whom they know before strangers. */
const rankOf = ({ guest }: Input) => (guest ? (guest.known ? 1 : 2) : 0)

const inputOf = (message: UserMessage, rights: Rights): Input => ({ message, from: null, ...rightsOf(rights) })
