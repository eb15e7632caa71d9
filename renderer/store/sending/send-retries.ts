import type { Clock } from '../../../bridge/clock.ts'

const SEND_RETRY_DELAYS_MS = [2000, 5000, 10_000, 20_000]
/** After those, once a minute without end: a message that was never taken can be sent again without harm. */
const LATER_MS = 60_000

/** Messages that the main process couldn't take yet, and asked for again later. */
export class SendRetries {
  /** How often each message has waited. */
  #counts = new Map<string, number>()
  /** One wait a chat. */
  #waits = new Map<string, { messageId: string; cancel: () => void }>()
  #clock: Clock
  #again: (key: string) => void

  /** `again` is to send what waits first in the chat. */
  constructor(clock: Clock, again: (key: string) => void) {
    this.#clock = clock
    this.#again = again
  }

  /** The first quick tries are over: the person is told, once. */
  takesLong(messageId: string): boolean {
    return this.#count(messageId) === SEND_RETRY_DELAYS_MS.length + 1
  }

  wait(key: string, messageId: string): void {
    const count = this.#count(messageId)
    this.#counts.set(messageId, count + 1)
    this.cancel(key)
    const cancel = this.#clock.after(SEND_RETRY_DELAYS_MS[count] ?? LATER_MS, () => {
      this.#waits.delete(key)
      this.#again(key)
    })
    this.#waits.set(key, { messageId, cancel })
  }

  isWaiting(key: string): boolean {
    return this.#waits.has(key)
  }

  cancel(key: string): void {
    this.#waits.get(key)?.cancel()
    this.#waits.delete(key)
  }

  /** The message has gone, or is the person's to send or dismiss. */
  forget(key: string, messageId: string): void {
    this.#counts.delete(messageId)
    if (this.#waits.get(key)?.messageId === messageId) this.cancel(key)
  }

  #count(messageId: string): number {
    return this.#counts.get(messageId) ?? 0
  }
}
