// A server on the web answers a call over a stream. When that breaks, the protocol's library goes on waiting for good.
import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as sleep } from 'node:timers/promises'
import { SseError } from '@modelcontextprotocol/sdk/client/sse.js'
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js'
import { fetchPatiently } from '../../ground/fetch-patiently.ts'
import { unlessAborted } from '../../ground/unless-aborted.ts'
import { LettaError } from './errors.ts'

/** For the library to read what came last in a stream. */
const READING_MS = 250

interface Call {
  lost: AbortController
  /** The server has offered to go on where its stream broke off, and the library will ask it to. */
  isResumable: boolean
}

/** Fails the calls of one connection whose answer can't come any more. */
export class AnswerWatch {
  readonly #waiting = new Set<Call>()
  readonly #sending = new AsyncLocalStorage<Call>()
  /** With server-sent events a session lasts as long as its stream. */
  hasLostSession = false

  async watch<Result>(send: (onresumptiontoken: () => void) => Promise<Result>): Promise<Result> {
    const call = { lost: new AbortController(), isResumable: false }
    this.#waiting.add(call)
    const answer = this.#sending.run(call, send, () => {
      call.isResumable = true
    })
    return unlessAborted(answer, call.lost.signal).finally(() => this.#waiting.delete(call))
  }

  /** Over streamable HTTP each call has a stream of its own. */
  fetch: FetchLike = async (url, init) => {
    const call = this.#sending.getStore()
    const response = await fetchPatiently(url, init)
    // The server won't go on after all, which the library takes for no failure.
    if (call && init?.method === 'GET' && response.status === 405) lose(call)
    const isStream = response.ok && response.headers.get('content-type')?.includes('text/event-stream')
    if (!call || init?.method !== 'POST' || !isStream || !response.body) return response
    const { readable, writable } = new TransformStream()
    void Promise.allSettled([response.body.pipeTo(writable)]).then(async () => {
      await sleep(READING_MS, undefined, { ref: false })
      if (!call.isResumable) lose(call)
    })
    return new Response(readable, response)
  }

  /** Server-sent events bring all answers over one stream. */
  notice = (error: Error): void => {
    if (error instanceof SseError) this.hasLostSession = true
    const gaveUpResuming = error.message.startsWith('Maximum reconnection attempts')
    for (const call of this.#waiting) if (error instanceof SseError || (gaveUpResuming && call.isResumable)) lose(call)
  }
}

const lose = ({ lost }: Call) => lost.abort(new LettaError('The connection broke before the server had answered.'))
