// Whether a key or a model server works, asked of whoever it belongs to.
import type { ProviderCheckResult, SavedProviderCheck } from '../../bridge/records/providers.ts'
import { buildValue } from '../settings/build-values.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { readCapped } from '../system/guarded-download.ts'
import { withTimeLimit } from '../system/time-limit.ts'

const TIMEOUT_MS = 8000
const RECHECK_TIMEOUT_MS = 1500
/** In bytes: a longer one is no refusal of a key. */
const LONGEST_REFUSAL = 100_000

interface KeyCheck {
  url(): string
  headers(key: string): Record<string, string>
  /** Whether an answer with status 401 is about the key; it may also be about what the key is allowed to do. */
  refused(body: string): boolean
  /** Keys that the vendor takes elsewhere only. */
  skipped?(key: string): boolean
}

/** The providers whose key is tried before it's saved. */
const KEYED = new Map<string, KeyCheck>([
  [
    'openai',
    {
      url: () => `${buildValue('openaiApiUrl')}/v1/models`,
      headers: bearer,
      refused: body => /"code"\s*:\s*"invalid_api_key"/.test(body),
    },
  ],
  [
    'anthropic',
    {
      url: () => `${buildValue('anthropicApiUrl')}/v1/models`,
      headers: key => ({ 'x-api-key': key, 'anthropic-version': '2023-06-01' }),
      refused: body => /"type"\s*:\s*"authentication_error"/.test(body),
      skipped: key => key.includes(buildValue('claudeTokenPrefix')),
    },
  ],
  ['openrouter', { url: () => `${buildValue('openrouterApiUrl')}/api/v1/key`, headers: bearer, refused: () => true }],
])

/** The model servers with the OpenAI interface, and where each is found unless the person says so. */
const SERVERS = new Map([
  ['ollama', 'http://localhost:11434/v1'],
  ['lmstudio', 'http://127.0.0.1:1234/v1'],
  ['llama-cpp', 'http://localhost:8080/v1'],
  ['openai-compatible', ''],
])

export const isLocalServer = (providerId: string) => SERVERS.has(providerId)

function bearer(key: string): Record<string, string> {
  return { Authorization: `Bearer ${key}` }
}

interface Answer {
  accepted: boolean
  status: number
  /** Only read when the status is 401. */
  body: string
}

export class ProviderChecks {
  readonly #http: typeof fetch
  readonly #clock: Clock

  constructor(http: typeof fetch = fetch, clock: Clock = systemClock) {
    this.#http = http
    this.#clock = clock
  }

  /** Tries what is about to be saved. */
  async checkProvider(providerId: string, fields: Record<string, string>): Promise<ProviderCheckResult> {
    const key = fields.apiKey?.trim() ?? ''
    const baseUrl = fields.baseUrl?.trim() ?? ''
    const vendor = KEYED.get(providerId)
    if (!vendor) return this.#checkServer(providerId, baseUrl, key ? bearer(key) : {}, TIMEOUT_MS)
    // With an address of its own the key belongs to somebody else.
    if (!key || baseUrl || vendor.skipped?.(key)) return 'unchecked'
    const answer = await this.#ask(vendor.url(), vendor.headers(key), TIMEOUT_MS)
    if (answer?.status === 401 && vendor.refused(answer.body)) return 'rejected'
    return answer?.accepted ? 'verified' : 'unchecked'
  }

  /** A quick look whether a saved model server answers now. */
  recheckServer(providerId: string, baseUrl: string): Promise<SavedProviderCheck> {
    return this.#checkServer(providerId, baseUrl, {}, RECHECK_TIMEOUT_MS)
  }

  async #checkServer(
    providerId: string,
    baseUrl: string,
    headers: Record<string, string>,
    timeoutMs: number,
  ): Promise<SavedProviderCheck> {
    const address = serverAddress(providerId, baseUrl)
    if (!address) return 'unchecked'
    const answer = await this.#ask(`${address}/models`, headers, timeoutMs)
    if (!answer) return 'unreachable'
    if (answer.accepted) return 'verified'
    // People leave "/v1" out, and the runtime finds it all the same.
    const isWhole = /\/v\d/.test(address)
    const second = isWhole ? null : await this.#ask(`${address}/v1/models`, headers, timeoutMs)
    return second?.accepted ? 'verified' : 'unchecked'
  }

  /** Null when nobody answers in time. */
  #ask(url: string, headers: Record<string, string>, timeoutMs: number): Promise<Answer | null> {
    return withTimeLimit(this.#clock, timeoutMs, async signal => {
      const response = await this.#http(url, { headers, signal })
      const { status } = response
      // Many a web server answers every address with its page, and so does a network that wants a sign-in first.
      const isWebPage = response.headers.get('content-type')?.startsWith('text/html')
      const accepted = response.ok && !isWebPage
      if (status === 401) {
        const body = await readCapped(response, LONGEST_REFUSAL).catch(() => '')
        return { accepted, status, body: body.toString() }
      }
      response.body?.cancel().catch(() => {})
      return { accepted, status, body: '' }
    }).catch(() => null)
  }
}

function serverAddress(providerId: string, baseUrl: string): string | null {
  const address = baseUrl.trim().replace(/\/+$/, '') || SERVERS.get(providerId)
  return address && /^https?:\/\//i.test(address) ? address : null
}
