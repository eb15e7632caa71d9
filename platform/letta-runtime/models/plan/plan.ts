/** A connected subscription, with usage to show and resets to spend. */
export interface Plan {
  usage(): Promise<object>
  credits(): Promise<object>
  /** Gives what came of it. The same key spends nothing a second time. */
  consume(key: string, resetId: string): Promise<string | null>
}

/** A failure that says its kind beside its words. */
export class PlanFailure extends Error {
  readonly code: string
  readonly retryAfterMs: number | undefined

  constructor(code: string, message: string, retryAfterMs?: number) {
    super(message)
    this.code = code
    this.retryAfterMs = retryAfterMs
  }
}
