/*
 * Sends requests to the service with the account's key, a time limit and a limited number of
 * repeats. `request` loops over `#requestOnce`, which turns what goes wrong into a `LettaError` or
 * one of its kinds; from that kind, the status and the headers, `mayRepeat` and `pauseBefore`
 * decide whether and when to try again. The calls for environments and repositories take the same
 * path.
 */
import { setTimeout as wait } from 'node:timers/promises'
import type { ComputerPage, ComputerRecord, RestCall, RestClient, RestClientOptions } from './contract.ts'
import { LettaAbortError, LettaConnectionError, LettaError, LettaTimeoutError } from './errors.ts'
import { repositoriesOver } from './repositories.ts'

/**
 * Also limits a pause that the service itself asks for.
 */
const LONGEST_WAIT_MS = 60_000

/** Calls the service over HTTP: JSON both ways, failures in the service's own words. */
export class HttpInterface implements RestClient {
  readonly #options: RestClientOptions

  constructor(options: RestClientOptions) {
    this.#options = options
  }

  readonly environments = {
    list: async (query: { limit?: number; onlineOnly?: boolean; after?: string } = {}): Promise<ComputerPage> => {
      type Page = { connections: ComputerRecord[]; has_next_page?: boolean }
      const page = await this.request<Page>('GET', '/v1/environments', { query })
      return { connections: page.connections, hasNextPage: page.has_next_page ?? false }
    },
    retrieve: (deviceId: string) =>
      this.request<ComputerRecord>('GET', `/v1/environments/devices/${encodeURIComponent(deviceId)}`),
  }

  /**
   * Field initialisers run before the constructor's body has set `#options`. That works because
   * `this` is merely kept here and first used when a call is made.
   */
  readonly repositories = repositoriesOver(this)

  async request<T>(method: string, path: string, call: RestCall = {}): Promise<T> {
    // Counts repeats, not attempts: the default of 2 allows three requests, and 0 allows one.
    const retries = call.maxRetries ?? this.#options.maxRetries ?? 2
    for (let attempt = 0; ; attempt++) {
      try {
        return (await this.#requestOnce(method, path, call)) as T
      } catch (error) {
        if (attempt >= retries || !mayRepeat(method, error as LettaError)) throw error
        await wait(pauseBefore(attempt, error as LettaError), undefined, { signal: call.signal })
      }
    }
  }

  async #requestOnce(method: string, path: string, call: RestCall): Promise<unknown> {
    const { apiKey, fetch = globalThis.fetch, timeoutMs = 60_000 } = this.#options
    if (!apiKey) throw new LettaError('There is no key for the Letta account: sign in, or set LETTA_API_KEY.')
    // Each attempt gets a new limit, which covers reading the body too. With the defaults, three
    // attempts may take three minutes plus the pauses.
    const limit = AbortSignal.timeout(call.timeoutMs ?? timeoutMs)
    const signal = AbortSignal.any([limit, ...(call.signal ? [call.signal] : [])])
    // A form gets no content type here, because `fetch` has to write it together with the boundary
    // between the parts.
    const isForm = call.body instanceof FormData
    const headers = {
      Accept: 'application/json',
      Authorization: `Bearer ${apiKey}`,
      ...(call.body !== undefined && !isForm && { 'Content-Type': 'application/json' }),
    }
    const body = isForm ? (call.body as FormData) : JSON.stringify(call.body)
    try {
      const response = await fetch(this.#address(path, call.query), { method, headers, body, signal })
      // Raw bytes are for success alone; a refusal is read as text so that its words can be shown.
      if (response.ok && call.unparsed) return await response.bytes()
      const text = await response.text()
      if (!response.ok) throw refusal(response, text)
      return text === '' ? undefined : parse(text, response)
    } catch (cause) {
      // The order matters. Refusals and unreadable answers thrown above are already in their final
      // form. Then the caller's own abort is told apart from the time limit, as both reach `fetch`
      // through one signal. What remains counts as a failed connection.
      if (cause instanceof LettaError) throw cause
      if (call.signal?.aborted) throw new LettaAbortError('The request to Letta was cancelled.', { cause })
      if (limit.aborted) throw new LettaTimeoutError(`Timed out waiting for ${method} ${path}`, { cause })
      throw new LettaConnectionError(`Letta could not be reached: ${innermost(cause as Error)}`, { cause })
    }
  }

  #address(path: string, query: RestCall['query'] = {}): string {
    const address = new URL(`${baseAddress(this.#options.baseUrl)}${path}`)
    for (const [name, value] of Object.entries(query)) {
      // Only undefined is left out; `false` and 0 are sent.
      if (value !== undefined) address.searchParams.set(name, String(value))
    }
    return address.href
  }
}

export function baseAddress(baseUrl = process.env.LETTA_BASE_URL): string {
  if (!baseUrl) throw new LettaError('The address of the Letta service is not set.')
  // Paths begin with a slash, so one at the end of the base would double it.
  return baseUrl.replace(/\/+$/, '')
}

function refusal({ status, headers }: Response, text: string): LettaError {
  let words = text.trim()
  try {
    const { detail, message, error } = JSON.parse(text)
    // Takes the first of the three that is a non-empty string. If `detail` is a list or an object
    // and the others are missing, the whole body is shown instead.
    words = [detail, message, error].find(value => typeof value === 'string' && value !== '') ?? words
  } catch {
    // Plain text, or the page of something in between.
  }
  return new LettaError(words || `Letta answered with status ${status}.`, { status, headers })
}

function parse(text: string, { status, headers }: Response): unknown {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new LettaError('The answer of Letta was not JSON.', { cause, status, headers })
  }
}

/** The reason at the end of the causes says most: "fetch failed" alone helps nobody. */
function innermost(error: Error): string {
  const { cause } = error
  // Node reports an `AggregateError` when it tried several addresses of a host; the first failure
  // stands for them.
  const reason = cause instanceof AggregateError ? cause.errors[0] : cause
  return reason instanceof Error ? innermost(reason) : error.message
}

/** A write that failed may have been done all the same; only one that was turned away at the door may be repeated. */
function mayRepeat(method: string, error: LettaError): boolean {
  if (error instanceof LettaAbortError || error.headers?.get('x-should-retry') === 'false') return false
  const { status } = error
  // 429 means that the request was turned away, so even a POST may go again. Below this line only
  // a GET is left.
  if (status === 429) return true
  if (method !== 'GET') return false
  // Without a status, a lost connection or a timeout is worth another try, but a missing key is
  // not.
  return status === undefined
    ? error instanceof LettaConnectionError || error instanceof LettaTimeoutError
    : status === 408 || status >= 500
}

function pauseBefore(attempt: number, error: LettaError): number {
  // The header counts in seconds: `5` gives 5000 ms, and `120` is cut to 60,000. A date isn't a
  // number, so it is treated like a missing header, and the pause doubles from 500 ms to 1000,
  // 2000 and so on.
  const seconds = Number(error.headers?.get('retry-after') ?? Number.NaN)
  return Math.min(Number.isFinite(seconds) ? seconds * 1_000 : 500 * 2 ** attempt, LONGEST_WAIT_MS)
}
