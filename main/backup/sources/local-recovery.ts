// What a restore onto this computer needs of the application's own runtime.
import type { NewAgent } from '#letta-client'
import type { Live } from '../../live/live.ts'
import type { RuntimeManager } from '../../runtime/runtime-manager.ts'

const EXIT_MS = 15_000
const LATE_EXIT_MS = 5 * 60_000
/** A copy is half made by then, so a reply to a bot or a schedule is worth waiting for. */
const PATIENCE_MS = 5 * 60_000

/** The runtime was never asked for the companion, so there is none. */
export class CreationNotSent extends Error {}

export class LocalRecovery {
  readonly #live: Live
  readonly #runtime: Pick<RuntimeManager, 'whenStoppedStrict'>
  /** How long a reply is waited for. */
  patienceMs = PATIENCE_MS

  constructor(live: Live, runtime: Pick<RuntimeManager, 'whenStoppedStrict'>) {
    this.#live = live
    this.#runtime = runtime
  }

  /** Creates companions on the runtime that runs now, and on no other. */
  async getLocalRecoveryClient(): Promise<{ createAgent(options: NewAgent): Promise<string> }> {
    const { connection } = this.#live
    if (!this.#isLocal()) throw new Error('Recovery requires the local backend.')
    await connection.ensureClient()
    const { server } = connection
    if (!this.#isLocal() || !server) throw new Error('Connection changed during recovery preflight.')
    return {
      createAgent: async options => {
        if (!this.#isLocal() || connection.server !== server) {
          throw new CreationNotSent('Connection changed before recovery creation.')
        }
        const client = connection.clientFor(server.endpoint)
        try {
          // Opens the socket, so that a runtime that can't be reached isn't taken for one whose answer was lost.
          await client.agents.list({ limit: 1 }).catch(error => {
            throw new CreationNotSent(error.message, { cause: error })
          })
          return await client.createAgent(options)
        } finally {
          await client.close().catch(() => {})
        }
      },
    }
  }

  /** Runs `publish` while no runtime has the store open, and connects again afterwards. */
  async withLocalRecoveryRuntimeStopped(publish: () => Promise<void>, signal?: AbortSignal): Promise<void> {
    const { connection } = this.#live
    await this.#waitForRest(signal)
    await connection.ensureClient()
    if (!connection.server || !this.#isLocal()) throw new Error('The local recovery runtime changed.')
    // Connecting may have taken a while.
    await this.#waitForRest(signal)
    connection.nativeRecoveryStop = true
    try {
      await connection.disconnect()
      connection.setConnection({ status: 'connecting', backend: 'local' })
      await this.#runtime.whenStoppedStrict(EXIT_MS)
    } catch (error) {
      void this.#resumeAfterLateExit()
      throw error
    }
    try {
      await publish()
    } finally {
      await this.#resume()
    }
  }

  async #waitForRest(signal: AbortSignal | undefined): Promise<void> {
    this.#assertOwn()
    if (!(await this.#live.running.restsWithin(this.patienceMs, undefined, signal))) {
      throw new Error('Wait for active turns and queued preparations before native recovery.')
    }
    this.#assertOwn()
  }

  #assertOwn(): void {
    if (this.#live.connection.nativeRecoveryStop || !this.#isLocal()) {
      throw new Error('Native recovery requires an idle owned local runtime.')
    }
  }

  /** A connect that fails shows in the connection's state, and none is begun while the application quits. */
  async #resume(): Promise<void> {
    this.#live.connection.nativeRecoveryStop = false
    await this.#live.connection.ensureClient().catch(() => {})
  }

  async #resumeAfterLateExit(): Promise<void> {
    try {
      await this.#runtime.whenStoppedStrict(LATE_EXIT_MS)
      await this.#resume()
    } catch {
      this.#live.connection.setConnection({
        status: 'error',
        backend: 'local',
        error:
          'The previous runtime has not been confirmed stopped. Recovery was not published; restart Tallowmere after stopping that runtime.',
      })
    }
  }

  #isLocal(): boolean {
    return this.#live.settings.getConnectionConfig().backend === 'local'
  }
}
