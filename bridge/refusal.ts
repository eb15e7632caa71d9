/** What is known of a request that failed: it did nothing, it did what was asked, or nobody can tell. */
export type Outcome = 'not-done' | 'done' | 'unknown'

/** What a message that wasn't taken waits for: some time, a place for its chat, or a better file. */
export type RefusalReason = 'retry-later' | 'destination-required' | 'unreadable-attachment'

interface Known extends ErrorOptions {
  outcome?: Outcome
  reason?: RefusalReason
}

/** A failure that says what has become of the request. Of any other, once its handler has begun, nobody can tell. */
export class Refusal extends Error {
  override name = 'Refusal'
  readonly outcome: Outcome
  readonly reason: RefusalReason | undefined

  constructor(message: string, { outcome = 'not-done', reason, ...options }: Known = {}) {
    super(message, options)
    this.outcome = outcome
    this.reason = reason
  }
}
