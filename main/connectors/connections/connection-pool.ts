// At most one connection to each connector, kept for as long as it is used and its configuration stays the same.
import {
  type connectToolServer,
  RefusedCallError,
  type ToolServer,
  type ToolServerConfig,
  type ToolServerResult,
  type ToolServerTool,
} from '#letta-client'
import { messageOf } from '../../../ground/message-of.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import type { Clock } from '../../system/clock.ts'
import { settledWithin } from '../../system/settled-within.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { resultWithin, withTimeLimit } from '../../system/time-limit.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'
import { CONNECTOR_GONE } from '../stored/connector-list.ts'
import { clientConfig, type ProgramSurroundings } from './client-config.ts'
import {
  CHANGED_SINCE,
  CLOSING,
  ConnectorFailure,
  friendlyConnectorError,
  NO_ANSWER,
  NO_END,
  SILENT_YET,
} from './connector-failure.ts'
import type { PackageInstalls } from './package-installs.ts'
import { RecentFailures } from './recent-failures.ts'

const IDLE_MS = 10 * 60_000
const CONNECT_LIMIT_MS = 60_000
/** A failure that comes sooner holds nobody up, so each message tries again: the network or the server may be back. */
const QUICK_MS = 250
const CLOSE_WAIT_MS = 7000
/** A server may work for long, and nobody presses Stop for a call that a schedule began. */
const CALL_LIMIT_MS = 60 * 60_000
const QUIT_WAIT_MS = 8000

interface PoolNeeds extends ProgramSurroundings {
  installs: PackageInstalls
  clock: Clock
  connect: typeof connectToolServer
  appVersion: string
  /** Never fails. */
  tokenFor(stored: StoredConnector): Promise<string | null>
}

interface PoolEntry {
  server: ToolServer
  signature: string
  cancelIdle(): void
}

/** A connect that the quit can cancel and wait for. */
interface Attempt<Result = unknown> {
  began: number
  controller: AbortController
  result: Promise<Result>
}

export class ConnectionPool {
  readonly #needs: PoolNeeds
  /** These two by connector. */
  readonly #live = new Map<string, PoolEntry>()
  readonly #connecting = new Map<string, Attempt<ToolServer>>()
  readonly #attempts = new Set<Attempt>()
  /** How many calls run over each connection. */
  readonly #calls = new Map<ToolServer, number>()
  /** Nobody gets these any more; each closes when its last call has ended. By connection, with their connectors. */
  readonly #finishing = new Map<ToolServer, string>()
  readonly #closingTransports = new Map<ToolServer, Promise<void>>()
  readonly #failures: RecentFailures
  #closingForQuit = false

  constructor(needs: PoolNeeds) {
    this.#needs = needs
    this.#failures = new RecentFailures(needs.clock)
  }

  /** Fails in the person's words. */
  async connection(stored: StoredConnector): Promise<ToolServer> {
    this.assertConnectorOpen()
    const running = this.#connecting.get(stored.id)
    if (running && !running.controller.signal.aborted) return running.result
    const attempt = this.#ownedAttempt(signal => this.#takeOrOpen(stored, signal))
    this.#connecting.set(stored.id, attempt)
    try {
      const server = await attempt.result
      this.#failures.forget(stored.id)
      return server
    } catch (error) {
      const isQuick = this.#ageOf(attempt) < QUICK_MS
      if (isQuick) this.#failures.forget(stored.id)
      else if (!attempt.controller.signal.aborted) this.#failures.note(stored, messageOf(error))
      throw error
    } finally {
      if (this.#connecting.get(stored.id) === attempt) this.#connecting.delete(stored.id)
    }
  }

  /** Asks the server anew, however lately it answered. The person may change the connector meanwhile. */
  async currentTools(id: string, find: () => StoredConnector): Promise<ToolServerTool[]> {
    const known = this.#live.get(id)?.server
    const server = await this.connection(find())
    // One that was opened just now has asked.
    if (server !== known) return server.tools
    const { clock } = this.#needs
    try {
      await withTimeLimit(clock, CONNECT_LIMIT_MS, signal => server.refreshTools(signal), NO_ANSWER)
      return server.tools
    } catch (error) {
      const isSilent = messageOf(error) === NO_ANSWER
      // A program that works on a call may answer nothing else meanwhile.
      const isAtWork = isSilent && this.#calls.has(server)
      if (!isAtWork && this.#live.get(id)?.server === server) await this.#retire(id)
      if (isSilent) throw new ConnectorFailure(NO_ANSWER)
      return (await this.connection(find())).tools
    }
  }

  /**
   * For a message that is about to leave. It fails once the connect has taken longer than `limit`, whoever began it, and at
   * once where the server has just failed; the connect goes on, so that a later message has the tools.
   */
  async connectionSoon(stored: StoredConnector, limit: number, isUnattended: boolean): Promise<ToolServer> {
    // What is unattended has no later message, and may have waited for the network since that failure.
    const recent = isUnattended ? undefined : this.#failures.reasonOf(stored)
    const connecting = this.connection(stored)
    connecting.catch(() => {})
    if (recent !== undefined) throw new ConnectorFailure(recent)
    const attempt = this.#connecting.get(stored.id)
    const left = limit - (attempt ? this.#ageOf(attempt) : 0)
    const server = left > 0 && (await resultWithin(this.#needs.clock, connecting, left, null))
    if (server) return server
    throw new ConnectorFailure(SILENT_YET)
  }

  /**
   * Calls once, never again. Unless the server refused it, nobody knows after a failure what state the connection is in,
   * so later calls get another. Those that run over it already belong to other chats, and end as they would have.
   */
  async callTool(
    id: string,
    server: ToolServer,
    name: string,
    args: Record<string, unknown>,
    signal?: AbortSignal,
  ): Promise<ToolServerResult> {
    signal?.throwIfAborted()
    this.#calls.set(server, (this.#calls.get(server) ?? 0) + 1)
    const callInTime = async (limit: AbortSignal) => {
      try {
        return await server.callTool(name, args, { signal: signal ? AbortSignal.any([signal, limit]) : limit })
      } catch (error) {
        throw limit.aborted ? limit.reason : error
      }
    }
    try {
      return await withTimeLimit(this.#needs.clock, CALL_LIMIT_MS, callInTime, NO_END)
    } catch (error) {
      const isInDoubt = !(error instanceof RefusedCallError) && this.#live.get(id)?.server === server
      if (isInDoubt) void this.#retire(id)
      throw signal?.aborted ? signal.reason : error
    } finally {
      this.#callEnded(id, server)
    }
  }

  /** The tools of a connector that isn't stored; its connection never joins the pool. */
  async tryOut(stored: StoredConnector): Promise<ToolServerTool[]> {
    return this.#ownedAttempt(async signal => {
      try {
        const config = await unlessAborted(clientConfig(stored, null, this.#needs), signal)
        const server = await this.#connectOwned(config, signal)
        await this.#closeTransport(server)
        return server.tools
      } catch (error) {
        throw new ConnectorFailure(friendlyConnectorError(error, stored))
      }
    }).result
  }

  /** Ends its running calls too. */
  async dropConnection(id: string): Promise<void> {
    const finishing = [...this.#finishing].filter(([, connector]) => connector === id).map(([server]) => server)
    for (const server of finishing) this.#finishing.delete(server)
    const entry = this.#live.get(id)
    this.#live.delete(id)
    entry?.cancelIdle()
    await Promise.all([...(entry ? [entry.server] : []), ...finishing].map(server => this.#closeTransport(server)))
  }

  /** The next call opens a new connection; this one closes as soon as nothing runs over it. */
  async #retire(id: string): Promise<void> {
    const entry = this.#live.get(id)
    if (!entry) return
    this.#live.delete(id)
    entry.cancelIdle()
    if (this.#calls.has(entry.server)) this.#finishing.set(entry.server, id)
    else await this.#closeTransport(entry.server)
  }

  #callEnded(id: string, server: ToolServer): void {
    const left = this.#calls.get(server)! - 1
    if (left > 0) return void this.#calls.set(server, left)
    this.#calls.delete(server)
    const entry = this.#live.get(id)
    if (this.#finishing.delete(server)) void this.#closeTransport(server)
    else if (entry?.server === server) this.#touch(id, entry)
  }

  /** A connect that began with former keys, or none, is no longer for whoever comes now: it may be another account's. */
  changed(id: string): void {
    this.#connecting.get(id)?.controller.abort(new ConnectorFailure(CHANGED_SINCE))
  }

  /** For a connector that is removed: a program that is just starting would otherwise run on for nobody. */
  forget(id: string): void {
    this.#failures.forget(id)
    this.#connecting.get(id)?.controller.abort(new Error(CONNECTOR_GONE))
    void this.dropConnection(id)
  }

  assertConnectorOpen(): void {
    if (this.#closingForQuit) throw new ConnectorFailure(CLOSING)
  }

  /** Never fails, and never takes longer than the quit can wait. */
  async closeConnectorsForQuit(): Promise<void> {
    this.#closingForQuit = true
    const cancelled = [...this.#attempts]
    for (const { controller } of cancelled) controller.abort(new Error(CLOSING))
    const closed = Promise.allSettled([
      ...[...new Set([...this.#live.keys(), ...this.#finishing.values()])].map(id => this.dropConnection(id)),
      this.#needs.installs.cancelNpxInstalls(),
      ...cancelled.map(({ result }) => result),
    ]).then(() => Promise.all(this.#closingTransports.values()))
    if (await settledWithin(this.#needs.clock, closed, QUIT_WAIT_MS)) return
    const starts = cancelled.filter(attempt => this.#attempts.has(attempt)).length
    console.warn(
      `[connectors] shutdown went on without confirming ${starts} connector start(s) and ${this.#closingTransports.size} connector close(s) within 8 seconds`,
    )
  }

  reopenConnectorsAfterFailedQuit(): void {
    this.#closingForQuit = false
  }

  async #takeOrOpen(stored: StoredConnector, signal: AbortSignal): Promise<ToolServer> {
    let token: string | null = null
    try {
      if (stored.kind === 'url') token = await unlessAborted(this.#needs.tokenFor(stored), signal)
      signal.throwIfAborted()
      const config = await unlessAborted(clientConfig(stored, token, this.#needs), signal)
      signal.throwIfAborted()
      const signature = signatureOf(config)
      const entry = this.#live.get(stored.id)
      if (entry?.signature === signature && !entry.server.isLost?.()) return this.#touch(stored.id, entry)
      await this.#retire(stored.id)
      const server = await this.#connectOwned(config, signal)
      if (!signal.aborted) return this.#touch(stored.id, { server, signature })
      await this.#closeTransport(server)
      throw signal.reason
    } catch (error) {
      throw new ConnectorFailure(friendlyConnectorError(error, stored, token))
    }
  }

  /** Idle time counts from the last time that a connection was handed out, or that a call over it has ended. */
  #touch(id: string, { server, signature }: Omit<PoolEntry, 'cancelIdle'>): ToolServer {
    this.#live.get(id)?.cancelIdle()
    const cancelIdle = this.#needs.clock.after(IDLE_MS, () => {
      if (!this.#calls.has(server)) void this.dropConnection(id)
    })
    this.#live.set(id, { server, signature, cancelIdle })
    return server
  }

  async #connectOwned(config: ToolServerConfig, cancel: AbortSignal): Promise<ToolServer> {
    cancel.throwIfAborted()
    const { clock, connect, appVersion } = this.#needs
    const connectInTime = async (limit: AbortSignal) => {
      const signal = AbortSignal.any([cancel, limit])
      try {
        const server = await connect(config, { client: { name: 'Tallowmere', version: appVersion }, signal })
        if (!signal.aborted) return server
        await this.#closeTransport(server)
        throw signal.reason
      } catch (error) {
        throw signal.aborted ? signal.reason : error
      }
    }
    return withTimeLimit(clock, CONNECT_LIMIT_MS, connectInTime, NO_ANSWER)
  }

  #ownedAttempt<Result>(run: (signal: AbortSignal) => Promise<Result>): Attempt<Result> {
    this.assertConnectorOpen()
    const controller = new AbortController()
    const result = run(controller.signal).finally(() => this.#attempts.delete(attempt))
    const attempt: Attempt<Result> = { began: this.#needs.clock.now(), controller, result }
    this.#attempts.add(attempt)
    return attempt
  }

  #ageOf = ({ began }: Attempt) => this.#needs.clock.now() - began

  /** Never fails: whoever drops, replaces or quits has to go on. */
  #closeTransport(server: ToolServer): Promise<void> {
    const closing =
      this.#closingTransports.get(server) ??
      closeWithinLimit(server, this.#needs.clock).finally(() => this.#closingTransports.delete(server))
    this.#closingTransports.set(server, closing)
    return closing
  }
}

/** The pool keeps no keys, only what tells it that one has changed. */
const signatureOf = (config: ToolServerConfig) => jsonDigest(config)

async function closeWithinLimit(server: ToolServer, clock: Clock): Promise<void> {
  const name = server.name ?? 'a connector'
  const closed = server.close()
  if (!(await settledWithin(clock, closed, CLOSE_WAIT_MS))) {
    console.warn(`[connectors] ${name}: didn't finish closing within 7 seconds; carrying on without waiting for it`)
    return
  }
  await closed.catch(error => {
    const reason = withoutSecrets(messageOf(error ?? '')) || 'unknown'
    console.warn(`[connectors] ${name}: closing it failed (${reason}); carrying on`)
  })
}
