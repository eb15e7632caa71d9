import { setTimeout as delay } from 'node:timers/promises'
import { NotFound } from './store.ts'

export interface AccountAccess {
  /** The service's address, without "/" at its end. */
  baseUrl: string
  /** The latest token, asked for before each call. */
  token(): string | null | Promise<string | null>
}

export interface CallOptions {
  query?: Record<string, string | number | boolean | undefined>
  body?: unknown
  /** Whether doing it twice is as good as once, so that it may be tried again. So it is but for a POST. */
  repeatable?: boolean
  /** Tried again for longer, since what it brings would be lost: a network is often gone for a minute. */
  patient?: boolean
}

const LIMIT_MS = 60_000
const WAITS_MS = [300, 1_000, 3_000]
const PATIENT_WAITS_MS = [...WAITS_MS, 6_000, 10_000, 10_000, 10_000, 10_000, 10_000]
const LONGEST_WAIT_MS = 10_000

/** A refusal by the service in its own words. */
export class ServiceError extends Error {
  readonly status: number
  constructor(message: string, status: number) {
    super(message)
    this.status = status
  }
}

/** Calls the account's service; what may pass is tried again a few times. `route` is a method and a path. */
export async function callService<T>(access: AccountAccess, route: string, options: CallOptions = {}): Promise<T> {
  const [method = '', path = ''] = route.split(' ')
  const { repeatable = method !== 'POST', patient = false } = options
  const waits = patient ? PATIENT_WAITS_MS : WAITS_MS
  for (let attempt = 0; ; attempt++) {
    const wait = repeatable ? waits[attempt] : undefined
    const token = await access.token()
    const answer = await send(access.baseUrl, method, path, token, options).catch(error => {
      if (wait === undefined) throw new Error('Ruror Oviva can’t be reached.', { cause: error })
      return null
    })
    if (answer?.ok) return answer.value as T
    // The first try may have done it, and only its answer was lost.
    if (answer?.status === 404 && method === 'DELETE' && attempt > 0) return undefined as T
    const passing = !answer || answer.status === 408 || answer.status === 429 || answer.status >= 500
    const renewed = answer?.status === 401 && (await access.token()) !== token
    if (wait === undefined || (!passing && !renewed)) throw failure(answer!)
    if (!renewed) await delay(Math.min(answer?.retryAfterMs || wait, LONGEST_WAIT_MS))
  }
}

interface Answer {
  ok: boolean
  status: number
  value: unknown
  retryAfterMs: number
}

async function send(
  baseUrl: string,
  method: string,
  path: string,
  token: string | null,
  { query = {}, body }: CallOptions,
): Promise<Answer> {
  const url = new URL(baseUrl + path)
  for (const [name, value] of Object.entries(query)) if (value !== undefined) url.searchParams.set(name, String(value))
  const response = await fetch(url, {
    method,
    headers: {
      ...(token && { authorization: `Bearer ${token}` }),
      ...(body !== undefined && { 'content-type': 'application/json' }),
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: AbortSignal.timeout(LIMIT_MS),
  })
  const text = await response.text()
  const { ok, status, headers } = response
  const retryAfterMs = Number(headers.get('retry-after')) * 1_000
  return { ok, status, value: readJson(text, ok), retryAfterMs }
}

function readJson(text: string, needed: boolean): unknown {
  if (text === '') return undefined
  try {
    return JSON.parse(text)
  } catch (error) {
    // The words of a failure are a help; the answer to a question is indispensable.
    if (needed) throw error
    return undefined
  }
}

function failure({ status, value }: Answer): Error {
  const { detail } = (value ?? {}) as { detail?: unknown }
  const words = typeof detail === 'string' ? detail : `Ruror Oviva answered with status ${status}.`
  return status === 404 ? new NotFound(words) : new ServiceError(words, status)
}
