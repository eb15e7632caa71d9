/** What is known of a request that failed: it did nothing, it did what was asked, or nobody can tell. */
export type Outcome = 'not-done' | 'done' | 'unknown'

/** Where the window does more than show the sentence, it goes by this. */
export type RefusalReason =
  // What a message that wasn't taken waits for: some time, a place for its chat, or a better file.
  | 'retry-later'
  | 'destination-required'
  | 'unreadable-attachment'
  /** What the preview of a restore showed no longer holds. */
  | 'preview-again'
  // Of a handover: the companion was used since its backup, or the copy since it was made.
  | 'source-changed'
  | 'copy-was-used'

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

/** Also of a refusal that became the cause of another failure. */
export function reasonOf(failure: unknown): RefusalReason | undefined {
  if (!(failure instanceof Error)) return undefined
  return failure instanceof Refusal && failure.reason ? failure.reason : reasonOf(failure.cause)
}
