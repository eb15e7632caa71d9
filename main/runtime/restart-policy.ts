export interface RestartOptions {
  /** The delays before the first restart, the second, and so on. */
  schedule: readonly number[]
  /** An exit longer ago than this no longer counts. */
  budgetWindowMs: number
  /** A run of this length makes good for every exit before it. */
  stableAfterMs: number
}

const DEFAULT_RESTART_POLICY: RestartOptions = {
  schedule: [1000, 3000, 10_000, 30_000],
  budgetWindowMs: 600_000,
  stableAfterMs: 300_000,
}

export type RestartDecision =
  { action: 'retry'; delayMs: number; attempt: number } | { action: 'give-up'; failures: number }

/** Whether a program that ended unexpectedly is started again, and after how long. */
export class RestartPolicy {
  readonly #options: RestartOptions
  #failures: number[] = []

  constructor(options: RestartOptions = DEFAULT_RESTART_POLICY) {
    this.#options = options
  }

  decide(now: number, uptime: number): RestartDecision {
    const { schedule, budgetWindowMs, stableAfterMs } = this.#options
    if (uptime >= stableAfterMs) this.clear()
    this.#failures = [...this.#failures.filter(time => now - time < budgetWindowMs), now]
    const attempt = this.#failures.length
    const delayMs = schedule[attempt - 1]
    return delayMs === undefined ? { action: 'give-up', failures: attempt } : { action: 'retry', delayMs, attempt }
  }

  clear(): void {
    this.#failures = []
  }
}
