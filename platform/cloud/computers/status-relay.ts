// What the subagents of a chat on another computer do, for those who only watch: taken from one session on that
// computer and told over two sockets, one for states and one for what is streamed.
import { randomUUID } from 'node:crypto'
import type { WebSocket } from 'ws'
import { readFrame } from '../../letta-runtime/system/read-frame.ts'
import type { ListenerLink, Session } from './listener-link.ts'

export type Channel = 'control' | 'stream'
type Scope = { agent_id: string; conversation_id: string }

class Feed {
  readonly sockets = new Map<WebSocket, Channel>()
  #session: Session
  /** By frame type, over both channels. */
  #counts: Record<string, number> = {}
  #sent = 0

  constructor(link: ListenerLink, scope: Scope, ended: () => void) {
    this.#session = link.open({
      frame: text => this.#pass(text, scope),
      closed: () => {
        for (const socket of this.sockets.keys()) socket.close()
        ended()
      },
    })
    const start = { type: 'runtime_start', request_id: randomUUID(), ...scope }
    this.#session.send(JSON.stringify({ ...start, recover_approvals: false, preserve_skill_sources: true }))
  }

  end(): void {
    this.#session.close()
  }

  #pass(text: string, runtime: Scope): void {
    const frame = readFrame(text)
    const isState = frame?.type === 'update_subagent_state'
    const isStep = frame?.type === 'stream_delta' && typeof frame.subagent_id === 'string'
    if (!frame || (!isState && !isStep)) return
    const type = frame.type as string
    this.#counts[type] = (this.#counts[type] ?? 0) + 1
    const event = { ...frame, runtime, event_seq: this.#counts[type], idempotency_key: randomUUID() }
    for (const [socket, channel] of this.sockets) {
      this.#sent += 1
      if (isState || channel === 'stream') socket.send(JSON.stringify({ ...event, seq: this.#sent }))
    }
  }
}

export class StatusRelay {
  #feeds = new Map<string, Feed>()

  /** Acknowledgements and pings of the watcher need no answer. */
  join(socket: WebSocket, link: ListenerLink, scope: Scope, channel: Channel): void {
    const key = `${link.connectionId} ${scope.agent_id} ${scope.conversation_id}`
    const feed = this.#feeds.get(key) ?? new Feed(link, scope, () => this.#feeds.delete(key))
    this.#feeds.set(key, feed)
    feed.sockets.set(socket, channel)
    socket.on('close', () => {
      feed.sockets.delete(socket)
      if (feed.sockets.size > 0) return
      this.#feeds.delete(key)
      feed.end()
    })
  }
}
