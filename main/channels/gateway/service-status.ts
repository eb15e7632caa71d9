/*
 * Holds the current status of the channel service and tells subscribers when it changes. A call of
 * set fills the fields it wasn't given with null, does nothing if the result equals the present
 * status, and otherwise raises the revision by one and calls the listeners in turn. Subscribing
 * doesn't deliver the present status, which is read separately.
 */
import type { ChannelServiceStatus } from '../../../bridge/records/connection.ts'
import type { Clock } from '../../system/clock.ts'

type Listener = (status: ChannelServiceStatus) => void

const NOTHING_MORE = { reason: null, nextRetryAt: null, recovered: null }

/** The state of the channel service as the window is told it. */
export class ServiceStatus {
  readonly #clock: Clock
  readonly #listeners = new Set<Listener>()
  #status: ChannelServiceStatus = { state: 'off', ...NOTHING_MORE, revision: 0 }
  #runningSince: number | null = null

  constructor(clock: Clock) {
    this.#clock = clock
  }

  channelServiceStatus = (): ChannelServiceStatus => this.#status

  channelServiceRunningSince = (): number | null => this.#runningSince

  /** Gives what ends the subscription. */
  onChannelServiceStatus = (listener: Listener): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  set(fields: Pick<ChannelServiceStatus, 'state'> & Partial<Omit<ChannelServiceStatus, 'revision'>>): void {
    const next = { ...NOTHING_MORE, ...fields }
    const keys = Object.keys(next) as (keyof typeof next)[]
    if (keys.every(key => next[key] === this.#status[key])) return
    // A change within running keeps the first start time; any other state clears it.
    this.#runningSince = next.state === 'running' ? (this.#runningSince ?? this.#clock.now()) : null
    const status = { ...next, revision: this.#status.revision + 1 }
    this.#status = status
    for (const listener of this.#listeners) {
      // One listener that throws must not keep the news from the rest.
      try {
        listener(status)
      } catch (error) {
        console.warn(`[channels] status listener failed: ${error}`)
      }
    }
  }
}
