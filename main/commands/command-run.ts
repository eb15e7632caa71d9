// One command on its way: sent to the runtime, followed to its end, and further to the end of a reply that it set off.
import type { AppServerClient, Frame, RuntimeScope } from '#letta-client'
import type { ActivityPhase, ApprovalRequest } from '../../bridge/records/chat.ts'
import type { ApprovalDecision } from '../../bridge/requests/chat.ts'
import type { CommandResult } from '../../bridge/requests/commands.ts'
import type { CommandRunHandle } from '../live/turn.ts'
import type { Clock } from '../system/clock.ts'
import {
  approvalIn,
  type CommandEnd,
  endInReply,
  endInStream,
  isAbout,
  isReplyTo,
  type LoopState,
  loopStateIn,
  requestFrame,
  requestType,
} from './command-frames.ts'
import type { Command } from './command-line.ts'

const TURN_START_WINDOW_MS = 12_000
const TURN_FOLLOW_MS = 600_000
const BUSY_CHECK_MS = 4000
const REMEMBERED_ANSWERS = 64

/** The command was sent and its end wasn't seen: it may still run. */
export class CommandUncertain extends Error {
  override name = 'CommandUncertain'
  readonly kind: 'timeout' | 'disconnect'

  constructor(kind: CommandUncertain['kind'], message: string) {
    super(message)
    this.kind = kind
  }
}

export interface CommandRunOptions {
  client: AppServerClient
  scope: RuntimeScope
  command: Command
  /** It always has the companion answer. */
  startsReply: boolean
  timeoutMs: number
  /** Cancelled when the connection ends. */
  signal: AbortSignal
  /** Whether the runtime has just shown that nothing runs in the chat. */
  isIdle(): Promise<boolean>
  clock: Clock
  /** Told the request's id, just before it leaves. */
  sending(requestId: string): void
  approvalRequested(request: ApprovalRequest): void
  approvalResolved(requestId: string): void
  activity(text: string, phase?: ActivityPhase): void
}

type Outcome = Omit<CommandResult, 'uncertain'>

export class CommandRun implements CommandRunHandle {
  readonly #options: CommandRunOptions
  readonly #name: string
  readonly #end = Promise.withResolvers<CommandEnd>()
  readonly #pending = new Map<string, ApprovalRequest>()
  readonly #answered = new Set<string>()
  #requestId = ''
  #loop: LoopState | null = null
  /** Null until the runtime has told. */
  #queueEmpty: boolean | null = null
  #replyStarted = false
  #replyEnded = false
  /** The connection on which the command went out is gone. */
  #dropped = false
  readonly #lost = Promise.withResolvers<false>()
  #wake = () => {}

  constructor(options: CommandRunOptions) {
    this.#options = options
    this.#name = `/${options.command.id}`
  }

  pending(): ApprovalRequest[] {
    return [...this.#pending.values()]
  }

  /** Sends the command. Fails with `CommandUncertain` when its end isn't seen. */
  async run(): Promise<Outcome> {
    const { client, command, scope, signal, clock, timeoutMs, sending } = this.#options
    if (signal.aborted) throw new Error('The connection changed before the command was sent.')
    this.#requestId = client.nextRequestId(requestType(command))
    const onAbort = () => this.#lose(`Tallowmere reconnected while ${this.#name} was running. It may still have run.`)
    signal.addEventListener('abort', onAbort)
    const ends = [
      () => signal.removeEventListener('abort', onAbort),
      client.onMessage(frame => this.#see(frame)),
      client.onDisconnect(() =>
        this.#lose(`The connection to the runtime went away while ${this.#name} was running. It may still have run.`),
      ),
      clock.after(timeoutMs, () =>
        this.#end.reject(
          new CommandUncertain(
            'timeout',
            `${this.#name} didn't finish in time. It may still be running in the runtime.`,
          ),
        ),
      ),
    ]
    try {
      sending(this.#requestId)
      client.send(requestFrame(command, scope, this.#requestId))
      const end = await this.#end.promise
      if (!end.success) return { output: end.output, success: false, startedTurn: false, turnFinished: true }
      return { output: end.output, success: true, ...(await this.#followReply(end)) }
    } finally {
      for (const stop of ends) stop()
      for (const requestId of this.#pending.keys()) this.#options.approvalResolved(requestId)
      this.#pending.clear()
    }
  }

  answer(requestId: string, decision: ApprovalDecision): void {
    const { client, scope, approvalResolved } = this.#options
    if (!this.#pending.has(requestId)) throw new Error("That approval isn't one this command is waiting on.")
    if (this.#dropped) {
      throw new Error(
        "The connection to the runtime went away, so that answer wasn't sent. Reopen the chat to see where the reply got to.",
      )
    }
    client.send({
      type: 'input',
      request_id: client.nextRequestId('input'),
      runtime: scope,
      payload: { kind: 'approval_response', request_id: requestId, decision: toWire(decision) },
    })
    this.#pending.delete(requestId)
    this.#answered.add(requestId)
    if (this.#answered.size > REMEMBERED_ANSWERS) this.#answered.delete(this.#answered.values().next().value!)
    approvalResolved(requestId)
  }

  /**
   * Whether the command set off a reply, and whether that has ended. The command itself is over, so a connection lost
   * by now leaves only the reply open.
   */
  async #followReply({ announcesReply }: CommandEnd): Promise<Pick<Outcome, 'startedTurn' | 'turnFinished'>> {
    const { startsReply } = this.#options
    if (startsReply && this.#pending.size === 0 && (await this.#isIdle())) {
      return { startedTurn: true, turnFinished: true }
    }
    const startedTurn = startsReply || (await this.#sawReply()) || (announcesReply && (await this.#awaitReply()))
    return { startedTurn, turnFinished: !startedTurn || (await this.#awaitReplyEnd()) }
  }

  async #sawReply(): Promise<boolean> {
    return this.#replyStarted || this.#replyEnded || (!(await this.#isIdle()) && !this.#dropped)
  }

  /** An announced reply may come a little later. Without a connection it has to be counted on. */
  async #awaitReply(): Promise<boolean> {
    const { clock } = this.#options
    const end = clock.now() + TURN_START_WINDOW_MS
    while (clock.now() < end && !this.#dropped) {
      await this.#awaitNews()
      if (await this.#sawReply()) return true
    }
    return this.#dropped
  }

  /** Gives false when the reply may go on. */
  async #awaitReplyEnd(): Promise<boolean> {
    const { clock, activity } = this.#options
    const working = `Working on ${this.#name}`
    activity(working)
    const end = clock.now() + TURN_FOLLOW_MS
    while (clock.now() < end) {
      await this.#awaitNews()
      if (this.#dropped) return false
      if (this.#pending.size > 0 || this.#loop === 'awaiting approval') {
        activity('Waiting for your approval', 'approval')
        continue
      }
      if (this.#looksSettled() && (await this.#isIdle())) return true
      activity(working)
    }
    return false
  }

  /** Waits for the next check, which comes at once when a reply seems to have ended. */
  async #awaitNews(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    this.#wake = resolve
    const cancel = this.#options.clock.after(this.#dropped ? 0 : BUSY_CHECK_MS, resolve)
    await promise
    cancel()
  }

  #looksSettled(): boolean {
    if (this.#loop === 'idle' && this.#queueEmpty !== false) return true
    return this.#replyEnded && (this.#loop === null || this.#loop === 'idle')
  }

  /** Doesn't wait for an answer that a closed connection can't bring. */
  async #isIdle(): Promise<boolean> {
    const idle = await Promise.race([this.#options.isIdle(), this.#lost.promise])
    return idle && !this.#dropped
  }

  #lose(message: string): void {
    this.#dropped = true
    this.#lost.resolve(false)
    this.#wake()
    this.#end.reject(new CommandUncertain('disconnect', message))
  }

  #see(frame: Frame): void {
    const { command, scope, approvalRequested, approvalResolved } = this.#options
    if (isReplyTo(frame, command, this.#requestId)) this.#end.resolve(endInReply(frame, command))
    if (!isAbout(frame, scope)) return
    const end = endInStream(frame, command)
    if (end) this.#end.resolve(end)
    const approval = approvalIn(frame)
    if (approval && !this.#pending.has(approval.requestId) && !this.#answered.has(approval.requestId)) {
      this.#pending.set(approval.requestId, approval)
      approvalRequested(approval)
    }
    if (frame.type === 'control_cancel' && this.#pending.delete(String(frame.request_id))) {
      approvalResolved(String(frame.request_id))
    }
    const loop = loopStateIn(frame)
    if (loop) this.#loop = loop
    if (loop && loop !== 'idle') this.#replyStarted = true
    if (frame.type === 'update_queue' && Array.isArray(frame.queue)) this.#queueEmpty = frame.queue.length === 0
    if (frame.type === 'turn_finished') this.#replyEnded = true
    if (frame.type === 'turn_finished' || loop === 'idle') this.#wake()
  }
}

function toWire(decision: ApprovalDecision): object {
  if (decision.behavior === 'deny') return { behavior: 'deny', message: decision.message || 'Denied by the user.' }
  const { updatedInput = null, suggestionIds = [] } = decision
  return { behavior: 'allow', updated_input: updatedInput, selected_permission_suggestion_ids: suggestionIds }
}
