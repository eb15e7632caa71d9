const VALID_MS = 15 * 60_000

/** What was previewed, by the token that confirms it: once, and for a quarter of an hour. */
export class Tickets<Subject> {
  readonly #open = new Map<string, { subject: Subject; expires: number }>()

  /** How many can still be confirmed. */
  count(): number {
    this.#dropExpired()
    return this.#open.size
  }

  keep(token: string, subject: Subject): void {
    this.#dropExpired()
    this.#open.set(token, { subject, expires: Date.now() + VALID_MS })
  }

  /** Spends the token, whatever follows. */
  take(token: string): Subject | undefined {
    this.#dropExpired()
    const subject = this.#open.get(token)?.subject
    this.#open.delete(token)
    return subject
  }

  /** Spends the token only if something came of it: after a failure or a refusal the person can confirm again. */
  async use<Result>(
    token: string,
    work: (subject: Subject | undefined) => Promise<Result>,
    isRefusal: (result: Result) => boolean = () => false,
  ): Promise<Result> {
    const subject = this.take(token)
    let isSpent = false
    try {
      const result = await work(subject)
      isSpent = !isRefusal(result)
      return result
    } finally {
      if (subject !== undefined && !isSpent) this.keep(token, subject)
    }
  }

  #dropExpired(): void {
    const now = Date.now()
    for (const [token, { expires }] of this.#open) if (expires < now) this.#open.delete(token)
  }
}
