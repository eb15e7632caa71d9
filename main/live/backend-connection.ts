// The one connection to the backend: begun, lost, found again and ended here, and nowhere else.
import { setTimeout as wait } from 'node:timers/promises'
import {
  type AgentClient,
  createAgentClient,
  LettaConnectionError,
  type SocketClass,
  type ToolsFor,
} from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { describeError } from '../../bridge/describe-error.ts'
import type { AppEvent } from '../../bridge/events.ts'
import type { ConnectionState } from '../../bridge/records/connection.ts'
import type { ControlConnection, ControlTarget } from '../runtime/control-connection.ts'
import { helperAwareWebSocket } from '../runtime/helper-aware-socket.ts'
import { type OwnedServer, startOwnedServer } from '../runtime/owned-server.ts'
import type { RuntimeEndpoint, RuntimeManager } from '../runtime/runtime-manager.ts'
import { watchServerLine } from '../runtime/server-line.ts'
import type { ConnectionConfig } from '../settings/connection-settings.ts'
import type { Settings } from '../settings/settings-store.ts'
import { lettaCloudApiUrl } from '../settings/sign-in/letta-sign-in.ts'
import type { Clock } from '../system/clock.ts'
import { accessCloud, type CloudLink, localBackend, type RuntimeBackend, type SignInTokens } from './cloud-link.ts'
import { ComputerAccess } from './computer-access.ts'
import { describeConnectionError } from './connection-error.ts'
import {
  endWorkOfConnection,
  endWorkOfLostRuntime,
  leaveWorkAtServer,
  stopWatchingOtherPlaces,
  type Work,
} from './connection-work.ts'
import type { HelperFeed } from './helper-feed.ts'
import type { HigherRooms } from './higher-rooms.ts'

/** When a runtime dies, its sockets close before it is known how it ended. */
const LOSS_NEWS_MS = 1000
/** A server of the person's own, or the network on the way to an account, is looked for as long as it is away. */
const RETURN_MS = [500, 1000, 2000, 5000, 10_000]
const NETWORK_ANSWER_MS = 5000
const RUNTIME_END_MS = 10_000
const CANCELLED = 'The runtime connection was cancelled.'
const CONNECTION_RESTARTED =
  'Tallowmere restarted its connection (a setting changed, or you pressed Reconnect), so this reply was stopped part-way. Send your message again.'
const MOVES_RELEASED =
  "Tallowmere disconnected from Letta, so it is no longer watching this conversation's destination."

type Ready = Extract<ConnectionState, { status: 'ready' }>

interface DisconnectOptions {
  /** This computer stays offered to the account while the connection is rebuilt. */
  preserveComputerAccess?: boolean
  reason?: string
}

export interface ConnectionServices {
  settings: Settings
  clock: Clock
  lettaSignIn: SignInTokens
  runtime: RuntimeManager
  control: ControlConnection
  helpers: HelperFeed
  emit(event: AppEvent): void
  /** First asked when all rooms are made. */
  higherRooms(): HigherRooms
  /** Ruror Oviva's address, when the settings name none. */
  defaultApiUrl?: () => string
}

export class BackendConnection {
  /** While the local runtime is stopped for a recovery. Written by recovery. */
  nativeRecoveryStop = false

  readonly computerAccess: ComputerAccess
  readonly #chats: Work
  readonly #services: ConnectionServices
  readonly #socketClass: SocketClass

  #state: ConnectionState = { status: 'connecting', backend: 'local' }
  #recovering = false
  #client: AgentClient | null = null
  /** Stays while the runtime restarts. */
  #server: OwnedServer | null = null
  #connecting: Promise<AgentClient> | null = null
  #connectionAttempt: AbortController | null = null
  #cloudLink: CloudLink | null = null
  #gatewayBackend: RuntimeBackend = { env: {} }
  /** The account to which this computer was offered. */
  #listenerAccount: string | null = null
  #runtimeGaveUp: string | null = null
  #closingApp = false
  #stopWatchingLine = () => {}
  #cancelReturn = () => {}
  /** How often an absent server was tried again. */
  #returns = 0
  /** The account was tried since its network was last seen to be there. */
  #triedWithNetwork = false

  constructor(chats: Work, services: ConnectionServices) {
    this.#chats = chats
    this.#services = services
    this.#socketClass = helperAwareWebSocket(services.helpers)
    this.computerAccess = new ComputerAccess(services.settings, (...offer) => this.#rooms.setComputerListener(...offer))
  }

  get #rooms(): HigherRooms {
    return this.#services.higherRooms()
  }

  /** Begins the first connect. */
  initRuntime(): void {
    this.#state = { status: 'connecting', backend: this.#config().backend }
    this.ensureClient().catch(() => {})
  }

  getConnection(): ConnectionState {
    return this.#recovering ? { ...this.#state, recovering: true } : this.#state
  }

  /** While a recovery refuses every change, the window keeps what is to be sent. */
  setRecovering(recovering: boolean): void {
    this.#recovering = recovering
    this.#services.emit({ type: 'connection', state: this.getConnection() })
  }

  setConnection(next: ConnectionState): void {
    const { backend, status } = next
    if (status === 'error') console.log(`[tallowmere] connection ${backend}: ${status} (${next.error})`)
    else if (status !== this.#state.status) console.log(`[tallowmere] connection ${backend}: ${status}`)
    this.#state = next
    this.#services.emit({ type: 'connection', state: this.getConnection() })
  }

  /** The runtime that this application started, also while it restarts; null with a server of the person's own. */
  get server(): OwnedServer | null {
    return this.#server
  }

  /** For work that must begin now or not at all; everybody else asks `ensureClient`. */
  get client(): AgentClient | null {
    return this.#client
  }

  /** The way to Ruror Oviva; null on any other backend. */
  get cloudLink(): CloudLink | null {
    return this.#cloudLink
  }

  /** The client of the one connection, which is begun when there is none. */
  async ensureClient(): Promise<AgentClient> {
    if (this.nativeRecoveryStop) {
      throw new Error('The local runtime is stopped briefly for verified recovery publication.')
    }
    if (this.#closingApp) throw new Error('Tallowmere is closing.')
    if (this.#client) return this.#client
    if (this.#server) {
      throw new Error(
        this.#runtimeGaveUp
          ? `${this.#runtimeGaveUp} Press Reconnect to start it again.`
          : 'The Letta runtime is restarting. Try again in a moment.',
      )
    }
    return (this.#connecting ??= this.#beginConnect())
  }

  #beginConnect(): Promise<AgentClient> {
    const attempt = new AbortController()
    this.#connectionAttempt = attempt
    const connecting = this.#connect(attempt.signal).finally(() => {
      if (this.#connecting === connecting) this.#connecting = null
    })
    return connecting
  }

  async #connect(cancelled: AbortSignal): Promise<AgentClient> {
    const config = this.#config()
    const { backend } = config
    const account = this.#account()
    let client: AgentClient | null = null
    let server: OwnedServer | null = null
    let lostBecause: string | null = null
    const loss = Promise.withResolvers<void>()
    const closeClient = () => void client?.close().catch(() => {})
    const stopIfOver = () => {
      cancelled.throwIfAborted()
      if (lostBecause !== null) throw new Error(lostBecause)
    }
    // Who reads why there is no connection isn't disturbed by each new try.
    if (this.#returns === 0 || this.#state.status !== 'error') this.setConnection({ status: 'connecting', backend })
    cancelled.addEventListener('abort', closeClient)
    try {
      let detail: string
      if (backend === 'remote') {
        if (!config.serverUrl) throw new Error('Add your Letta server URL in Settings.')
        client = this.#clientAt(this.#ownServer(config), this.#toolsFor)
        detail = config.serverUrl
      } else {
        server = await this.#startRuntime(config, cancelled)
        // From here on a loss ends this connect at once, instead of leaving it to a runtime that comes back.
        server.onLost(reason => {
          lostBecause = reason
          loss.resolve()
          closeClient()
        })
        stopIfOver()
        this.#rooms.clearQuarantineForNewRuntime(this.#identityOf(config))
        client = this.#clientAt(targetAt(server.endpoint.url, server.endpoint.token), this.#toolsFor)
        detail = backend === 'cloud' ? 'Ruror Oviva' : 'This computer'
      }
      await client.agents.list({ limit: 1 })
      stopIfOver()
      if (server) {
        this.#pointAt(server.endpoint)
      } else {
        this.#services.control.setControlTarget(this.#ownServer(config))
        this.#rooms.setGatewayTarget(null, false)
      }
      if (this.#account() !== account) throw new Error('Account changed while connecting.')
      this.#listenerAccount = server && this.#cloudLink ? account : null
      this.computerAccess.setCloudLink(server && this.#cloudLink)
      // Asked of this computer's runtime too: one that speaks another protocol fails here.
      const served = backend === 'cloud' ? null : await this.#services.control.serverBackend()
      stopIfOver()
      const ready: Ready = { status: 'ready', backend, detail, providers: server !== null || served === 'local' }
      if (server) this.#watch(server, ready)
      else this.#watchLine(client)
      this.#returns = 0
      this.#client = client
      this.#server = server
      this.setConnection(ready)
      this.#rooms.resumeMoveWatching().catch(error => {
        console.warn(`[teleport] moves could not be resumed: ${describeError(error)}`)
      })
      return client
    } catch (error) {
      if (server && error instanceof LettaConnectionError && !cancelled.aborted) {
        await Promise.race([loss.promise, wait(LOSS_NEWS_MS)])
      }
      // Whoever cancelled has cleared the targets, and a newer connect may have set them again.
      if (!cancelled.aborted) this.#pointAt(null)
      server?.close()
      closeClient()
      cancelled.throwIfAborted()
      const failure = lostBecause === null ? error : new Error(lostBecause)
      const told = describeConnectionError(failure, config)
      const isKnown = this.#returns > 0 && this.#state.status === 'error' && this.#state.error === told
      if (!isKnown) this.setConnection({ status: 'error', backend, error: told })
      if (backend === 'remote' && failure instanceof LettaConnectionError) this.#awaitReturn()
      if (backend === 'cloud') void this.#awaitNetwork(this.#cloudAddress(config))
      throw failure
    } finally {
      cancelled.removeEventListener('abort', closeClient)
    }
  }

  async #startRuntime(config: ConnectionConfig, cancelled: AbortSignal): Promise<OwnedServer> {
    const access =
      config.backend === 'cloud'
        ? await accessCloud(
            config,
            this.#cloudAddress(config),
            this.#services.lettaSignIn,
            this.computerAccess.ownDeviceId(),
          )
        : { link: null, ...localBackend }
    cancelled.throwIfAborted()
    this.#cloudLink = access.link
    this.#gatewayBackend = access.others
    return startOwnedServer(this.#services.runtime, access.runtime, cancelled)
  }

  #watch(server: OwnedServer, ready: Ready): void {
    const { backend } = ready
    const isCurrent = () => this.#server === server

    server.onLost(reason => {
      if (!isCurrent()) return
      endWorkOfLostRuntime(this.#chats)
      this.#client?.close().catch(() => {})
      this.#client = null
      this.#pointAt(null)
      this.setConnection({ status: 'connecting', backend, activeRemoteConversationIds: this.#running() })
      console.warn(`[tallowmere] runtime lost: ${reason}`)
    })

    server.onRecovered(endpoint => {
      if (!isCurrent()) return
      this.#client = this.#clientAt(targetAt(endpoint.url, endpoint.token), this.#toolsFor)
      this.#rooms.clearQuarantineForNewRuntime(this.runtimeIdentity())
      this.#pointAt(endpoint)
      this.setConnection(ready)
    })

    server.onStuck(reason => {
      if (!isCurrent()) return
      this.#runtimeGaveUp = describeError(reason)
      this.setConnection({
        status: 'error',
        backend,
        error: this.#runtimeGaveUp,
        activeRemoteConversationIds: this.#running(),
      })
    })
  }

  #watchLine(client: AgentClient): void {
    const { control, clock } = this.#services
    this.#stopWatchingLine = watchServerLine(control, clock, () => {
      if (this.#client !== client) return
      console.warn('[tallowmere] the line to the server is lost')
      this.#client = null
      leaveWorkAtServer(this.#chats)
      // With it the replies that were read here end: what became of them shows when the server is back.
      client.close({ mayReturn: true }).catch(() => {})
      control.setControlTarget(null)
      this.setConnection({ status: 'connecting', backend: 'remote' })
      this.#awaitReturn()
    })
  }

  /**
   * Often a laptop starts before it has found its network, or finds it while a connect fails. What else keeps an account away
   * isn't tried again.
   */
  async #awaitNetwork(address: string): Promise<void> {
    const attempt = this.#connectionAttempt
    const isThere = await fetch(address, { method: 'HEAD', signal: AbortSignal.timeout(NETWORK_ANSWER_MS) }).then(
      () => true,
      () => false,
    )
    if (this.#connectionAttempt !== attempt) return
    const isNews = isThere && !this.#triedWithNetwork
    this.#triedWithNetwork = isThere
    if (!isThere) this.#awaitReturn(() => this.#awaitNetwork(address))
    else if (isNews) {
      this.#returns += 1
      this.ensureClient().catch(() => {})
    }
  }

  #awaitReturn(look: () => unknown = () => this.ensureClient().catch(() => {})): void {
    const wait = RETURN_MS[Math.min(this.#returns, RETURN_MS.length - 1)]!
    this.#returns += 1
    this.#cancelReturn()
    this.#cancelReturn = this.#services.clock.after(wait, look)
  }

  /** The chats whose reply runs at another place and goes on without this runtime. */
  #running(): string[] {
    const { turns, destinationWatches, destinationTurns } = this.#chats
    const begun = [...turns.values()].filter(turn => turn.executionClient && !turn.finished)
    const watched = [...destinationWatches.values()].filter(watch => watch.running)
    return [...new Set([...[...begun, ...watched].map(reply => reply.conversationId), ...destinationTurns.keys()])]
  }

  /**
   * Ends everything that belongs to the connection, without a pause until its client is closed. With a `reason`, the
   * replies that it cuts off end with that sentence. The caller tells the window what follows.
   */
  async disconnect({ preserveComputerAccess = false, reason }: DisconnectOptions = {}): Promise<void> {
    this.#runtimeGaveUp = null
    this.#stopWatchingLine()
    this.#cancelReturn()
    this.#returns = 0
    this.#triedWithNetwork = false
    // First: the watch of a moved chat leaves it to a handed-over message to tell of the reply's end.
    stopWatchingOtherPlaces(this.#chats)
    this.#rooms.releaseAllMoveDestinations(MOVES_RELEASED)
    this.#connectionAttempt?.abort(new Error(CANCELLED))
    this.#connectionAttempt = null
    this.#connecting = null
    this.#rooms.setGatewayTarget(null, false)
    if (!preserveComputerAccess) {
      this.computerAccess.setCloudLink(null)
      this.#listenerAccount = null
    }
    this.#cloudLink = null
    endWorkOfConnection(this.#chats, reason)
    this.#rooms.forgetModImport()
    this.#rooms.releaseCommandSlots()
    this.#services.control.setControlTarget(null)

    const client = this.#client
    this.#client = null
    this.#server?.close()
    this.#server = null
    await client?.close().catch(() => {})
  }

  /** Connects anew; gives the state in which that ended. */
  async reconnect(): Promise<ConnectionState> {
    const config = this.#config()
    const preserveComputerAccess =
      this.#listenerAccount === this.#account() &&
      config.backend === 'cloud' &&
      this.#services.settings.getSettings().reachableComputer &&
      this.#cloudLink?.baseUrl === this.#cloudAddress(config)
    await this.disconnect({ preserveComputerAccess, reason: CONNECTION_RESTARTED })
    await this.ensureClient().catch(() => {})
    return this.getConnection()
  }

  /** Completes when the runtime that was left last has ended, or is taking too long over it. */
  whenRuntimeStopped = () => this.#services.runtime.whenStopped(RUNTIME_END_MS)

  async failConnection(reason: string): Promise<void> {
    const { backend } = this.#state
    await this.disconnect()
    this.setConnection({ status: 'error', backend, error: reason })
  }

  /** From now on nobody gets a client. */
  closeForQuit(): void {
    this.#closingApp = true
  }

  reopenAfterFailedQuit(): void {
    this.#closingApp = false
  }

  /** Names the runtime that the settings lead to. */
  runtimeIdentity(): string {
    return this.#identityOf(this.#config())
  }

  #identityOf(config: ConnectionConfig): string {
    if (config.backend === 'remote') return `remote ${config.serverUrl}`
    return config.backend === 'cloud' ? `cloud ${this.#cloudAddress(config)}` : 'local'
  }

  #cloudAddress({ apiBaseUrl }: ConnectionConfig): string {
    const { defaultApiUrl = lettaCloudApiUrl } = this.#services
    return apiBaseUrl || defaultApiUrl()
  }

  /** A client for a runtime of this application. The one that everybody shares comes from `ensureClient`. */
  clientFor({ url, token }: RuntimeEndpoint): AgentClient {
    return this.#clientAt(targetAt(url, token))
  }

  /** `toolsFor` is given to the one that everybody shares: the runtime asks one client for tools. */
  #clientAt(target: ControlTarget, toolsFor?: ToolsFor): AgentClient {
    const lends = toolsFor && { toolsFor }
    return createAgentClient({ backend: 'remote', ...target, WebSocket: this.#socketClass, ...lends })
  }

  #toolsFor: ToolsFor = (agentId, id, isUnattended) =>
    this.#rooms.toolsToLend(agentId, id === 'default' ? mainChatId(agentId) : id, isUnattended)

  /** A server of the person's own, which others may use too. */
  #ownServer({ serverUrl, serverToken }: ConnectionConfig): ControlTarget {
    return { ...targetAt(serverUrl, serverToken), clientKey: this.#services.settings.clientKey() }
  }

  /** Leads the control connection and the channel gateway to the runtime. */
  #pointAt(endpoint: RuntimeEndpoint | null): void {
    this.#services.control.setControlTarget(endpoint && targetAt(endpoint.url, endpoint.token))
    if (endpoint && !this.#config().executionComputer) {
      const { channelsUsed } = this.#services.settings.getSettings()
      this.#rooms.setGatewayTarget({ ...endpoint, ...this.#gatewayBackend }, channelsUsed)
    } else {
      this.#rooms.setGatewayTarget(null, false)
    }
  }

  #config(): ConnectionConfig {
    return this.#services.settings.getConnectionConfig()
  }

  #account(): string {
    return this.#services.settings.getSettings().connectionRevision
  }
}

const targetAt = (url: string, token: string) => (token ? { url, authToken: token } : { url })
