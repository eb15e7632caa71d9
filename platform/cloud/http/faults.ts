// Troubles that a test or a curious person brings about on purpose.

export type Fault =
  /** Answered with this status in place of the real answer; nothing is done. */
  | { status: number; detail?: string; error?: string; retry_after_ms?: number; headers?: Record<string, string> }
  /** Answered with this text, which need not be JSON; nothing is done. */
  | { text: string; headers?: Record<string, string> }
  /** Done, but the connection breaks before the answer. */
  | 'drop reply'
  /** Neither done nor answered: the connection just stays open. */
  | 'silence'
  /** Done, and the answer begins, but its body never ends. */
  | 'stall body'
  /** Done and answered, only late. */
  | { delayMs: number }

type Planned = { matches: RegExp; fault: Fault; left: number }

export class Faults {
  #planned: Planned[] = []

  /**
   * Lets calls fail. `calls` is a method and a path, "*" standing for any text: "POST /api/oauth/token", "* /v1/*".
   * The query doesn't count. Returns the end of the trouble.
   */
  plan(calls: string, fault: Fault, times = 1): () => void {
    const pattern = calls
      .split('*')
      .map(text => text.replace(/[.+?^${}()|[\]\\]/g, '\\$&'))
      .join('.*')
    const planned = { matches: new RegExp(`^${pattern}$`), fault, left: times }
    this.#planned.push(planned)
    return () => {
      planned.left = 0
    }
  }

  /** The trouble that meets this call, used up by it. */
  take(method: string, path: string): Fault | undefined {
    this.#planned = this.#planned.filter(planned => planned.left > 0)
    const planned = this.#planned.find(({ matches }) => matches.test(`${method} ${path}`))
    if (!planned) return undefined
    planned.left -= 1
    return planned.fault
  }
}
