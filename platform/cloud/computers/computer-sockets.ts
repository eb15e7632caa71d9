// The WebSockets of the service: computers that offer themselves, sessions on them, and watchers.
import type { IncomingMessage, Server } from 'node:http'
import { type WebSocket, WebSocketServer } from 'ws'
import { readFrame } from '../../letta-runtime/system/read-frame.ts'
import type { Account } from '../account.ts'
import { HttpError } from '../http/router.ts'
import type { ListenerLink, Session } from './listener-link.ts'

/**
 * 256 MiB. `ws` closes a connection whose message is larger.
 */
const MAX_FRAME_BYTES = 256 * 1024 * 1024

type Welcome = (socket: WebSocket) => void

/** What a socket at this address is for; refuses one that nobody can serve. */
function welcomeOf(account: Account, url: URL): Welcome {
  // The slice drops the empty piece before the leading slash. Decoding comes after the split, so
  // an encoded slash stays inside its part and cannot change how many there are.
  const parts = url.pathname.split('/').slice(1).map(decodeURIComponent)
  if (parts[0] !== 'v1' || parts[1] !== 'environments') throw new HttpError(404, 'Not found')
  // `listen` and `session` directly under `environments` are matched first, because whatever else
  // stands in that place is read as a connection id.
  if (parts[2] === 'listen' && parts.length === 3) return socket => account.computers.welcome(socket)
  if (parts[2] === 'session' && parts.length === 3) return socket => openInSandbox(account, socket)
  const runner = account.computers.connected(parts[2] ?? '')
  if (!runner) throw new HttpError(404, 'Remote environment is offline')
  if (parts[3] === 'session' && parts.length === 4) return socket => relay(socket, async () => runner.link)
  if (parts[3] !== 'status' || parts[4] !== 'ws' || parts.length !== 5) throw new HttpError(404, 'Not found')
  const scope = {
    agent_id: url.searchParams.get('agentId') ?? '',
    conversation_id: url.searchParams.get('conversationId') ?? '',
  }
  // The result is not used. The call stands here so that an error about the conversation is thrown
  // before the upgrade and can still be answered over HTTP.
  account.agents.chat(scope.conversation_id, scope.agent_id)
  const channel = url.searchParams.get('channel') === 'stream' ? 'stream' : 'control'
  return socket => account.statusRelay.join(socket, runner.link, scope, channel)
}

/** The first frame names the conversation, and with it the sandbox. */
const openInSandbox = (account: Account, socket: WebSocket) =>
  relay(socket, async first => {
    const { agent_id, conversation_id } = readFrame(first) ?? {}
    const { record } = account.agents.chat(String(conversation_id), agent_id ? String(agent_id) : null)
    return (await account.runners.sandboxOf(record.agent_id, record.id)).link
  })

/** Passes frames on unchanged and in order; those that come before the computer is known wait. */
function relay(socket: WebSocket, find: (firstFrame: string) => Promise<ListenerLink>): void {
  // Stays undefined until the computer is found, and that is how the message handler tells whether
  // to send or to hold.
  let session: Session | undefined
  const waiting: string[] = []
  socket.on('message', data => {
    const frame = String(data)
    if (session) return session.send(frame)
    waiting.push(frame)
    // Only the first frame starts the search; further ones just join the queue.
    if (waiting.length > 1) return
    find(frame).then(
      link => {
        // The caller may have left during the search. A session opened now would never be closed,
        // since the close event has already passed.
        if (socket.readyState !== socket.OPEN) return
        session = link.open({ frame: text => socket.send(text), closed: () => socket.close() })
        // Runs in one go with the opening of the session, so no new frame can get in ahead of the
        // held ones.
        for (const held of waiting) session.send(held)
      },
      error => socket.close(1011, error.message.slice(0, 100)),
    )
  })
  socket.on('close', () => session?.close())
}

/** `accountOf` refuses a request without a good token. */
export function serveSockets(server: Server, accountOf: (incoming: IncomingMessage) => Account): () => void {
  // With `noServer` the upgrade is handled below, which allows a refusal to go out as an ordinary
  // HTTP response.
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_BYTES })
  server.on('upgrade', (incoming, socket, head) => {
    socket.on('error', () => {}) // A caller that has gone needs no refusal.
    let welcome: Welcome
    try {
      welcome = welcomeOf(accountOf(incoming), new URL(incoming.url ?? '/', 'http://cloud'))
    } catch (error) {
      // Anything other than an `HttpError`, such as the error of `decodeURIComponent` on a broken
      // escape, becomes a plain 400 without its own message.
      const { status, message } = error instanceof HttpError ? error : { status: 400, message: 'Bad request' }
      const body = JSON.stringify({ detail: message })
      // No response object exists during an upgrade, so the answer is written by hand. The length
      // counts bytes, not characters.
      const head = [`HTTP/1.1 ${status} ${message}`, 'Connection: close', `Content-Length: ${Buffer.byteLength(body)}`]
      socket.end(`${head.join('\r\n')}\r\nContent-Type: application/json\r\n\r\n${body}`)
      return
    }
    sockets.handleUpgrade(incoming, socket, head, opened => {
      opened.on('error', () => {}) // A close follows.
      welcome(opened)
    })
  })
  return () => {
    // Cuts the connections without a closing handshake, so that shutting down does not wait for
    // the other side. The HTTP server is left to the caller.
    for (const socket of sockets.clients) socket.terminate()
  }
}
