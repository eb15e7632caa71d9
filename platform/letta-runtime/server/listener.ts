// The computer listener: offers this computer to the account and serves the sessions that come over that connection.
//
// COMPUTER_LISTENER_FAULT holds failures on demand, as `faults.ts` reads them:
//
//   start exit 3                  ends while it starts          start error No licence     says so, and stays offline
//   start exit-after 61000 1      ends a minute after that      stop ignore                a polite signal does nothing
//   abort never                   a stop is neither done nor confirmed
import { fstatSync } from 'node:fs'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { messageOf } from '../../../ground/message-of.ts'
import type { CommandLine } from '../command-line.ts'
import { Faults } from '../faults.ts'
import { accountAccess } from '../open-store.ts'
import { Service } from './service.ts'
import { VERSION } from './version.ts'

type State = 'connected' | 'idle' | 'working' | 'reconnecting' | 'error'
type Client = ReturnType<Service['accept']>

const FIRST_WAIT_MS = 1_000
const LONGEST_WAIT_MS = 30_000
const SILENCE_MS = 45_000

/** Trying again won't help by itself. */
class Refused extends Error {}

export async function runListener({ options }: CommandLine, env: NodeJS.ProcessEnv): Promise<void> {
  const account = accountAccess('api', env)!
  const faults = env.COMPUTER_LISTENER_FAULT
  const atStart = new Faults(faults)
  const exit = atStart.take('start', 'exit')
  if (exit !== undefined) process.exit(Number(exit || 1))
  const service = await Service.open('api', { ...env, LETTA_FAULTS: faults ?? env.LETTA_FAULTS })
  const { runtime, chats } = service
  let told: State | null = null
  const tell = (state: State) => {
    if (state === told) return
    told = state
    if (options['lifecycle-output'] === 'jsonl') console.log(JSON.stringify({ lettaLifecycleProtocol: 1, state }))
  }
  let socket: WebSocket | null = null
  let isWorking = false
  service.endWithProcess(() => socket?.close())
  chats.onActivity = working => {
    isWorking = working
    if (socket?.readyState === WebSocket.OPEN) tell(working ? 'working' : 'idle')
  }
  endWithInput()
  const later = atStart.take('start', 'exit-after')?.split(/\s+/).map(Number)
  if (later) setTimeout(() => process.exit(later[1] ?? 1), later[0])

  for (let failures = 0; ; failures++) {
    let state: State = 'reconnecting'
    try {
      const fault = atStart.take('start', 'error')
      if (fault !== undefined) throw new Refused(fault)
      const token = await account.token()
      const opened = new WebSocket(`${account.baseUrl.replace(/^http/i, 'ws')}/v1/environments/listen`, {
        headers: { Authorization: `Bearer ${token}` },
      })
      socket = opened
      await serveOver(opened, service, options['computer-name'] || runtime.connection.name, () => {
        failures = 0
        tell(isWorking ? 'working' : 'connected')
      })
    } catch (error) {
      console.error(messageOf(error))
      // It goes on trying all the same: a renewed token may be on its way.
      if (error instanceof Refused) state = 'error'
    }
    tell(state)
    await wait(Math.min(FIRST_WAIT_MS * 2 ** failures, LONGEST_WAIT_MS))
  }
}

/** The application holds the other end of the input, however it ends. A sandbox has no pipes, and lives on. */
function endWithInput(): void {
  const input = fstatSync(0)
  if (!input.isFIFO() && !input.isSocket()) return
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  // Not a signal: on Windows that would end the process before it has stored anything.
  process.stdin.on('close', () => process.emit('SIGTERM', 'SIGTERM')).resume()
}

/** Until the connection ends. */
async function serveOver(socket: WebSocket, service: Service, name: string, online: () => void): Promise<void> {
  const { connection, defaultCwd } = service.runtime
  const clients = new Map<string, Client>()
  const send = (frame: object) => socket.send(JSON.stringify(frame))
  const serve = (session: string) => {
    const isOpen = () => clients.has(session) && socket.readyState === socket.OPEN
    const drop = () => {
      clients.get(session)?.closed()
      clients.delete(session)
      send({ type: 'session_closed', session })
    }
    const line = { isOpen, send: (frame: string) => send({ type: 'session_frame', session, frame }), drop }
    clients.set(session, service.accept(line, session, true))
  }
  const { promise: ended, resolve, reject } = Promise.withResolvers<void>()
  socket.on('error', error => {
    const isRefused = /^Unexpected server response: 40[13]/.test(error.message)
    reject(isRefused ? new Refused('The account refused the sign-in or API key of this computer.') : error)
  })
  socket.on('close', () => resolve())
  socket.on('open', () =>
    send({ type: 'register', device_id: connection.deviceId, name, working_directory: defaultCwd, version: VERSION }),
  )
  socket.on('message', data => {
    const { type, session, frame, connection_id } = JSON.parse(String(data))
    if (type === 'registered') {
      connection.id = connection_id
      connection.name = name
      online()
    } else if (type === 'session_opened') serve(session)
    else if (type === 'session_frame') clients.get(session)?.frame(frame)
    else if (type === 'session_closed') {
      clients.get(session)?.closed()
      clients.delete(session)
    }
  })
  // A network that goes away closes nothing: only an answer proves that the other side is there.
  let heard = true
  socket.on('pong', () => {
    heard = true
  })
  const watch = setInterval(() => {
    if (!heard) return socket.terminate()
    heard = false
    if (socket.readyState === socket.OPEN) socket.ping()
  }, SILENCE_MS)
  try {
    await ended
  } finally {
    clearInterval(watch)
    for (const client of clients.values()) client.closed()
  }
}
