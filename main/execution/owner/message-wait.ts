import { setTimeout as wait } from 'node:timers/promises'
import type { ExecutionBase } from '../execution-base.ts'

/** A message that can't leave yet: the chat says why, and Stop ends the wait. */
export class MessageWait {
  readonly #execution: ExecutionBase
  readonly #chatId: string
  #hasBegun = false

  constructor(execution: ExecutionBase, chatId: string) {
    this.#execution = execution
    this.#chatId = chatId
  }

  get hasBegun(): boolean {
    return this.#hasBegun
  }

  /** Fails when the person stops it. */
  async pause(activity: string, ms: number, signal: AbortSignal): Promise<void> {
    const { live } = this.#execution
    const conversationId = this.#chatId
    live.preparingActivity.set(conversationId, activity)
    if (!this.#hasBegun) this.#execution.announce(conversationId)
    this.#hasBegun = true
    // While the chat waits for the person, that is what they have to know.
    const isAsking = live.watchesOf(conversationId).some(({ approvals }) => approvals.size > 0)
    if (!isAsking) live.emit({ type: 'turn.activity', conversationId, activity })
    await wait(ms, undefined, { signal })
  }

  /** Nothing is in the message's way any more. */
  goOn(): void {
    if (!this.#hasBegun) return
    this.#execution.live.emit({
      type: 'turn.activity',
      conversationId: this.#chatId,
      activity: 'Starting',
      phase: 'starting',
    })
  }

  end(): void {
    this.#execution.live.preparingActivity.delete(this.#chatId)
    if (this.#hasBegun) this.#execution.announce(this.#chatId)
  }
}
