// Which connectors have just failed, and why: nobody waits for them again.
import type { StoredConnector } from '../../settings/connector-settings.ts'
import type { Clock } from '../../system/clock.ts'
import { jsonDigest } from '../../system/sha256.ts'

const RECENT_MS = 60_000

interface Failure {
  reason: string
  /** Whoever changes the connector, or signs in, has mended it as far as anybody knows. */
  configuration: string
  until: number
}

export class RecentFailures {
  readonly #clock: Clock
  readonly #failures = new Map<string, Failure>()

  constructor(clock: Clock) {
    this.#clock = clock
  }

  note(stored: StoredConnector, reason: string): void {
    const until = this.#clock.now() + RECENT_MS
    this.#failures.set(stored.id, { reason, configuration: jsonDigest(stored), until })
  }

  forget(id: string): void {
    this.#failures.delete(id)
  }

  reasonOf(stored: StoredConnector): string | undefined {
    const failure = this.#failures.get(stored.id)
    const holds = failure && this.#clock.now() < failure.until && failure.configuration === jsonDigest(stored)
    return holds ? failure.reason : undefined
  }
}
