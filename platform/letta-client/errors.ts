/** A failure told by the far side, in its own words. */
export class LettaError extends Error {
  override name = 'LettaError'
  /** The HTTP status, when there was one. */
  readonly status?: number
  /** The headers of the answer, when there was one. */
  readonly headers?: Headers

  constructor(message: string, options: ErrorOptions & { status?: number; headers?: Headers } = {}) {
    super(message, options)
    if (options.status !== undefined) this.status = options.status
    if (options.headers) this.headers = options.headers
  }
}

/** No answer came in time; what was asked for may still happen. */
export class LettaTimeoutError extends LettaError {
  override name = 'LettaTimeoutError'
}

/** The far side could not be reached, or the connection was lost. The system's code stands in the causes. */
export class LettaConnectionError extends LettaError {
  override name = 'LettaConnectionError'
}

/** The caller gave up. */
export class LettaAbortError extends LettaError {
  override name = 'LettaAbortError'
}

const NEVER_LEFT = new Set([
  'Session is closed',
  'Session is not initialized',
  'Session transport disconnected before the turn was sent',
])

/** Whether a failed send proves that the message never left the session; every other failure may have left. */
export function neverLeft(error: unknown): boolean {
  return error instanceof Error && NEVER_LEFT.has(error.message)
}
