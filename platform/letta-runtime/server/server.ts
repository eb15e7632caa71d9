// The server: one WebSocket address for every client.
import { randomUUID, timingSafeEqual } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as wait } from 'node:timers/promises'
import { type WebSocket, WebSocketServer } from 'ws'
import type { CommandLine } from '../command-line.ts'
import { commandRequests } from '../commands/commands.ts'
import { accountAccess, localFolder, openStore, stateFolder } from '../open-store.ts'
import { Runtime } from '../runtime.ts'
import { Scheduler } from '../schedules/scheduler.ts'
import { running as runningCommands } from '../tools/shell.ts'
import { Connection } from './audience.ts'
import { Faults } from './faults.ts'
import { memoryRequests } from './memory-requests.ts'
import { providerRequests } from './provider-requests.ts'
import { type Frame, serve } from './requests.ts'
import { sessionRequests } from './session-requests.ts'
import { storeRequests } from './store-requests.ts'

/** A polite end is over within 2 s; what hasn't ended by then is left. */
const END_WITHIN_MS = 1_500
const MAX_FRAME = 256 * 1024 * 1024

export async function runServer({ backend, options }: CommandLine, env: NodeJS.ProcessEnv): Promise<void> {
  const faults = new Faults(env.LETTA_FAULTS)
  const log = (line: string) => console.error(line)
  const token = options['ws-token-file'] ? readFileSync(options['ws-token-file'], 'utf8').trim() : null
  if (options['ws-auth'] && !token) throw new Error('--ws-auth needs --ws-token-file.')
  const exit = faults.take('start', 'exit')
  if (exit !== undefined) process.exit(Number(exit || 1))

  const account = accountAccess(backend, env)
  /** One for each start: chats that run here are known by it. */
  const connectionId = `app-server-${randomUUID()}`
  const store = openStore({ account, env, owner: true, connectionId, log })
  const place = account?.baseUrl ?? localFolder(env)
  const runtime = new Runtime(store, { stateFolder: stateFolder(), place, connectionId, account, env, log })
  await runtime.openTurns.closeOff(store, log)
  await runtime.connections.refresh().catch(error => log(`The provider connections can't be read: ${error.message}`))
  await runtime.mods.load()
  const scheduler = new Scheduler(runtime, env.LETTA_CRON_SCHEDULER_SCOPE ?? (backend === 'api' ? 'cloud' : 'local'))
  const endWatch = store.watchMemory((agent_id, affected_paths) =>
    runtime.audience.broadcast({ type: 'memory_updated', agent_id, affected_paths }),
  )

  const handlers = {
    ...sessionRequests,
    ...storeRequests,
    ...memoryRequests,
    ...providerRequests,
    ...commandRequests,
    ...scheduler.requests,
  }
  const receive = (socket: WebSocket) => {
    const connection = new Connection(socket)
    runtime.audience.connections.add(connection)
    socket.on('close', () => {
      runtime.audience.connections.delete(connection)
      runtime.disconnected(connection)
    })
    socket.on('error', () => {}) // A close follows.
    socket.on('message', data => {
      const frame = readFrame(String(data))
      if (frame) void serve(handlers, { runtime, connection, frame, faults })
    })
  }

  const http = createServer((_request, response) => response.writeHead(426).end('This is a WebSocket address.'))
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME })
  http.on('upgrade', (request, socket, head) => {
    // A page in a browser names where it comes from; none has any business here, token or not.
    const fromPage = /^https?:/i.test(request.headers.origin ?? '')
    if (fromPage || !isAllowed(request.headers.authorization, token)) {
      socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\nContent-Length: 0\r\n\r\n')
      return
    }
    sockets.handleUpgrade(request, socket, head, receive)
  })
  const { hostname, port } = new URL(options.listen || 'ws://127.0.0.1:0')
  http.listen(Number(port), hostname)
  await new Promise<void>((resolve, reject) => http.once('listening', resolve).once('error', reject))

  let ending = false
  const end = async () => {
    if (faults.take('stop', 'ignore') !== undefined || ending) return
    ending = true
    http.close()
    endWatch()
    const work = async () => {
      await Promise.all([runtime.stop(), scheduler.stop()])
      await store.close()
    }
    await Promise.race([work().catch(error => log(`The end was not clean: ${error.message}`)), wait(END_WITHIN_MS)])
    for (const stop of runningCommands) stop()
    process.exit(0)
  }
  process.on('SIGTERM', end)
  process.on('SIGINT', end)
  process.on('SIGHUP', end)

  void scheduler.look()
  if (faults.take('start', 'silent') === undefined) {
    console.log(`Listening on ws://${hostname}:${(http.address() as AddressInfo).port}`)
  }
  const later = faults.take('start', 'exit-after')?.split(/\s+/).map(Number)
  if (later) setTimeout(() => process.exit(later[1] ?? 1), later[0])
}

function isAllowed(header: string | undefined, token: string | null): boolean {
  if (token === null) return true
  const [given, wanted] = [header ?? '', `Bearer ${token}`].map(text => Buffer.from(text))
  return given!.length === wanted!.length && timingSafeEqual(given!, wanted!)
}

function readFrame(text: string): Frame | null {
  try {
    const frame = JSON.parse(text)
    return typeof frame?.type === 'string' ? frame : null
  } catch {
    return null
  }
}
