// The connection of a computer that runs turns for the account. Every session on that computer goes through it:
// the frames of the runtime's protocol, unchanged and in order, each with the session that it belongs to.
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'

export type Ears = { frame(text: string): void; closed(): void }
export type Session = { send(text: string): void; close(): void }

type LinkFrame =
  | { type: 'session_opened' | 'session_closed'; session: string }
  | { type: 'session_frame'; session: string; frame: string }

export class ListenerLink {
  readonly connectionId = `conn-${randomUUID()}`
  #socket: WebSocket
  #sessions = new Map<string, Ears>()

  constructor(socket: WebSocket) {
    this.#socket = socket
    socket.on('close', () => {
      const ears = [...this.#sessions.values()]
      this.#sessions.clear()
      for (const ear of ears) ear.closed()
    })
  }

  /** For a frame that the computer sent. */
  receive(frame: LinkFrame): void {
    const ears = this.#sessions.get(frame.session)
    if (frame.type === 'session_frame') ears?.frame(frame.frame)
    if (frame.type !== 'session_closed') return
    this.#sessions.delete(frame.session)
    ears?.closed()
  }

  open(ears: Ears): Session {
    const session = randomUUID()
    this.#sessions.set(session, ears)
    this.#send({ type: 'session_opened', session })
    return {
      send: frame => this.#send({ type: 'session_frame', session, frame }),
      close: () => {
        if (this.#sessions.delete(session)) this.#send({ type: 'session_closed', session })
      },
    }
  }

  end(): void {
    this.#socket.close()
  }

  #send(frame: LinkFrame): void {
    if (this.#socket.readyState === this.#socket.OPEN) this.#socket.send(JSON.stringify(frame))
  }
}
