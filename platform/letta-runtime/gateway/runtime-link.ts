// The gateway's socket to the runtime, found again when it is lost.
import { randomUUID } from 'node:crypto'
import { WebSocket } from 'ws'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import type { Json } from '../protocol/frames.ts'
import type { ChannelCallFrame, GuestStateFrame } from '../protocol/pushed-frames.ts'
import type { ChannelCallResult } from '../protocol/requests.ts'

const AGAIN_AFTER_MS = 1_000

interface Listeners {
  opened(): void
  /** `stopped`: its turn was. */
  noted(state: GuestStateFrame): void
  called(call: ChannelCallFrame, stopped: AbortSignal): Promise<Pick<ChannelCallResult, 'outcome' | 'text'>>
}

export class RuntimeLink {
  readonly #url: string
  /**
   * Requests that wait for a reply, by request_id. An entry leaves when its promise settles,
   * through the `finally` in `request`.
   */
  readonly #asked = new Map<string, PromiseWithResolvers<Json>>()
  #socket: WebSocket | null = null
  /**
   * What `whenOpen` waits for while there is no connection. It outlives failed attempts and is
   * replaced only after a socket that had opened closes.
   */
  #opening = Promise.withResolvers<void>()

  constructor(url: string) {
    this.#url = url
  }

  get isOpen(): boolean {
    return this.#socket !== null
  }

  connect(listeners: Listeners): void {
    const socket = new WebSocket(this.#url)
    const calls = new Map<string, AbortController>()
    socket.on('open', () => {
      // Set before `opened` runs, so the listener can already call `request`; those who wait in
      // `whenOpen` go on after it has returned.
      this.#socket = socket
      listeners.opened()
      this.#opening.resolve()
    })
    socket.on('message', async data => {
      const frame = JSON.parse(String(data))
      const { type, request_id } = frame
      if (type === 'channel_call') {
        const stop = new AbortController()
        calls.set(request_id, stop)
        // Other frames are handled while this waits, which is how a cancel reaches a running call.
        // Once the call has settled, a late cancel finds no entry and does nothing.
        const result = await listeners.called(frame, stop.signal).finally(() => calls.delete(request_id))
        socket.send(JSON.stringify({ type: 'channel_call_result', request_id, ...result }))
      } else if (type === 'guest_state') listeners.noted(frame)
      else if (type === 'channel_call_cancel') calls.get(request_id)?.abort(new Error('The turn was stopped.'))
      else if (frame.success === true) this.#asked.get(request_id)?.resolve(frame)
      else this.#asked.get(request_id)?.reject(new Error(String(frame.error)))
    })
    socket.on('error', () => {}) // A close follows.
    socket.on('close', () => {
      // An attempt that never opened leaves the promise alone: callers may be waiting for it, and
      // the next open must resolve that same one.
      if (this.#socket === socket) this.#opening = Promise.withResolvers()
      this.#socket = null
      for (const { reject } of this.#asked.values()) reject(new Error('The connection to the runtime was lost.'))
      setTimeout(() => this.connect(listeners), AGAIN_AFTER_MS)
    })
  }

  whenOpen = (signal: AbortSignal) => (this.isOpen ? undefined : unlessAborted(this.#opening.promise, signal))

  async request(type: string, fields: object): Promise<Json> {
    if (!this.#socket) throw new Error('The runtime is not connected.')
    const request_id = randomUUID()
    const reply = Promise.withResolvers<Json>()
    // Entered before the frame is sent, so the reply finds its entry.
    this.#asked.set(request_id, reply)
    this.#socket.send(JSON.stringify({ type, request_id, ...fields }))
    return reply.promise.finally(() => this.#asked.delete(request_id))
  }
}
