// The real program in a home of its own, and a client that speaks plain frames with it.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { onTestFinished } from 'vitest'
import { WebSocket } from 'ws'
import { temporaryFolder } from '../temporary-folder.fixture.ts'
import { builtRuntime } from './pins.ts'
import { CLIENT_KEY, type Json, type Scope } from './protocol/frames.ts'
import type { Request } from './protocol/requests.ts'

type Frame = Json & { type: string; request_id?: string }
/** Those of the protocol, and the many that are known by name alone. */
type RequestType = Request['type'] | (string & {})
export const program = join(builtRuntime, 'letta.js')
const TOKEN = 'a1'.repeat(32)
const ANSWER_MS = 45_000

const environment = (home: string, env: NodeJS.ProcessEnv = {}): NodeJS.ProcessEnv => ({
  PATH: process.env.PATH,
  NODE_COMPILE_CACHE: process.env.NODE_COMPILE_CACHE,
  HOME: home,
  BUILT_IN_SCRIPTS: '1',
  ...env,
})

/** Runs one of the program's commands; what it prints may be watched as it comes. */
export function start(home: string, args: string[], env?: NodeJS.ProcessEnv): ChildProcess {
  const child = spawn(process.execPath, [program, ...args], {
    env: environment(home, env),
    stdio: ['pipe', 'pipe', 'pipe', 'ipc'],
  })
  onTestFinished(async () => {
    if (child.exitCode === null && child.signalCode === null) {
      child.kill('SIGKILL')
      await once(child, 'exit')
    }
  })
  return child
}

export class TestServer {
  readonly home: string
  readonly child: ChildProcess
  readonly url: string
  readonly token = TOKEN

  private constructor(home: string, child: ChildProcess, url: string) {
    this.home = home
    this.child = child
    this.url = url
  }

  static async start({
    home = temporaryFolder(),
    env,
    backend = 'local',
    spawned,
  }: {
    home?: string
    env?: NodeJS.ProcessEnv
    backend?: string
    /** Sees the process before it says anything. */
    spawned?: (child: ChildProcess) => void
  } = {}) {
    mkdirSync(join(home, 'auth'), { recursive: true })
    const tokenFile = join(home, 'auth', 'token')
    writeFileSync(tokenFile, TOKEN)
    const args = [
      '--backend',
      backend,
      'server',
      '--listen',
      'ws://127.0.0.1:0',
      '--ws-auth',
      'capability-token',
      '--ws-token-file',
      tokenFile,
    ]
    const child = start(home, args, env)
    spawned?.(child)
    let errors = ''
    child.stderr!.on('data', data => {
      errors += data
    })
    for await (const line of createInterface({ input: child.stdout! })) {
      const url = /^Listening on\s+(ws:\/\/\S+)$/.exec(line)?.[1]
      if (!url) continue
      rmSync(join(home, 'auth'), { recursive: true })
      return new TestServer(home, child, url)
    }
    throw new Error(`The runtime ended: ${errors}`)
  }

  async end(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    const exited = once(this.child, 'exit')
    this.child.kill(signal)
    await exited
  }

  /** `clientKey` tells whose client it is, on a server for several people. */
  async connect(token = TOKEN, clientKey = ''): Promise<TestClient> {
    const headers = { Authorization: `Bearer ${token}`, ...(clientKey && { [CLIENT_KEY]: clientKey }) }
    const socket = new WebSocket(this.url, { headers })
    await once(socket, 'open')
    const folder = join(this.home, 'garden')
    mkdirSync(folder, { recursive: true })
    return new TestClient(socket, folder)
  }
}

export class TestClient {
  readonly frames: Frame[] = []
  readonly socket: WebSocket
  /** Where chats work that name no other; without it, in the person's home. */
  folder: string
  private readonly waiting = new Set<() => void>()
  private count = 0

  constructor(socket: WebSocket, folder = '') {
    this.socket = socket
    this.folder = folder
    socket.on('message', data => {
      this.frames.push(JSON.parse(String(data)))
      for (const look of this.waiting) look()
    })
    onTestFinished(() => socket.terminate())
  }

  send(type: RequestType, fields: object = {}): string {
    const request_id = `${type}-${++this.count}`
    this.socket.send(JSON.stringify({ type, request_id, ...fields }))
    return request_id
  }

  /** The reply, whatever its success. */
  async ask(type: RequestType, fields: object = {}): Promise<Frame> {
    const id = this.send(type, fields)
    return await this.frame(frame => frame.type === `${type}_response` && frame.request_id === id)
  }

  // biome-ignore lint/suspicious/noExplicitAny: a test looks into whatever comes
  async request(type: RequestType, fields: object = {}): Promise<any> {
    const reply = await this.ask(type, fields)
    if (reply.success !== true) throw new Error(String(reply.error ?? reply.output))
    return reply
  }

  /** The first frame that fits, from `from` on; one that has come already counts. */
  async frame(fits: (frame: Frame) => boolean, from = 0): Promise<Frame> {
    const { promise, resolve, reject } = Promise.withResolvers<Frame>()
    let seen = from
    const look = () => {
      while (seen < this.frames.length) {
        const frame = this.frames[seen++]!
        if (fits(frame)) return resolve(frame)
      }
    }
    const timer = setTimeout(
      () =>
        reject(
          new Error(
            `No such frame came. The last were:\n${this.frames
              .slice(-8)
              .map(frame => JSON.stringify(frame))
              .join('\n')}`,
          ),
        ),
      ANSWER_MS,
    )
    this.waiting.add(look)
    look()
    return await promise.finally(() => {
      clearTimeout(timer)
      this.waiting.delete(look)
    })
  }

  /** A new agent with the built-in model, and its main chat with a session. */
  async newChat(fields: object = {}): Promise<Scope> {
    const { agent } = await this.request('agent_create', { body: { name: 'Wren', model: 'built-in/companion' } })
    return await this.open({ agent_id: agent.id, conversation_id: 'default' }, fields)
  }

  async open(chat: Scope, fields: object = {}): Promise<Scope> {
    return (await this.request('runtime_start', { ...chat, mode: 'standard', cwd: this.folder, ...fields })).runtime
  }

  /** Sends a message and waits for the end of its reply. Gives the frames since. */
  async say(runtime: Scope, content: unknown, otid = `otid-${++this.count}`): Promise<Frame[]> {
    const from = this.frames.length
    await this.request('input', { runtime, payload: { kind: 'message', content, otid } })
    await this.frame(frame => frame.type === 'turn_finished' && (frame.otids as string[]).includes(otid), from)
    return this.frames.slice(from)
  }

  history = async ({ agent_id, conversation_id }: Scope, query: object = {}) =>
    (
      await this.request('conversation_messages_list', {
        conversation_id,
        query: { agent_id, limit: 1_000, order: 'asc', ...query },
      })
    ).messages
}

/** The text that a turn streamed, its pieces joined. */
export const textOf = (frames: Frame[], type = 'assistant_message'): string =>
  frames
    .map(frame => (frame.type === 'stream_delta' ? (frame.delta as Json) : {}))
    .filter(delta => delta.message_type === type)
    .map(delta => delta.content ?? delta.reasoning)
    .join('')
