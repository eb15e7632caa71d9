// Who is connected, and who hears what: a socket gets the frames of the chats that it has named.
import type { WebSocket } from 'ws'
import type { PushedFrame, Scope } from '../protocol.ts'

export const scopeKey = (scope: Scope) => `${scope.agent_id}\n${scope.conversation_id}`

export class Connection {
  private readonly socket: WebSocket
  private readonly scopes = new Set<string>()
  private readonly observed = new Set<string>()

  constructor(socket: WebSocket) {
    this.socket = socket
  }

  get open(): boolean {
    return this.socket.readyState === this.socket.OPEN
  }

  send(frame: object): void {
    if (this.open) this.socket.send(JSON.stringify(frame))
  }

  listen(scope: Scope, asObserver = false): void {
    this.scopes.add(scopeKey(scope))
    if (asObserver) this.observed.add(scopeKey(scope))
  }

  hears = (scope: Scope) => this.scopes.has(scopeKey(scope))
  observes = (scope: Scope) => this.observed.has(scopeKey(scope))

  drop(): void {
    this.socket.terminate()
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
