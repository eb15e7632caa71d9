import { setTimeout as wait } from 'node:timers/promises'
import type { PushedFrame } from '../letta-runtime/protocol/pushed-frames.ts'
import type { Request } from '../letta-runtime/protocol/requests.ts'
import { type BodyOf, Connection } from './connection.ts'
import type { AppServerOptions, Frame, RuntimeScope, ToolsFor } from './contract.ts'
import { LettaError } from './errors.ts'
import { LentTools } from './lent-tools.ts'

const REOPEN_MS = 1000
/** So long a result waits for a lost server. */
const REPORTS_WITHIN_MS = 10 * 60_000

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
  readonly #lentTools: LentTools
  #connection: Connection | undefined
  #closed = false
  #isLeft = false

  /** `options` are read when the socket is opened, where they may fail. */
  constructor(options: () => AppServerOptions, toolsFor?: ToolsFor) {
    this.#options = options
    this.#lentTools = new LentTools(toolsFor, this)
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

  report(frame: Frame): void {
    void this.#report(frame)
  }

  async #report(frame: Frame): Promise<void> {
    const end = performance.now() + REPORTS_WITHIN_MS
    while (!this.#closed || this.#isLeft) {
      try {
        if (!this.#isLeft) return (await this.connect()).send(frame)
        const connection = await Connection.open(this.#options())
        connection.send(frame)
        return await connection.close()
      } catch {
        if (performance.now() > end) return
        await wait(REOPEN_MS, undefined, { ref: false })
      }
    }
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

  async close({ mayReturn = false } = {}): Promise<void> {
    this.#closed = true
    this.#isLeft = mayReturn
    if (!mayReturn) this.#lentTools.close()
    await this.#connection?.close()
  }

  #open(): Connection {
    const connection = new Connection(this.#options())
    connection.onMessage(frame => this.#route(frame as unknown as PushedFrame, connection))
    if (this.#lentTools.lends) this.#offerTools(connection)
    return connection
  }

  /** The runtime turns to this socket, so a lost one is replaced before somebody here needs it. */
  #offerTools(connection: Connection): void {
    connection.onDisconnect(() => {
      setTimeout(() => this.#closed || this.connect().catch(() => {}), REOPEN_MS).unref()
    })
    // An older server doesn't know the request, and asks for no tools.
    connection.opened.then(() => connection.ask('lend_tools', {})).catch(() => {})
  }

  #route(frame: PushedFrame, connection: Connection): void {
    if (!('runtime' in frame)) return
    const listeners = this.#listeners.get(chatOf(frame.runtime)) ?? []
    if (listeners.some(listener => listener.receive(frame))) return
    if (frame.type === 'tools_wanted') void this.#lentTools.give(frame, connection)
    else if (frame.type === 'external_tool_call') void this.#lentTools.call(frame, connection)
    else if (frame.type === 'external_tool_cancel') this.#lentTools.cancel(frame.request_id)
  }
}
