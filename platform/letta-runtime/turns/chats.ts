// The chats of one running server, each made when somebody first asks for it.

import { type Connection, scopeKey } from '../audience.ts'
import type { Scope } from '../protocol/frames.ts'
import type { Guest } from '../protocol/requests.ts'
import type { Runtime } from '../runtime.ts'
import { ChatLoop, type Turn } from './chat-loop.ts'
import { CLOSED } from './closing-off.ts'
import { reflectionDue } from './dream.ts'
import { runTurn, storeNotice } from './turn.ts'

export class Chats {
  /** Told when the first chat begins to work, and when the last has ended. */
  onActivity: (working: boolean) => void = () => {}

  private readonly runtime: Runtime
  private readonly loops = new Map<string, ChatLoop>()

  constructor(runtime: Runtime) {
    this.runtime = runtime
    runtime.permissions.onGrant = agentId => {
      for (const { approvals } of this.of(agentId)) void approvals.review()
    }
  }

  /** The chat's life in this process; asking for it writes nothing. */
  loop(scope: Scope): ChatLoop {
    const key = scopeKey(scope)
    let loop = this.loops.get(key)
    if (!loop) {
      loop = this.begin(scope)
      this.loops.set(key, loop)
    }
    return loop
  }

  private begin(scope: Scope): ChatLoop {
    const { runtime } = this
    const { store, audience, openTurns } = runtime
    return new ChatLoop(scope, {
      audience,
      openTurns,
      runTurn: async (loop, turn, taken) => {
        let isStored = false
        const outcome = await runTurn(runtime, loop, turn, () => {
          isStored = true
          taken()
        })
        // A reflection needs tools, which a turn with limits mustn't bring about.
        if (isStored && !turn.input.limits) await this.reflect(loop, turn, outcome.stopReason === 'end_turn')
        // Told before the result goes out: whoever asks the account next finds the chat free.
        await store.reportActivity?.(scope, { status: 'WAITING_ON_INPUT', active_run_ids: [] })
        return outcome
      },
      storeNotice: (loop, notice, saysUnanswered) => storeNotice(runtime, loop, notice, saysUnanswered),
      newMessageId: () => store.newMessageId(),
      report: status => {
        void store.reportActivity?.(scope, status)
        this.onActivity(this.all.some(loop => loop.working))
      },
    })
  }

  get guests() {
    return this.all.flatMap(loop => loop.guests.map(guest => ({ agentId: loop.scope.agent_id, guest })))
  }

  async dismiss(isGone: (guest: Guest) => boolean): Promise<void> {
    await Promise.all(this.all.map(loop => loop.dismiss(isGone)))
  }

  get all(): ChatLoop[] {
    return [...this.loops.values()]
  }

  of = (agentId: string) => this.all.filter(({ scope }) => scope.agent_id === agentId)

  forget(scope: Scope): void {
    this.loops.delete(scopeKey(scope))
  }

  disconnected(connection: Connection): void {
    for (const loop of this.loops.values()) loop.clientTools.forget(connection)
  }

  private async reflect(loop: ChatLoop, { input }: Turn, isWhole: boolean): Promise<void> {
    const { message, client, guest } = input
    // What strangers say is no matter for the memory, and is left out of what is read around it.
    if (guest?.known === false) return
    const { wasSummarised } = loop
    loop.wasSummarised = false
    // The panel says so too.
    if (process.platform === 'win32') return
    const failed = (error: Error) => {
      // One that was still waiting when the chat was stopped.
      if (error.name !== 'AbortError') this.runtime.log(`The reflection failed: ${error.message}`)
    }
    const reply = { id: message.id, client, guest, isWhole, wasSummarised }
    const reflection = await reflectionDue(this.runtime, loop, reply).catch(failed)
    void reflection?.().catch(failed)
  }

  /** Stops every turn; what is running is closed off in the transcript. */
  async stop(): Promise<void> {
    await Promise.allSettled(this.all.map(loop => loop.abort(CLOSED)))
  }
}
