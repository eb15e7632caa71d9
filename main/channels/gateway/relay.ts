// The gateway's road to the runtime. It gets a secret address of its own, and never learns the runtime's token.
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type RawData, WebSocket, WebSocketServer } from 'ws'
import type { RuntimeEndpoint } from '../../runtime/runtime-manager.ts'
import { isOwnConnection } from '../../system/programs/own-connection.ts'

export interface Relay {
  url: string
  /** Ends every connection too. */
  close(): void
}

export async function startRelay(target: RuntimeEndpoint): Promise<Relay> {
  // 24 random bytes give 48 hex characters, new for each relay.
  const path = `/${randomBytes(24).toString('hex')}`
  const server = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    // The address stands on the gateway's command line, which every user of the computer can read.
    verifyClient: ({ req }: { req: IncomingMessage }, answer: (isTaken: boolean) => void) => {
      if (req.url !== path) return answer(false)
      void isOwnConnection(req.socket).then(isOwn => {
        if (!isOwn) console.warn('[channels] A connection that isn’t of this user was refused.')
        answer(isOwn)
      })
    },
  })
  server.on('connection', gateway => join(gateway, target))
  // An error before listening, such as a failed bind, rejects here and fails startRelay. The
  // handler below is for later errors, which would otherwise be thrown as unhandled events.
  await once(server, 'listening')
  server.on('error', error => console.warn(`[channels] ${error.message}`))
  return {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}${path}`,
    close() {
      // Closing the server leaves open connections alone, so they are ended first; their close
      // events then end the runtime sides through cut.
      for (const gateway of server.clients) gateway.terminate()
      server.close()
    },
  }
}

function join(gateway: WebSocket, { url, token }: RuntimeEndpoint): void {
  const runtime = new WebSocket(url, { headers: { Authorization: `Bearer ${token}` } })
  // Messages that arrive while the runtime is still connecting wait here in order, since send
  // throws in that state.
  const held: [RawData, boolean][] = []
  gateway.on('message', (data, binary) => {
    // The binary flag is passed on because text arrives as a buffer too, and would otherwise leave
    // as a binary message.
    if (runtime.readyState === WebSocket.CONNECTING) held.push([data, binary])
    else runtime.send(data, { binary })
  })
  runtime.on('open', () => {
    for (const [data, binary] of held.splice(0)) runtime.send(data, { binary })
  })
  runtime.on('message', (data, binary) => {
    if (gateway.readyState === WebSocket.OPEN) gateway.send(data, { binary })
  })
  const cut = () => {
    gateway.terminate()
    runtime.terminate()
  }
  // Either side's end or error ends both, so no half of a pair stays open.
  for (const socket of [gateway, runtime]) socket.on('close', cut).on('error', cut)
}
