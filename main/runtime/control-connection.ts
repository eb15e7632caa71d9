import { type AppServerClient, type AppServerOptions, type Frame, openAppServerClient } from '#letta-client'
import { textOf } from '../../ground/is-record.ts'
import { type Clock, systemClock } from '../system/clock.ts'

/** Where the control connection goes. */
export interface ControlTarget {
  url: string
  authToken?: string
  /** Tells this application from others on a server of the person's own. */
  clientKey?: string
}

/** An open client with the generation it was opened in: work prepared on it is refused once the target has changed. */
export interface ControlLease {
  client: AppServerClient
  generation: number
}

export type FrameObserver = (frame: Frame) => void
type Body = Record<string, unknown>

const SUPPORTED_PROTOCOL_VERSIONS = [1]

/** Between two attempts to open a connection that is kept open. */
const AGAIN_MS = 1000

const MEMORY_CHANGED = 'The memory connection changed. Refresh again.'

/** The application's second link to the runtime, beside the client that carries the turns: one question at a time. */
export class ControlConnection {
  readonly #openClient: (options: AppServerOptions) => Promise<AppServerClient>
  readonly #clock: Clock
  #target: ControlTarget | null = null
  #connection: Promise<AppServerClient> | null = null
  #generation = 0
  #observers = new Set<FrameObserver>()
  #pushListener: FrameObserver = () => {}
  #openListener: ((client: AppServerClient) => void) | null = null

  constructor(openClient = openAppServerClient, clock = systemClock) {
    this.#openClient = openClient
    this.#clock = clock
  }

  setControlTarget(next: ControlTarget | null): void {
    const former = this.#connection
    this.#target = next
    this.#connection = null
    this.#generation++
    this.#observers.clear()
    former?.then(client => client.close()).catch(() => {})
    this.#keepOpen()
  }

  /** From now on the connection is always open when there is a target. The listener hears of each new client. */
  keepOpen(listener: (client: AppServerClient) => void): void {
    this.#openListener = listener
    this.#keepOpen()
  }

  #keepOpen(): void {
    const target = this.#target
    if (!target || !this.#openListener) return
    this.connect().catch(() => {
      this.#clock.after(AGAIN_MS, () => this.#target === target && this.#keepOpen())
    })
  }

  /** Whether there is a runtime to talk to. */
  get hasTarget(): boolean {
    return this.#target !== null
  }

  /** Rises with every change of the target. */
  controlGeneration(): number {
    return this.#generation
  }

  /** The client that everybody shares, opened when it has to be. */
  connect(): Promise<AppServerClient> {
    if (!this.#target) return Promise.reject(new Error('Not connected to Letta.'))
    if (this.#connection) return this.#connection
    const opening = this.#open(this.#target, () => this.#connection === opening)
    this.#connection = opening
    opening.catch(() => this.#forget(opening))
    return opening
  }

  async withControlClient<T>(work: (lease: ControlLease) => T | Promise<T>): Promise<T> {
    const generation = this.#generation
    const client = await this.connect()
    if (generation !== this.#generation) {
      throw new Error('Tallowmere reconnected while it was opening the connection, so nothing was sent. Try again.')
    }
    return work({ client, generation })
  }

  /** The reply; fails in the runtime's own words when it refused. */
  async request(type: string, body: Body, timeoutMs?: number): Promise<Frame> {
    const reply = await this.requestAllowingFailure(type, body, timeoutMs)
    if (reply.success === false) throw new Error(textOf(reply.error) || textOf(reply.output) || `${type} failed.`)
    return reply
  }

  async requestAllowingFailure(type: string, body: Body, timeoutMs?: number): Promise<Frame> {
    return ask(await this.connect(), type, body, timeoutMs)
  }

  async requestAllowingFailureOn(lease: ControlLease, type: string, body: Body, timeoutMs?: number): Promise<Frame> {
    if (lease.generation !== this.#generation) {
      throw new Error('Tallowmere reconnected, so nothing was sent on the connection this was prepared for. Try again.')
    }
    return ask(lease.client, type, body, timeoutMs)
  }

  /** Every part of a reply that comes in several. The limit is for all of them together. */
  requestChunks(type: string, body: Body, timeoutMs?: number): Promise<Frame[]> {
    return this.withControlClient(lease => this.requestChunksOn(lease, type, body, timeoutMs))
  }

  async requestChunksOn(lease: ControlLease, type: string, body: Body, timeoutMs = 30_000): Promise<Frame[]> {
    const { client } = lease
    const isCurrent = () => lease.generation === this.#generation
    if (!isCurrent()) throw new Error(MEMORY_CHANGED)
    const request_id = client.nextRequestId(type)
    const parts: Frame[] = []
    const { promise, resolve, reject } = Promise.withResolvers<Frame[]>()
    const fail = (message: string) => reject(new Error(message))
    const ends = [
      this.#clock.after(timeoutMs, () => fail(`${type} timed out.`)),
      client.onDisconnect(() => fail(isCurrent() ? 'Lost the connection to Letta.' : MEMORY_CHANGED)),
      client.onMessage(frame => {
        if (frame.type !== `${type}_response` || frame.request_id !== request_id) return
        if (!isCurrent()) return fail(MEMORY_CHANGED)
        if (frame.success === false) return fail(textOf(frame.error) || `${type} failed.`)
        parts.push(frame)
        if (frame.done === true) resolve(parts)
      }),
    ]
    try {
      client.send({ type, request_id, ...body })
      return await promise
    } finally {
      for (const end of ends) end()
    }
  }

  /** Which agents the runtime serves; null when it can't be asked. Fails when it speaks another protocol. */
  async serverBackend(): Promise<'local' | 'api' | null> {
    const info = await this.connect()
      .then(client => client.serverInfo())
      .catch(() => null)
    if (!info) return null
    const { protocol_version: protocol, letta_code_version: version, backend } = info
    if (!SUPPORTED_PROTOCOL_VERSIONS.includes(protocol)) {
      throw new Error(
        `This Letta runtime (letta-code ${version}) speaks protocol ${protocol}, which this version of Tallowmere does not support. Update Tallowmere.`,
      )
    }
    return backend ?? null
  }

  /** Shows an observer every frame of the current target's client, until it's removed or the target changes. */
  observeControlFrames(observer: FrameObserver): () => void {
    this.#observers.add(observer)
    return () => this.#observers.delete(observer)
  }

  /** Hears of every change that the runtime makes to memory files. */
  onControlPush(listener: FrameObserver): void {
    this.#pushListener = listener
  }

  async #open(target: ControlTarget, isCurrent: () => boolean): Promise<AppServerClient> {
    const client = await this.#openClient(target)
    client.onMessage(frame => {
      if (isCurrent()) this.#show(frame)
    })
    client.onDisconnect(() => {
      if (!isCurrent()) return
      this.#connection = null
      if (this.#openListener) this.#clock.after(AGAIN_MS, () => this.#target === target && this.#keepOpen())
    })
    if (isCurrent()) this.#openListener?.(client)
    return client
  }

  #forget(opening: Promise<AppServerClient>): void {
    if (this.#connection === opening) this.#connection = null
  }

  #show(frame: Frame): void {
    if (typeof frame?.type !== 'string') return
    const listeners = frame.type === 'memory_updated' ? [this.#pushListener, ...this.#observers] : [...this.#observers]
    for (const listener of listeners) {
      try {
        listener(frame)
      } catch {
        // One that fails doesn't keep the frame from the others.
      }
    }
  }
}

function ask(client: AppServerClient, type: string, body: Body, timeoutMs?: number): Promise<Frame> {
  const request_id = client.nextRequestId(type)
  const isReply = (frame: Frame) => frame.type === `${type}_response` && frame.request_id === request_id
  return client.request({ type, request_id, ...body }, isReply, timeoutMs ? { timeoutMs } : {})
}
