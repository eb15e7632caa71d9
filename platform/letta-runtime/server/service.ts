// The running service behind every door: the runtime with its requests, from its start to a clean end.
import { setTimeout as wait } from 'node:timers/promises'
import { Connection, type Line } from '../audience.ts'
import { commandRequests } from '../commands/commands.ts'
import { Faults } from '../faults.ts'
import { accountAccess, connectionOf, localFolder, openStore, stateFolder } from '../open-store.ts'
import { type Frame, type Handlers, serve, text } from '../requests.ts'
import { Runtime } from '../runtime.ts'
import { Scheduler } from '../schedules/scheduler.ts'
import { readFrame } from '../system/read-frame.ts'
import { endCommands } from '../tools/shell.ts'
import { Chats } from '../turns/chats.ts'
import { channelRequests } from './channel-requests.ts'
import { openLog } from './log.ts'
import { memoryRequests } from './memory-requests.ts'
import { planRequests } from './plan-requests.ts'
import { providerRequests } from './provider-requests.ts'
import { sessionRequests } from './session-requests.ts'
import { storeRequests } from './store-requests.ts'

/** A polite end is over within 2 s; what hasn't ended by then is left. */
const END_WITHIN_MS = 1_500
/**
 * Added to the 1,500 ms above this makes 1,800 ms at worst, which stays within the 2 s.
 */
const COMMANDS_END_WITHIN_MS = 300

/**
 * Joins the runtime, its chats and its scheduler behind one table of handlers. It comes from
 * `open`, as the preparation is asynchronous; then `accept` is called for each client, and
 * `endWithProcess` once, to tie the end to the signals of the process.
 */
export class Service {
  readonly runtime: Runtime
  readonly chats: Chats
  readonly scheduler: Scheduler
  readonly faults: Faults
  private readonly handlers: Handlers
  private readonly endWatch: () => void
  /**
   * Set by the first signal that is heeded, so that a second one doesn't start another end beside
   * it.
   */
  private ending = false

  private constructor(runtime: Runtime, schedulerScope: string, faults: Faults) {
    this.runtime = runtime
    this.chats = new Chats(runtime)
    this.scheduler = new Scheduler(runtime, this.chats, schedulerScope)
    this.faults = faults
    // For equal names the later entry wins, so `agent_delete` has to stay last to replace the one
    // from `storeRequests`.
    this.handlers = {
      ...sessionRequests,
      ...channelRequests,
      ...storeRequests,
      ...memoryRequests,
      ...providerRequests,
      ...planRequests,
      ...commandRequests,
      ...this.scheduler.requests,
      agent_delete: async call => {
        // The store goes first: if it refuses, the schedules of the agent stay. The reply is held
        // back until they are forgotten too.
        const reply = await storeRequests.agent_delete!(call)
        await this.scheduler.forgetAgent(text(call.frame, 'agent_id'))
        return reply
      },
    }
    // The returned function stops the watching; the end calls it before the store is closed.
    this.endWatch = runtime.store.watchMemory((agent_id, affected_paths) =>
      runtime.audience.broadcast({ type: 'memory_updated', agent_id, affected_paths }),
    )
  }

  static async open(backend: 'local' | 'api', env: NodeJS.ProcessEnv): Promise<Service> {
    const log = openLog(env)
    const account = accountAccess(backend, env)
    const connection = connectionOf(env)
    const store = openStore({ account, env, owner: true, connection, log })
    const place = account?.baseUrl ?? localFolder(env)
    const runtime = new Runtime(store, { stateFolder: stateFolder(), place, connection, account, env, log })
    // Started in both cases, but awaited only without an account, so that a local start goes on
    // with the old turns already closed off.
    const closedOff = runtime.openTurns.closeOff(store, log, !account)
    // An account that can't be reached must not hold up the start.
    if (!account) await closedOff
    // A failure here is only logged and the start goes on, whereas one while loading the mods
    // makes `open` reject.
    await runtime.connections.refresh().catch(error => log(`The provider connections can't be read: ${error.message}`))
    await runtime.mods.load()
    // The variable wins even when it is empty, as `??` passes over only null and undefined.
    const scope = env.LETTA_CRON_SCHEDULER_SCOPE ?? (account ? 'cloud' : 'local')
    return new Service(runtime, scope, new Faults(env.LETTA_FAULTS))
  }

  /** Serves a client; whoever holds its line passes on the frames and the end. */
  accept(line: Line, client?: string, isOfAccount?: boolean): { frame(text: string): void; closed(): void } {
    // Taken out of `this` here, and the functions below are arrows, so a caller may hand them on
    // bare, as `runServer` does with `closed`.
    const { runtime, chats, faults, handlers } = this
    const connection = new Connection(line, client, isOfAccount)
    runtime.audience.connections.add(connection)
    return {
      frame: text => {
        const frame = readFrame<Frame>(text)
        // A frame that can't be read is dropped without a reply. Serving isn't awaited, so
        // requests of one client overlap and replies may come in another order; only
        // `runtime_start` holds back those after it.
        if (frame) void serve(handlers, { runtime, chats, connection, frame, faults })
      },
      closed: () => {
        runtime.audience.connections.delete(connection)
        chats.disconnected(connection)
        runtime.channelTool.forget(connection)
        runtime.borrowedTools.forget(connection)
      },
    }
  }

  /** On a polite signal: everything is stored and let go, then the process ends. */
  endWithProcess(closeDoor: () => void): void {
    // First the door is closed and the watching stopped, so that little new work arrives; then
    // chats and scheduler stop, and the store is closed after both, since they use it until then.
    // Commands get their own short wait at the end.
    const end = async () => {
      if (this.ending || this.faults.take('stop', 'ignore') !== undefined) return
      this.ending = true
      closeDoor()
      this.endWatch()
      const { runtime, chats, scheduler } = this
      const work = async () => {
        await Promise.all([chats.stop(), scheduler.stop()])
        await runtime.store.close()
      }
      // A failure is logged and ends the wait early; work that hangs is left after the time limit.
      await Promise.race([
        work().catch(error => runtime.log(`The end was not clean: ${error.message}`)),
        wait(END_WITHIN_MS),
      ])
      await Promise.race([endCommands(), wait(COMMANDS_END_WITHIN_MS)])
      // Ends the process outright, as a lost race leaves timers or unfinished work that could keep
      // it alive. The code is 0 even then.
      process.exit(0)
    }
    // Mostly a mod's doing; the chats of everybody else go on.
    for (const event of ['uncaughtException', 'unhandledRejection'] as const) {
      process.on(event, (error: unknown) =>
        this.runtime.log(`Unexpected: ${error instanceof Error ? error.stack : error}`),
      )
    }
    // The three signals share one `end`, so SIGINT followed by SIGTERM still ends things once.
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, end)
  }
}
