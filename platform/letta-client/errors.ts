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

/** A tool server did nothing of the call: it sent it back, or was never reached. */
export class UndoneCallError extends LettaError {
  override name = 'UndoneCallError'
}

/** It didn't take the call, as with wrong arguments, and serves on. */
export class RefusedCallError extends UndoneCallError {
  override name = 'RefusedCallError'
}

/** A failed `fetch` says why only in its cause; nothing for any other failure. */
export function unreachedSentence(error: unknown): string | undefined {
  if (!(error instanceof TypeError && error.cause instanceof Error)) return undefined
  const { message, code = '' } = error.cause as NodeJS.ErrnoException
  // Behind a semicolon Node gives advice to programmers.
  const reason =
    code === 'ERR_SSL_WRONG_VERSION_NUMBER' ? 'it takes http://, not https://' : message.split(';')[0] || code
  return `The server couldn't be reached (${reason}).`
}

/** What a socket that could not be opened is told as. */
export function openingFailure(cause: Error): LettaError {
  const status = Number(/^Unexpected server response: (\d+)/.exec(cause.message)?.[1])
  if (status === 401 || status === 403) {
    return new LettaError(`The server refused the access token (${status}).`, { cause, status })
  }
  if (status) return new LettaConnectionError(`The server refused the WebSocket (${status}).`, { cause, status })
  // A name with several addresses fails with one reason for each and no words of its own.
  const reasons = cause instanceof AggregateError ? cause.errors.map(error => error.message).join(', ') : cause.message
  return new LettaConnectionError(`The WebSocket connection failed: ${reasons}`, { cause })
}

/** The message certainly never left the session. */
export class NotSentError extends LettaError {
  override name = 'NotSentError'
}

/** Whether a failed send proves that the message never left; after every other failure it may have. */
export function neverLeft(error: unknown): boolean {
  return error instanceof NotSentError
}
