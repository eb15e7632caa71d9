import type { PushedFrame } from '../letta-runtime/protocol/pushed-frames.ts'
import type { Request } from '../letta-runtime/protocol/requests.ts'
import { type BodyOf, Connection } from './connection.ts'
import type { AppServerOptions, Frame, RuntimeScope } from './contract.ts'
import { LettaError } from './errors.ts'
import { failure, resultFrame } from './tool-result.ts'

/** Who listens to one chat. */
export interface Listener {
  /** Gives whether it took the frame for itself, so that nobody else gets it. */
  receive(frame: PushedFrame): boolean
}

/** A chat's name among the frames: conversations have ids of their own, a main chat goes by its agent's. */
export function chatOf({ agent_id, conversation_id }: RuntimeScope): string {
  return conversation_id === 'default' ? agent_id : conversation_id
}

/**
 * The one socket of a client: opened when first needed, and again after it was lost. Two sockets would bring every
 * frame of a chat twice.
 */
export class Line {
  readonly #options: () => AppServerOptions
  readonly #listeners = new Map<string, Listener[]>()
  #connection: Connection | undefined
  #closed = false

  /** `options` are read when the socket is opened, where they may fail. */
  constructor(options: () => AppServerOptions) {
    this.#options = options
  }

  async connect(): Promise<Connection> {
    if (this.#closed) throw new LettaError('The Letta client is closed.')
    if (!this.#connection?.isAlive) this.#connection = this.#open()
    const connection = this.#connection
    await connection.opened
    return connection
  }

  async ask<T extends Request['type']>(type: T, body: BodyOf<T>): Promise<Frame> {
    const connection = await this.connect()
    return connection.ask(type, body)
  }

  /** Says something that is only worth saying to somebody who is there. */
  tell(frame: Frame): void {
    if (this.#connection?.isOpen) this.#connection.send(frame)
  }

  listen(chat: string, listener: Listener): void {
    // The newest comes first: it is asked first, too.
    this.#listeners.set(chat, [listener, ...(this.#listeners.get(chat) ?? [])])
  }

  /** Gives whether somebody still listens to the chat. */
  leave(chat: string, listener: Listener): boolean {
    const others = this.#listeners.get(chat)?.filter(other => other !== listener) ?? []
    if (others.length > 0) this.#listeners.set(chat, others)
    else this.#listeners.delete(chat)
    return others.length > 0
  }

  async close(): Promise<void> {
    this.#closed = true
    await this.#connection?.close()
  }

  #open(): Connection {
    const connection = new Connection(this.#options())
    connection.onMessage(frame => this.#route(frame as unknown as PushedFrame, connection))
    return connection
  }

  #route(frame: PushedFrame, connection: Connection): void {
    if (!('runtime' in frame)) return
    const listeners = this.#listeners.get(chatOf(frame.runtime)) ?? []
    const taken = listeners.some(listener => listener.receive(frame))
    if (!taken && frame.type === 'external_tool_call') {
      // The runtime would wait for a tool whose session is gone.
      connection.send(resultFrame(frame, failure(`The tool ${frame.tool_name} is no longer available.`)))
    }
  }
}
