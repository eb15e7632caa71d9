// Who is connected, and who hears what: a socket gets the frames of the chats that it has named.
import type { Scope } from './protocol/frames.ts'
import type { PushedFrame } from './protocol/pushed-frames.ts'

export const scopeKey = (scope: Scope) => `${scope.agent_id}\n${scope.conversation_id}`

/** What carries a client's frames. */
export interface Line {
  isOpen(): boolean
  send(text: string): void
  drop(): void
}

export class Connection {
  /**
   * The application that it belongs to: all of its sockets have the same, also after a restart. What somebody begins on a
   * server for several people has their tools and their permission mode, and nobody else's. A session of an account says
   * so when it starts; one that doesn't is a client of its own.
   */
  client: string
  readonly isOfAccount: boolean
  private readonly line: Line
  /** Of a session that is being opened: what its client sends meanwhile waits for it. */
  opening: Promise<unknown> = Promise.resolve()
  private readonly scopes = new Set<string>()
  private readonly observed = new Set<string>()

  constructor(line: Line, client = '', isOfAccount = false) {
    this.line = line
    this.client = client
    this.isOfAccount = isOfAccount
  }

  get open(): boolean {
    return this.line.isOpen()
  }

  send(frame: object): void {
    this.sendText(JSON.stringify(frame))
  }

  sendText(text: string): void {
    if (this.open) this.line.send(text)
  }

  listen(scope: Scope, asObserver = false): void {
    this.scopes.add(scopeKey(scope))
    if (asObserver) this.observed.add(scopeKey(scope))
  }

  hears = (scope: Scope) => this.scopes.has(scopeKey(scope))
  observes = (scope: Scope) => this.observed.has(scopeKey(scope))

  drop(): void {
    this.line.drop()
  }
}

export class Audience {
  readonly connections = new Set<Connection>()

  /** To everybody who named the chat. */
  publish(frame: PushedFrame & { runtime: Scope }): void {
    this.tell(frame, connection => connection.hears(frame.runtime))
  }

  /** To the socket that began the work and to the chat's observers; `only` to those of one client. */
  ask(frame: PushedFrame & { runtime: Scope }, asked: Connection | null, only?: string): void {
    const isAsked = (connection: Connection) => connection === asked || connection.observes(frame.runtime)
    this.tell(frame, connection => isAsked(connection) && (only === undefined || only === connection.client))
  }

  broadcast(frame: PushedFrame): void {
    this.tell(frame, () => true)
  }

  /** Streamed pieces are many: each is written as text once, however many hear it. */
  private tell(frame: PushedFrame, hears: (connection: Connection) => boolean): void {
    const listeners = [...this.connections].filter(hears)
    if (listeners.length === 0) return
    const text = JSON.stringify(frame)
    for (const connection of listeners) connection.sendText(text)
  }

  dropAll(): void {
    for (const connection of this.connections) connection.drop()
  }
}
