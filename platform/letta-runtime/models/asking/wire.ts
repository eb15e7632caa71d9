// One request on its way to a provider. The library sends it through here, so that it has the connection's key and no
// other, and so that a refusal is known as it came.
import { fetchPatiently } from '../../../../ground/fetch-patiently.ts'
import { type Endpoint, isNearby, keyHeaders } from '../connections/endpoint.ts'
import { asStream } from './chat-dialects.ts'
import type { Refusal } from './refusals.ts'

/** The vendors' clients add more, some of it from the environment. */
const HEADERS = /^(?:accept|content-(?:type|encoding)|user-agent|anthropic-(?:version|beta)|openai-beta)$/
const PLAN_HEADERS = ['originator', 'chatgpt-account-id']

/** In bytes: a failure in the middle of an answer is its last event. */
const KEPT = 16_384

/** In characters; some servers answer with a whole page. */
const LONGEST_REFUSAL = 50_000

export class Wire {
  refusal: Refusal | undefined
  /** Why nobody answered. */
  silence: string | undefined
  isBroken = false
  private readonly endpoint: Endpoint
  private readonly key: string | undefined
  private readonly isChat: boolean
  /** The latest pieces of the answer. */
  private latest: Uint8Array[] = []

  constructor(endpoint: Endpoint, key: string | undefined, api: string) {
    this.endpoint = endpoint
    this.key = key
    this.isChat = api === 'openai-completions'
  }

  /** Whether a stream of the chat interface came to its last line. */
  get sawEnd(): boolean {
    return this.tail.slice(-32).includes('[DONE]')
  }

  /** A failure that came in the middle of the answer; of its type and code the library keeps nothing. */
  get failure(): Refusal | undefined {
    const said = this.tail.split('\n').findLast(line => /^data:.*"error"/.test(line))
    try {
      const event = JSON.parse(said?.slice('data:'.length) ?? '{}')
      const error = event.error ?? event.response?.error ?? event.choices?.[0]?.error
      if (error) return { body: JSON.stringify({ error }) }
      return event.type === 'error' ? { body: JSON.stringify(event) } : undefined
    } catch {
      return undefined
    }
  }

  private get tail(): string {
    return Buffer.concat(this.latest).toString()
  }

  private keep(piece: Uint8Array): void {
    this.latest.push(piece.slice(-KEPT))
    let size = this.latest.reduce((sum, { length }) => sum + length, 0)
    while (size - this.latest[0]!.length >= KEPT) size -= this.latest.shift()!.length
  }

  fetch: typeof fetch = async (url, init) => {
    const isPlan = this.endpoint.vendor === 'openai-codex'
    const given = [...new Headers(init?.headers)].filter(
      ([name]) => HEADERS.test(name) || (isPlan && PLAN_HEADERS.includes(name)),
    )
    const headers = { ...Object.fromEntries(given), ...keyHeaders(this.endpoint, this.key) }
    const ask = isNearby(String(url instanceof Request ? url.url : url)) ? fetchPatiently : fetch
    const response = await ask(url, { ...init, headers }).catch(error => {
      this.silence = String(error.cause?.code ?? error.cause?.message ?? error.message)
      throw error
    })
    const { status } = response
    if (!response.ok) {
      const body = (await response.text().catch(() => '')).slice(0, LONGEST_REFUSAL)
      this.refusal = { status, body, retryAfter: waitAskedFor(response.headers) }
      return new Response(null, { status: 400 })
    }
    const isWhole = this.isChat && !/event-stream|text\/plain/.test(response.headers.get('content-type') ?? '')
    const body = this.watched(response, init?.signal)
    return isWhole ? this.streamOf(await new Response(body).text()) : new Response(body, response)
  }

  private watched(response: Response, signal?: AbortSignal | null): ReadableStream<Uint8Array> {
    const reader = (response.body ?? new Blob().stream()).getReader()
    return new ReadableStream({
      pull: async controller => {
        const { value } = await reader.read().catch(error => {
          // The library itself hangs up on a failure that it has read.
          this.isBroken = !signal?.aborted
          throw error
        })
        if (!value) return controller.close()
        this.keep(value)
        controller.enqueue(value)
      },
      cancel: reason => reader.cancel(reason),
    })
  }

  private streamOf(text: string): Response {
    if (/^data:/m.test(text)) return new Response(text)
    try {
      const answer = JSON.parse(text)
      if (Array.isArray(answer.choices)) {
        this.keep(Buffer.from('[DONE]'))
        return new Response(asStream(answer))
      }
    } catch {
      // A web page, most likely.
    }
    this.refusal = { body: text }
    return new Response(null, { status: 400 })
  }
}

/** In ms. */
function waitAskedFor(headers: Headers): number | undefined {
  const after = headers.get('retry-after') ?? ''
  const ms = Number(headers.get('retry-after-ms')) || Number(after) * 1_000 || Date.parse(after) - Date.now()
  return ms > 0 && after !== '0' ? ms : undefined
}
