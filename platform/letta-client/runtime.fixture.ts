// A runtime that says only what a test has it say.
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import type { Frame } from './contract.ts'

type Answer = (frame: Frame) => Record<string, unknown> | undefined | Promise<Record<string, unknown> | undefined>

export const chat = { agent_id: 'agent-1', conversation_id: 'conv-1' }

export class TestRuntime {
  readonly received: Frame[] = []
  readonly url: string
  readonly #server: WebSocketServer
  readonly #sockets: WebSocket[] = []
  /**
   * `next` parks its resolvers here, and `#receive` wakes them all for any frame, whatever its
   * type, so a waiter has to look again.
   */
  readonly #waiting = new Set<() => void>()
  readonly #answers: Record<string, Answer> = { runtime_start: () => ({ runtime: chat }) }

  private constructor(server: WebSocketServer) {
    this.#server = server
    this.url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
    server.on('connection', socket => {
      this.#sockets.push(socket)
      socket.on('message', data => this.#receive(JSON.parse(String(data)), socket))
    })
  }

  static async start(): Promise<TestRuntime> {
    const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
    // Port 0 lets the system choose a free port, which is known once the server listens; the
    // constructor reads it, so it has to run after this.
    await once(server, 'listening')
    return new TestRuntime(server)
  }

  /** Undefined leaves a request without an answer; every other one succeeds unless it says otherwise. */
  answer(type: string, answer: Answer): void {
    this.#answers[type] = answer
  }

  push(type: string, fields: Record<string, unknown>): void {
    // The newest socket gets the frame, so after a drop and a reconnect it reaches the live one.
    // `fields` comes last so that a test can name another conversation.
    this.#sockets.at(-1)!.send(JSON.stringify({ type, runtime: chat, ...fields }))
  }

  stream(message_type: string, fields: Record<string, unknown>): void {
    this.push('stream_delta', { delta: { message_type, ...fields } })
  }

  finish(otid: string, fields: Record<string, unknown> = {}): void {
    const end = { success: true, stop_reason: 'end_turn', error: null, error_detail: null, run_ids: ['run-1'] }
    this.push('turn_finished', { ...end, otids: [otid], ...fields })
  }

  async next(type: string, count = 1): Promise<Frame> {
    for (;;) {
      // `received` is never emptied, so frames that came before the call count too: `next('input',
      // 2)` gives the second input since the start.
      const frame = this.received.filter(received => received.type === type)[count - 1]
      if (frame) return frame
      await new Promise<void>(resolve => this.#waiting.add(resolve))
    }
  }

  get connections(): number {
    return this.#sockets.length
  }

  drop(): void {
    for (const socket of this.#server.clients) socket.terminate()
  }

  async stop(): Promise<void> {
    // Closing the server doesn't end open sockets, and its callback waits for them, so they are
    // cut first.
    this.drop()
    await new Promise(resolve => this.#server.close(resolve))
  }

  async #receive(frame: Frame, socket: WebSocket): Promise<void> {
    this.received.push(frame)
    // Waiters wake before the answer is worked out, so a test can wait for a request that gets
    // none.
    for (const resolve of this.#waiting) resolve()
    this.#waiting.clear()
    const answer = await (this.#answers[frame.type] ?? (() => ({})))(frame)
    if (!answer) return
    const { request_id } = frame
    socket.send(JSON.stringify({ type: `${frame.type}_response`, request_id, success: true, ...answer }))
  }
}
