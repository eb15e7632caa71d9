// The channel service: starts the one gateway when it is wanted, tries again when it fails, and stops it. Every stop
// raises the generation, and a start that finds it raised does nothing further.
import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { ChannelServiceStatus } from '../../../bridge/records/connection.ts'
import { cutText } from '../../../ground/cut-text.ts'
import type { Clock } from '../../system/clock.ts'
import { ActiveGateway, type GatewayReply } from './active-gateway.ts'
import { withoutBotContext } from './bot-queue.ts'
import { type GatewayTarget, terminateGateway } from './launch.ts'
import { acquireGatewayLease, type GatewayLease, GatewayLeaseHeldError, gatewayLeasePath } from './lease.ts'
import { reclaimStaleGatewayLease, recoverGatewayLease } from './lease-recovery.ts'
import { GatewayLeaseBlockedError } from './lease-verdict.ts'
import { type Relay, startRelay } from './relay.ts'
import { ServiceStatus } from './service-status.ts'

const START_TIMEOUT_MS = 60_000
/**
 * Indexed by the failed attempts so far; past the end the last delay repeats.
 */
const RETRY_MS = [5_000, 15_000, 60_000, 300_000]
const BLOCKED_RETRY_MS = 300_000
/**
 * How long after the last start or failure a request may start the gateway ahead of the planned
 * retry.
 */
const REQUEST_START_GAP_MS = 15_000
const BLOCKED_REQUEST_START_GAP_MS = 60_000
const LONGEST_REASON = 300
const STOPPED = 'The channel service was stopped.'

/** The event that the application itself raises at a gateway's ready line. */
export const GATEWAY_READY = 'tallowmere_gateway_ready'

export type GatewayRequest = (type: string, body?: object) => Promise<GatewayReply>

export interface GatewayParts {
  clock: Clock
  /** Where the runtime has its `.letta` folder. */
  home(): string
  /** Switches off the bots that mustn't start here; gives their ids. */
  park(): string[]
  launch(target: GatewayTarget, relayUrl: string): ChildProcess
  terminate?(child: ChildProcess): Promise<void>
}

interface Ownership {
  lease: GatewayLease
  /** What was done about a stale lease. */
  recovered: string | null
}

const warn = (error: Error) => console.warn(`[channels] ${error.message}`)

/**
 * `#running` is what callers wait on, `#active` is the gateway to dispose of, and `#stopping`
 * stands between one child and the next. A new start awaits `#stopping` first, so two children of
 * this service don't run side by side.
 */
export class GatewayService {
  readonly status: ServiceStatus
  readonly #parts: GatewayParts
  #target: GatewayTarget | null = null
  #wanted = false
  #generation = 0
  /** The start in flight or the started gateway, shared by every caller. */
  #running: Promise<ActiveGateway> | null = null
  #active: ActiveGateway | null = null
  /** The end of the last child and the release of its lease; failed while that child may still run. */
  #stopping: Promise<void> = Promise.resolve()
  /**
   * Back to zero at a ready line, a new target or a recovery.
   */
  #attempts = 0
  #cancelRetry: (() => void) | null = null
  #lastStartAt = 0
  #shuttingDown = false
  #listener: (event: unknown) => void = () => {}

  constructor(parts: GatewayParts) {
    this.#parts = parts
    this.status = new ServiceStatus(parts.clock)
  }

  gatewayWanted = (): boolean => this.#wanted

  setGatewayEventListener(listener: (event: unknown) => void): void {
    this.#listener = listener
  }

  setGatewayTarget = (target: GatewayTarget | null, startNow: boolean): void => {
    this.#target = target
    // Not awaited, but its part up to the first `await` runs at once: the generation is raised and
    // `#running` cleared before the next line. It also clears `#wanted`, so that is set
    // afterwards. The new start itself waits for the old child's end.
    this.#stopGateway().catch(warn)
    this.#attempts = 0
    this.#wanted = startNow
    if (target && startNow) this.#ensureGateway().catch(warn)
  }

  shutdownGateway = (): Promise<void> => {
    // Set before the stop, so that requests fail at once and a start in flight finds itself
    // outdated.
    this.#shuttingDown = true
    return this.#stopGateway()
  }

  reopenGatewayAfterFailedQuit = (): void => {
    // The target is kept and nothing is started here; the next request does that.
    this.#shuttingDown = false
  }

  gatewayRequest: GatewayRequest = async (type, body = {}) => {
    this.#wanted = true
    // Applies while a retry is planned. With a failure at second 0 and a retry at 60, a request at
    // 14 is refused, and one at 15 drops the retry and starts now.
    if (!this.#running && this.#cancelRetry) {
      const { state, reason } = this.status.channelServiceStatus()
      const gap = state === 'blocked' ? BLOCKED_REQUEST_START_GAP_MS : REQUEST_START_GAP_MS
      if (this.#parts.clock.now() - this.#lastStartAt < gap) {
        throw new Error(
          `The channel service isn't running${reason ? ` (${reason})` : ''}. Tallowmere will try again shortly; you can also start it from Channels.`,
        )
      }
      this.#dropRetry()
    }
    const gateway = await this.#ensureGateway()
    // It may have closed between its ready line and this point.
    if (gateway.closed) throw new Error(STOPPED)
    return gateway.exchange(type, body)
  }

  /** Moves aside a lease that was left behind, and starts. */
  recoverChannelService = async (): Promise<ChannelServiceStatus> => {
    this.#assertTarget()
    if (this.#active && !this.#active.closed) throw new Error('The channel service is running.')
    const generation = this.#generation
    const home = this.#parts.home()
    // Compares the home as well: the path below was built from it, and a lease of another home
    // must not be moved.
    const assertCurrent = () => {
      if (!this.#isCurrent(generation) || this.#parts.home() !== home) throw new Error(STOPPED)
    }
    // The lease of our own last child is no matter for a recovery.
    await this.#stopping
    const path = gatewayLeasePath(home)
    if (existsSync(path)) {
      const moved = await recoverGatewayLease(path, assertCurrent)
      console.warn(`[channels] the channel service lease was moved aside by request: ${basename(moved)}`)
    }
    // A stop may have come during the waits above; without this check the recovery would start the
    // gateway again.
    assertCurrent()
    this.#dropRetry()
    this.#attempts = 0
    this.#wanted = true
    await this.#ensureGateway()
    return this.status.channelServiceStatus()
  }

  #assertTarget(): GatewayTarget {
    if (this.#shuttingDown) throw new Error('Tallowmere is closing.')
    if (!this.#target) throw new Error('Not connected to the runtime.')
    return this.#target
  }

  #isCurrent = (generation: number) => generation === this.#generation && !this.#shuttingDown

  async #ensureGateway(): Promise<ActiveGateway> {
    const target = this.#assertTarget()
    // There is no `await` between this test and the assignment below, so callers that arrive
    // together share one start.
    if (this.#running) return this.#running
    const generation = this.#generation
    this.#lastStartAt = this.#parts.clock.now()
    // A request from within a bot's change may set this off. The start and the gateway's callbacks
    // would otherwise inherit that bot's context and be refused work on other bots.
    this.#running = withoutBotContext(() => this.#start(target, generation)).catch(error => {
      // After a stop `#running` may already belong to a successor, which an outdated failure must
      // not clear.
      if (generation === this.#generation) {
        // The gap for requests counts from the failure. Counted from the start, one that ran into
        // its 60-second limit would already be past the 15 seconds.
        this.#lastStartAt = this.#parts.clock.now()
        this.#failed(generation, error)
      }
      throw error
    })
    return this.#running
  }

  async #start(target: GatewayTarget, generation: number): Promise<ActiveGateway> {
    const assertCurrent = () => {
      if (!this.#isCurrent(generation)) throw new Error(STOPPED)
    }
    // Rejects while the last child couldn't be ended, and this start then fails with the same
    // error.
    await this.#stopping
    assertCurrent()
    this.status.set({ state: 'starting' })
    const relay = await startRelay(target)
    let ownership: Ownership | undefined
    let child: ChildProcess
    try {
      // Inside the `try`, so that a stop during the relay's start still closes the relay.
      assertCurrent()
      try {
        ownership = await this.#takeLease(assertCurrent)
        assertCurrent()
        const parked = this.#parts.park().length
        if (parked > 0) console.log(`[channels] ${parked} bot(s) held until their connection is confirmed`)
      } catch (error) {
        // If a stop came meanwhile, it is reported instead of whatever error it may have caused.
        assertCurrent()
        // Passed on unwrapped, because `#failed` tells a blocked start from a failed one by its
        // class.
        if (error instanceof GatewayLeaseBlockedError) throw error
        const { message } = error as Error
        throw new Error(`The channel service didn't start: couldn't check which bots belong here (${message}).`)
      }
      child = this.#parts.launch(target, relay.url)
    } catch (error) {
      // Up to the launch the relay and the lease are given back here; after it, closing the
      // `ActiveGateway` does that.
      relay.close()
      if (ownership) release(ownership.lease)
      throw error
    }
    return this.#watch(child, relay, ownership, target, generation)
  }

  async #takeLease(assertCurrent: () => void): Promise<Ownership> {
    const { clock, home } = this.#parts
    const path = gatewayLeasePath(home())
    try {
      return { lease: acquireGatewayLease(path, clock), recovered: null }
    } catch (error) {
      if (!(error instanceof GatewayLeaseHeldError)) throw error
    }
    const recovered = await reclaimStaleGatewayLease(path, assertCurrent)
    assertCurrent()
    // Not caught: if somebody else takes the lease after it was moved aside, this start fails.
    const lease = acquireGatewayLease(path, clock)
    console.warn(`[channels] recovered the channel service lease: ${recovered}`)
    return { lease, recovered }
  }

  /** Completes at the child's ready line. */
  #watch(child: ChildProcess, relay: Relay, ownership: Ownership, target: GatewayTarget, generation: number) {
    const { clock } = this.#parts
    const start = Promise.withResolvers<ActiveGateway>()
    let wasReady = false
    // The callbacks use `gateway` and `cancelLimit`, which are assigned further down. That works
    // because they run from later events or from a `dispose` below.
    const gateway = new ActiveGateway(child, relay, clock, {
      ready: () => {
        wasReady = true
        cancelLimit()
        // Reset here and not at the launch, so a child that starts and dies at once still moves on
        // to longer delays.
        this.#attempts = 0
        this.status.set({ state: 'running', recovered: ownership.recovered })
        // Resolved before the listener is told, so a listener that throws can't fail the start.
        start.resolve(gateway)
        try {
          this.#tell({ type: GATEWAY_READY })
        } catch (error) {
          console.warn(`[channels] Gateway-ready listener failed: ${error}`)
        }
      },
      event: event => this.#tell(event),
      closed: error => {
        cancelLimit()
        // Comes before the rejection: `#stopping` must already stand for this child when a waiting
        // caller or a retry goes on.
        this.#end(gateway, ownership.lease)
        start.reject(error)
        // Before the ready line the rejection reaches `#failed` through `#ensureGateway`; calling
        // it here as well would count the failure twice.
        if (wasReady && generation === this.#generation) this.#failed(generation, error)
      },
    })
    this.#active = gateway
    const cancelLimit = clock.after(START_TIMEOUT_MS, () =>
      gateway.dispose(new Error("The channel service didn't start in time.")),
    )
    try {
      // A process that couldn't be made has no id; its error event then closes the gateway.
      if (child.pid !== undefined) ownership.lease.recordChild(child.pid)
      if (target.credentials) gateway.handOver(target.credentials)
    } catch (error) {
      gateway.dispose(error as Error)
    }
    return start.promise
  }

  #tell(event: unknown): void {
    withoutBotContext(() => this.#listener(event))
  }

  /** The lease goes only after the child: one that outlives both signals blocks every start until it ends. */
  #end(gateway: ActiveGateway, lease: GatewayLease): void {
    const { terminate = terminateGateway } = this.#parts
    const ended = () => {
      release(lease)
      // A successor may already have taken this place, and must keep it.
      if (this.#active === gateway) this.#active = null
    }
    this.#stopping = terminate(gateway.proc).then(ended)
    // Handles the failure on the side; `#stopping` itself stays rejected, so starts fail until the
    // exit puts a fulfilled promise in its place.
    this.#stopping.catch(error => {
      warn(error)
      gateway.proc.once('exit', () => {
        this.#stopping = Promise.resolve()
        ended()
      })
    })
  }

  #failed(generation: number, error: Error): void {
    this.#running = null
    this.#dropRetry()
    // Asked now and again when the timer fires, since a stop may lie between.
    const goesOn = () => this.#isCurrent(generation) && this.#wanted && this.#target !== null
    if (!goesOn()) return
    const { clock } = this.#parts
    const isBlocked = error instanceof GatewayLeaseBlockedError
    // With no failed attempt before it the wait is 5 seconds, then 15, then 60, and 300 from the
    // fourth on. Blocked starts wait 300 at once, but count as attempts too.
    const delay = isBlocked ? BLOCKED_RETRY_MS : RETRY_MS[Math.min(this.#attempts, RETRY_MS.length - 1)]!
    this.#attempts += 1
    this.#cancelRetry = clock.after(delay, () => {
      this.#cancelRetry = null
      // Its failure is in the status, and has the next attempt scheduled.
      if (goesOn()) this.#ensureGateway().catch(() => {})
    })
    const reason = cutText(error.message, LONGEST_REASON)
    this.status.set({ state: isBlocked ? 'blocked' : 'failed', reason, nextRetryAt: clock.now() + delay })
  }

  #dropRetry(): void {
    this.#cancelRetry?.()
    this.#cancelRetry = null
  }

  async #stopGateway(): Promise<void> {
    // Kept before the field is cleared, to be awaited below.
    const starting = this.#running
    // Raised before the gateway is disposed of, so that its closing doesn't count as a failure and
    // plan a retry.
    this.#generation += 1
    this.#running = null
    this.#wanted = false
    this.#dropRetry()
    this.status.set({ state: 'off' })
    this.#active?.dispose(new Error(STOPPED))
    // A start may still be at its relay or lease, with no gateway to dispose of; this waits until
    // it has noticed the stop and cleaned up.
    await starting?.catch(() => {})
    // Read last, because disposing of the gateway has replaced it. It rejects if the child
    // couldn't be ended, and so does the shutdown.
    await this.#stopping
  }
}

/** A lease that somebody else has changed stays, and the next start judges it. */
function release(lease: GatewayLease): void {
  try {
    lease.release()
  } catch (error) {
    warn(error as Error)
  }
}
