// A client that does part of the companions' work, such as the channel gateway. It may come later than the work, or be
// back in a moment.
import type { Connection } from '../../audience.ts'

export class Partner {
  #connection: Connection | null = null
  readonly #arrivals = new Set<() => void>()

  arrive(connection: Connection): void {
    this.#connection = connection
    for (const arrived of this.#arrivals) arrived()
  }

  /** Gives whether it was this one. */
  leave(connection: Connection): boolean {
    if (this.#connection !== connection) return false
    this.#connection = null
    return true
  }

  get here(): Connection | null {
    return this.#connection?.open ? this.#connection : null
  }

  /** Null when it doesn't come in time; fails when the work is stopped. */
  async whenHere(signal: AbortSignal, patienceMs: number): Promise<Connection | null> {
    if (!this.here && !signal.aborted && patienceMs > 0) {
      const { promise, resolve: goOn } = Promise.withResolvers<void>()
      const arrived = () => goOn()
      const timer = setTimeout(arrived, patienceMs)
      this.#arrivals.add(arrived)
      signal.addEventListener('abort', arrived)
      await promise
      clearTimeout(timer)
      this.#arrivals.delete(arrived)
      signal.removeEventListener('abort', arrived)
    }
    signal.throwIfAborted()
    return this.here
  }
}
