// What clients see of a chat's work: pushed at every change, and told whole to a socket that asks.
import type { Audience, Connection } from '../audience.ts'
import type { Scope } from '../protocol/frames.ts'
import type { LoopState, LoopStatusFrame, QueueFrame, Subagent, SubagentFrame } from '../protocol/pushed-frames.ts'
import type { Guest } from '../protocol/requests.ts'
import type { UserMessage } from '../store/store.ts'

/**
 * A subagent as clients see it, plus what only this process needs: the controller that stops it
 * and the guest. `subagentFrame` strips both before anything is sent.
 */
export type Helper = Subagent & { stop: AbortController; guest?: Guest | undefined }

/** As it is now. */
interface Work {
  runId: string | undefined
  asksPermission: boolean
  queue: UserMessage[]
}

/**
 * Builds each frame afresh from `work()` and its own maps. The texts of the last published status
 * and queue are kept only to hold back repeats.
 */
export class ChatState {
  readonly subagents = new Map<string, Helper>()

  private readonly scope: Scope
  private readonly audience: Audience
  private readonly report: (status: LoopStatusFrame['loop_status']) => void
  private readonly work: () => Work
  private readonly executing = new Map<string, string>()
  private phase: LoopState = 'WAITING_ON_INPUT'
  private lastStatus = ''
  /**
   * As an empty queue is written, so a first check with nothing queued publishes nothing.
   * `lastStatus` matches no frame, so the first status does go out.
   */
  private lastQueue = '[]'

  constructor(scope: Scope, audience: Audience, report: ChatState['report'], work: ChatState['work']) {
    this.scope = scope
    this.audience = audience
    this.report = report
    this.work = work
  }

  enter(phase: LoopState): void {
    this.phase = phase
    this.changed()
  }

  runs(callId: string, tool: string, running: boolean): void {
    if (running) this.executing.set(callId, tool)
    else this.executing.delete(callId)
    this.changed()
  }

  /** For the end of a turn, whose next state tells it. */
  runsNothing(): void {
    this.executing.clear()
  }

  changed(): void {
    const frame = this.statusFrame()
    const text = JSON.stringify(frame)
    if (text === this.lastStatus) return
    // Noted before the report, so that a callback which comes back here with the same status stops
    // at the comparison.
    this.lastStatus = text
    this.report(frame.loop_status)
    this.audience.publish(frame)
  }

  queueChanged(): void {
    const frame = this.queueFrame()
    const text = JSON.stringify(frame.queue)
    if (text === this.lastQueue) return
    this.lastQueue = text
    this.audience.publish(frame)
  }

  /**
   * Not compared with the last one: an empty list goes out too, which tells clients that the last
   * subagent has gone.
   */
  subagentsChanged(): void {
    this.audience.publish(this.subagentFrame())
  }

  /**
   * Leaves `lastStatus` and `lastQueue` alone, since the other sockets haven't seen what is sent
   * here.
   */
  tell(connection: Connection, withQueue = true): void {
    connection.send(this.statusFrame())
    if (withQueue) connection.send(this.queueFrame())
    if (this.subagents.size > 0) connection.send(this.subagentFrame())
  }

  private statusFrame(): LoopStatusFrame {
    const { runId, asksPermission } = this.work()
    // One other tool beside Bash is enough to make this false. It is true when nothing runs, which
    // is why the size is asked below.
    const shell = [...this.executing.values()].every(tool => tool === 'Bash')
    const tools = shell ? 'EXECUTING_COMMAND' : 'EXECUTING_CLIENT_SIDE_TOOL'
    // A wait for permission outranks running tools, and these outrank the phase.
    const status = asksPermission ? 'WAITING_ON_APPROVAL' : this.executing.size > 0 ? tools : this.phase
    return {
      type: 'update_loop_status',
      runtime: this.scope,
      loop_status: {
        status,
        active_run_ids: runId ? [runId] : [],
        executing_tool_call_ids: [...this.executing.keys()],
      },
    }
  }

  private queueFrame(): QueueFrame {
    const queue = this.work().queue.map(({ id, otid }) => ({ id, otid: otid ?? null, kind: 'message' }))
    return { type: 'update_queue', runtime: this.scope, queue }
  }

  private subagentFrame(): SubagentFrame {
    const subagents = [...this.subagents.values()].map(({ stop: _stop, guest: _guest, ...subagent }) => subagent)
    return { type: 'update_subagent_state', runtime: this.scope, subagents }
  }
}
