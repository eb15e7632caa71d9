// What a failed request to Ruror Oviva means, and reading again when it may pass.
import { cutText } from '../../ground/cut-text.ts'
import { isRecord } from '../../ground/is-record.ts'
import { type Clock, pause, systemClock } from '../system/clock.ts'
import { withoutSecrets } from '../system/without-secrets.ts'

const LONGEST_MESSAGE = 300
const LONGEST_RETRY_AFTER_MS = 120_000
const FIRST_WAIT_MS = 1000
const LONGEST_WAIT_MS = 20_000
const NO_ANSWER = /fetch failed|failed to fetch|network|socket|ECONNRESET|timed? ?out|abort|connection/i

export interface CloudErrorInfo {
  /** "unknown": there was no answer, so a write may have happened or not. */
  kind: 'busy' | 'conflict' | 'missing' | 'unknown' | 'other'
  status?: number
  requestId?: string
  /** How long the service asks to be left alone. */
  retryAfterMs?: number
  /** Fit to be logged and shown. */
  message: string
}

export function cloudErrorInfo(error: unknown): CloudErrorInfo {
  const fields = isRecord(error) ? error : {}
  const status = [fields.status, fields.statusCode].find(value => typeof value === 'number')
  const message = typeof fields.message === 'string' ? fields.message : String(error)
  const header = (name: string) => headerOf(fields.headers, name)
  const seconds = Number(header('retry-after'))
  return {
    kind: kindOf(status, String(fields.name ?? ''), message),
    status,
    requestId: header('x-request-id') ?? header('request-id') ?? header('cf-ray'),
    retryAfterMs:
      Number.isFinite(seconds) && seconds > 0 ? Math.min(seconds * 1000, LONGEST_RETRY_AFTER_MS) : undefined,
    message: cutText(withoutSecrets(message), LONGEST_MESSAGE),
  }
}

function kindOf(status: number | undefined, name: string, message: string): CloudErrorInfo['kind'] {
  if (status !== undefined && (status === 429 || status >= 500)) return 'busy'
  if (status === 409 || /repository changed|already exists/i.test(message)) return 'conflict'
  if (status === 404 || /\b404\b|not found/i.test(message)) return 'missing'
  return status === undefined && NO_ANSWER.test(`${name} ${message}`) ? 'unknown' : 'other'
}

function headerOf(headers: unknown, name: string): string | undefined {
  const value = headers instanceof Headers ? headers.get(name) : isRecord(headers) ? headers[name] : undefined
  return typeof value === 'string' && value !== '' ? value : undefined
}

interface Retries {
  attempts?: number
  clock?: Clock
  /** Ends the waiting. */
  signal?: AbortSignal
}

/** For work that may be done twice: a read or a deletion. The last failure is passed on as it is. */
export async function readWithRetry<Result>(work: () => Promise<Result>, retries: Retries = {}): Promise<Result> {
  const { attempts = 6, clock = systemClock, signal } = retries
  for (let attempt = 1, wait = FIRST_WAIT_MS; ; attempt++, wait = Math.min(wait * 2, LONGEST_WAIT_MS)) {
    try {
      return await work()
    } catch (error) {
      const { kind, retryAfterMs } = cloudErrorInfo(error)
      if (attempt >= attempts || (kind !== 'busy' && kind !== 'unknown')) throw error
      await pause(clock, retryAfterMs ?? wait, signal)
    }
  }
}
