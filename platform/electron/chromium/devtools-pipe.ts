// Chromium's debugging protocol over its pipe: JSON messages, each ended by a zero byte.
import type { Readable, Writable } from 'node:stream'

type Params = Record<string, unknown>
// biome-ignore lint/suspicious/noExplicitAny: the protocol's answers are read where they are asked for
type Answer = any
type Waiting = { resolve: (answer: Answer) => void; reject: (error: Error) => void; method: string }
/**
 * Answers carry the `id` of their command; a message without one is an event.
 */
type Message = {
  id?: number
  method?: string
  params?: Answer
  sessionId?: string
  result?: Answer
  error?: { message: string }
}

export type OnEvent = (method: string, params: Answer, sessionId?: string) => void

export class DevToolsPipe {
  #output: Writable
  #waiting = new Map<number, Waiting>()
  #lastId = 0
  /**
   * Pieces of a message whose end hasn't arrived yet, in order.
   */
  #parts: Buffer[] = []
  #closed = false
  #onEvent: OnEvent

  constructor(output: Writable, input: Readable, onEvent: OnEvent) {
    this.#output = output
    this.#onEvent = onEvent
    // Several of these may fire for one ending; without a listener, an `error` event would be
    // thrown and end the process.
    output.on('error', () => this.#close())
    input.on('error', () => this.#close())
    input.on('close', () => this.#close())
    input.on('data', chunk => this.#read(chunk))
  }

  send(method: string, params: Params = {}, sessionId?: string): Promise<Answer> {
    if (this.#closed) return Promise.reject(new Error(`The window's process has ended (${method}).`))
    const id = ++this.#lastId
    const answer = new Promise<Answer>((resolve, reject) => this.#waiting.set(id, { resolve, reject, method }))
    // JSON writes a zero character inside a string as an escape, so the raw one can only mean the
    // end. An undefined `sessionId` is left out of the text.
    this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return answer
  }

  #read(chunk: Buffer): void {
    let start = 0
    // A chunk may hold several messages or part of one: with `{"id":1}`, a zero byte and `{"id`,
    // `end` is 8, `start` becomes 9, and the last 4 bytes wait in `#parts`.
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end)
      // Joined as bytes before decoding, since a chunk may end in the middle of a character.
      const text = this.#parts.length > 0 ? Buffer.concat([...this.#parts, last]).toString() : last.toString()
      this.#parts = []
      start = end + 1
      this.#take(JSON.parse(text))
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }

  #take(message: Message): void {
    if (message.id === undefined) {
      this.#onEvent(message.method!, message.params, message.sessionId)
      return
    }
    const waiting = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`))
    else waiting?.resolve(message.result)
  }

  #close(): void {
    if (this.#closed) return
    this.#closed = true
    // No answer can come any more, so callers would otherwise wait forever.
    for (const { reject, method } of this.#waiting.values())
      reject(new Error(`The window's process has ended (${method}).`))
    this.#waiting.clear()
  }
}
