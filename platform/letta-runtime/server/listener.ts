// The computer listener: offers this computer to the account and serves the sessions that come over that connection.
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import type { CommandLine } from '../command-line.ts'
import { accountAccess } from '../open-store.ts'
import { Service } from './service.ts'
import { VERSION } from './version.ts'

type State = 'connected' | 'idle' | 'working' | 'reconnecting' | 'error'
type Client = ReturnType<Service['accept']>

const FIRST_WAIT_MS = 1_000
const LONGEST_WAIT_MS = 30_000
const SILENCE_MS = 45_000

export async function runListener({ options }: CommandLine, env: NodeJS.ProcessEnv): Promise<void> {
  const account = accountAccess('api', env)!
  const service = await Service.open('api', env)
  const { runtime, chats } = service
  let told: State | null = null
  const tell = (state: State) => {
    if (state === told) return
    told = state
    if (options['lifecycle-output'] === 'jsonl') console.log(JSON.stringify({ lettaLifecycleProtocol: 1, state }))
  }
  let socket: WebSocket | null = null
  service.endWithProcess(() => socket?.close())
  chats.onActivity = working => {
    if (socket?.readyState === WebSocket.OPEN) tell(working ? 'working' : 'idle')
  }

  for (let failures = 0; ; failures++) {
    try {
      const token = await account.token()
      const opened = new WebSocket(`${account.baseUrl.replace(/^http/i, 'ws')}/v1/environments/listen`, {
        headers: { Authorization: `Bearer ${token}` },
      })
      socket = opened
      await serveOver(opened, service, options['computer-name'] || runtime.connection.name, () => {
        failures = 0
        tell('connected')
      })
    } catch (error) {
      console.error(error instanceof Error ? error.message : String(error))
    }
    tell('reconnecting')
    await wait(Math.min(FIRST_WAIT_MS * 2 ** failures, LONGEST_WAIT_MS))
  }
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
    clients.set(
      session,
      service.accept({ isOpen, send: frame => send({ type: 'session_frame', session, frame }), drop }),
    )
  }
  const { promise: ended, resolve, reject } = Promise.withResolvers<void>()
  socket.on('error', reject)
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
