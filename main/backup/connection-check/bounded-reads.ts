// Every read of the connection check goes through here: it may be refused, and it's never waited for longer than allowed.
import type { CaptureDiagnosticLimits } from '../../../bridge/records/connection-check.ts'
import { type Clock, systemClock } from '../../system/clock.ts'
import { every } from '../../system/every.ts'

export type StopReason = 'cancelled' | 'time' | 'read-time' | 'bytes'

export class DiagnosticStopped extends Error {
  readonly reason: StopReason

  constructor(reason: StopReason) {
    super(`The check stopped: ${reason}.`)
    this.reason = reason
  }
}

export class DiagnosticScopeChanged extends Error {
  constructor() {
    super(
      'The account or connection changed while the check ran. The check stopped, and nothing from a second account is reported.',
    )
  }
}

/** A reader may honour these; the check doesn't depend on it. */
export interface ReadHandle {
  signal: AbortSignal
  timeoutMs: number
}

export interface ReadGuards {
  clock?: Clock
  cancelled?(): boolean
  /** Fails when the account or the connection is another than at the start. */
  checkScope(): void
}

export class BoundedReads {
  jsonBytesRead = 0
  abandonedReads = 0
  readonly #guards: ReadGuards
  readonly #limits: CaptureDiagnosticLimits
  readonly #clock: Clock
  readonly #began: number

  constructor(guards: ReadGuards, limits: CaptureDiagnosticLimits) {
    this.#guards = guards
    this.#limits = limits
    this.#clock = guards.clock ?? systemClock
    this.#began = this.#clock.now()
  }

  get elapsedMs(): number {
    return this.#clock.now() - this.#began
  }

  async read<Value>(reader: (handle: ReadHandle) => Promise<Value>): Promise<Value> {
    const { jsonBytes, milliseconds, readMilliseconds } = this.#limits
    const refusal = this.#stopReason() ?? (this.jsonBytesRead >= jsonBytes ? 'bytes' : null)
    if (refusal) throw new DiagnosticStopped(refusal)
    this.#checkScope()
    const timeoutMs = Math.max(1, Math.min(readMilliseconds, milliseconds - this.elapsedMs))
    const abandon = new AbortController()
    const watch = this.#watchStop(timeoutMs)
    // Settled first, so that a read which fails after it was abandoned raises nothing.
    const settled = Promise.allSettled([(async () => reader({ signal: abandon.signal, timeoutMs }))()])
    const outcome = await Promise.race([settled, watch.stopped]).finally(watch.end)
    if (typeof outcome === 'string') {
      abandon.abort()
      this.abandonedReads++
      throw new DiagnosticStopped(outcome)
    }
    // Also after a failure, which the change may have caused.
    this.#checkScope()
    const [result] = outcome
    if (result.status === 'rejected') throw result.reason
    this.jsonBytesRead += byteLength(result.value)
    return result.value
  }

  #stopReason(): StopReason | null {
    if (this.#guards.cancelled?.()) return 'cancelled'
    return this.elapsedMs >= this.#limits.milliseconds ? 'time' : null
  }

  #watchStop(budgetMs: number): { stopped: Promise<StopReason>; end(): void } {
    const { promise: stopped, resolve } = Promise.withResolvers<StopReason>()
    const tickMs = Math.max(5, Math.min(50, Math.ceil(budgetMs / 4)))
    let waitedMs = 0
    const end = every(this.#clock, tickMs, () => {
      waitedMs += tickMs
      const reason = this.#stopReason() ?? (waitedMs >= budgetMs ? 'read-time' : null)
      if (reason) resolve(reason)
    })
    return { stopped, end }
  }

  #checkScope(): void {
    try {
      this.#guards.checkScope()
    } catch {
      throw new DiagnosticScopeChanged()
    }
  }
}

function byteLength(value: unknown): number {
  try {
    return Buffer.byteLength(JSON.stringify(value) ?? '')
  } catch {
    return 0
  }
}
