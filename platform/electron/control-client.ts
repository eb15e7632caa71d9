// A test's end of the control socket.
import { connect, type Socket } from 'node:net'
import { createInterface } from 'node:readline'
import type { Command } from './control-server.ts'
import type { Note } from './controls.ts'

export class Controls {
  #socket: Socket
  #answers: AsyncIterator<string>

  private constructor(socket: Socket) {
    this.#socket = socket
    this.#answers = createInterface(socket)[Symbol.asyncIterator]()
  }

  /** Connects to the application once it is ready, at the latest after `limitMs`. */
  static async connect(path: string, limitMs = 15_000): Promise<Controls> {
    for (const until = Date.now() + limitMs; ; await new Promise(resolve => setTimeout(resolve, 25))) {
      const socket = connect(path)
      const connected = await new Promise<boolean>(resolve => {
        socket.once('connect', () => resolve(true)).once('error', () => resolve(false))
      })
      if (connected) return new Controls(socket.on('error', () => {}))
      if (Date.now() > until) throw new Error(`No application listens at ${path}.`)
    }
  }

  /** Carries out one control; calls go one after the other. */
  async send(command: Command): Promise<unknown> {
    this.#socket.write(`${JSON.stringify(command)}\n`)
    const { value, done } = await this.#answers.next()
    if (done) throw new Error('The application has ended.')
    const answer = JSON.parse(value) as { ok: boolean; value?: unknown; error?: string }
    if (!answer.ok) throw new Error(answer.error)
    return answer.value
  }

  /** What was opened, notified, boxed or asked since the last call. */
  noted = () => this.send({ command: 'noted' }) as Promise<Note[]>

  close(): void {
    this.#socket.destroy()
  }
}
