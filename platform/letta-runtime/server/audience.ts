// Who is connected, and who hears what: a socket gets the frames of the chats that it has named.
import type { PushedFrame, Scope } from '../protocol.ts'

export const scopeKey = (scope: Scope) => `${scope.agent_id}\n${scope.conversation_id}`

/** What carries a client's frames. */
export interface Line {
  isOpen(): boolean
  send(text: string): void
  drop(): void
}

export class Connection {
  private readonly line: Line
  /** Of a session that is being opened: what its client sends meanwhile waits for it. */
  opening: Promise<unknown> = Promise.resolve()
  private readonly scopes = new Set<string>()
  private readonly observed = new Set<string>()

  constructor(line: Line) {
    this.line = line
  }

  get open(): boolean {
    return this.line.isOpen()
  }

  send(frame: object): void {
    if (this.open) this.line.send(JSON.stringify(frame))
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
    for (const connection of this.connections) if (connection.hears(frame.runtime)) connection.send(frame)
  }

  /** To the socket that began the work and to the chat's observers. */
  ask(frame: PushedFrame & { runtime: Scope }, asked: Connection | null): void {
    for (const connection of this.connections) {
      if (connection === asked || connection.observes(frame.runtime)) connection.send(frame)
    }
  }

  broadcast(frame: PushedFrame): void {
    for (const connection of this.connections) connection.send(frame)
  }

  dropAll(): void {
    for (const connection of this.connections) connection.drop()
  }
}
