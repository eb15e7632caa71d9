// The server: one WebSocket address for every client on this computer.
import { createHash, timingSafeEqual } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import type { CommandLine } from '../command-line.ts'
import { Faults } from '../faults.ts'
import { CLIENT_KEY } from '../protocol/frames.ts'
import { endWhenLeftAlone } from '../system/left-alone.ts'
import { Service } from './service.ts'

/** An `import` reads all that the module exports, and with it loads what `fetch` is made of: a third of a start. */
const { createServer } = process.getBuiltinModule('node:http')

const MAX_FRAME = 256 * 1024 * 1024
/** What fell due while nothing ran waits for the application: it tells the person only of what it has heard. */
const LISTENERS_COME_WITHIN_MS = 4_000

export async function runServer({ backend, options }: CommandLine, env: NodeJS.ProcessEnv): Promise<void> {
  const token = options['ws-token-file'] ? readFileSync(options['ws-token-file'], 'utf8').trim() : null
  if (options['ws-auth'] && !token) throw new Error('--ws-auth needs --ws-token-file.')
  const atStart = new Faults(env.LETTA_FAULTS)
  const exit = atStart.take('start', 'exit')
  if (exit !== undefined) process.exit(Number(exit || 1))

  const service = await Service.open(backend, env)
  const receive = (socket: WebSocket, request: IncomingMessage) => {
    const line = {
      isOpen: () => socket.readyState === socket.OPEN,
      send: (text: string) => socket.send(text),
      drop: () => socket.terminate(),
    }
    const client = service.accept(line, clientOf(request))
    socket.on('message', data => client.frame(String(data)))
    socket.on('close', client.closed)
    socket.on('error', () => {}) // A close follows.
  }
  const http = createServer((_request, response) => response.writeHead(426).end('This is a WebSocket address.'))
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME })
  http.on('upgrade', (request, socket, head) => {
    socket.on('error', () => {}) // A caller that has gone needs no refusal.
    // A page in a browser names where it comes from; none has any business here, token or not.
    const fromPage = /^https?:/i.test(request.headers.origin ?? '')
    if (fromPage || !isAllowed(request.headers.authorization, token)) {
      socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\nContent-Length: 0\r\n\r\n')
      return
    }
    sockets.handleUpgrade(request, socket, head, receive)
  })
  const { hostname, port } = new URL(options.listen || 'ws://127.0.0.1:0')
  http.listen(Number(port), hostname.replace(/^\[(.*)\]$/, '$1'))
  await new Promise<void>((resolve, reject) => http.once('listening', resolve).once('error', reject))
  service.endWithProcess(() => http.close())
  // On another port somebody may still find it.
  if (port === '0') endWhenLeftAlone()
  setTimeout(service.scheduler.look, LISTENERS_COME_WITHIN_MS)

  if (atStart.take('start', 'silent') === undefined) {
    console.log(`Listening on ws://${hostname}:${(http.address() as AddressInfo).port}`)
  }
  const later = atStart.take('start', 'exit-after')?.split(/\s+/).map(Number)
  if (later) setTimeout(() => process.exit(later[1] ?? 1), later[0])
}

/** Schedules are kept with it, and whoever reads them mustn't be able to pass for that client. */
function clientOf({ headers }: IncomingMessage): string {
  const key = headers[CLIENT_KEY]
  return typeof key === 'string' && key !== '' ? createHash('sha256').update(key).digest('hex') : ''
}

function isAllowed(header: string | undefined, token: string | null): boolean {
  if (token === null) return true
  const [given, wanted] = [header ?? '', `Bearer ${token}`].map(text => Buffer.from(text))
  return given!.length === wanted!.length && timingSafeEqual(given!, wanted!)
}
