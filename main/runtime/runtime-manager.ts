import type { ChildProcess } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { endProcessTree, listProcesses } from '../../ground/programs/process-tree.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { resultWithin } from '../system/time-limit.ts'
import type { LettaProgram } from './letta-program.ts'
import { RestartPolicy } from './restart-policy.ts'
import { type LogLevel, type RuntimeStartOptions, startRuntimeProcess } from './runtime-process.ts'
import { clearStaleClaims } from './schedule-claims.ts'
import { TokenFiles } from './token-files.ts'

/** Where a ready runtime listens, and the secret that opens it. Both are new at every launch. */
export interface RuntimeEndpoint {
  url: string
  token: string
}

interface RuntimeEvents {
  log: [{ level: LogLevel; line: string }]
  ready: [RuntimeEndpoint]
  exited: [{ expected: false; reason: string }]
  recovering: [{ delayMs: number; attempt: number }]
  stuck: [reason: string]
}

interface RuntimeManagerOptions {
  program: LettaProgram
  policy?: RestartPolicy
  clock?: Clock
  /** How long the runtime may take to end by itself before it is killed. */
  politeMs?: number
  /** Ends a process with its descendants. */
  endTree?: typeof endProcessTree
}

/** How long a runtime may take until it listens. */
const STARTUP_LIMIT_MS = 120_000
const CANCELLED = 'The runtime connection was cancelled.'

/** Starts, watches, restarts and stops the one runtime that the application owns. */
export class RuntimeManager extends EventEmitter<RuntimeEvents> {
  readonly #program: LettaProgram
  readonly #policy: RestartPolicy
  readonly #clock: Clock
  readonly #politeMs: number
  readonly #endTree: typeof endProcessTree
  readonly #tokenFiles: TokenFiles

  /** What the current start was given; none when stopped. */
  #config: RuntimeStartOptions | null = null
  #process: ChildProcess | null = null
  #recoveries = 0
  #clearStartup = () => {}
  #cancelRecovery = () => {}
  #unsubscribeCredentials = () => {}

  /** A former child that may still live, or have left something alive: nothing is launched beside it. */
  #leaving: ChildProcess | null = null
  #ending: Promise<void> | null = null
  #leftoversEnded: Promise<void> | null = null

  constructor(options: RuntimeManagerOptions) {
    super()
    this.#program = options.program
    this.#policy = options.policy ?? new RestartPolicy()
    this.#clock = options.clock ?? systemClock
    this.#politeMs = options.politeMs ?? 8000
    this.#endTree = options.endTree ?? endProcessTree
    this.#tokenFiles = new TokenFiles(this.#program.runtimeStateDir(), error =>
      this.#log('error', `Could not remove the runtime's token file: ${error}`),
    )
  }

  /** Restarts since the last start. */
  get restartCount(): number {
    return this.#recoveries
  }

  /** Whether this very start is the current one. */
  runs(options: RuntimeStartOptions): boolean {
    return this.#config === options
  }

  /** Replaces whatever runs. Fails when the runtime can't be launched, or when it was stopped before that. */
  async start(options: RuntimeStartOptions): Promise<void> {
    this.stop()
    this.#config = options
    this.#policy.clear()
    this.#recoveries = 0
    const renewed = (token: string) => {
      if (this.#process) this.sendCredentials(this.#process, token)
    }
    this.#unsubscribeCredentials = options.credentials?.subscribe(renewed) ?? (() => {})
    await this.launch()
  }

  /** Ends the current start; given a start's options, only when that one is current. */
  stop(only?: RuntimeStartOptions): void {
    if (only && !this.runs(only)) return
    this.#tokenFiles.remove()
    this.#clearStartup()
    this.#cancelRecovery()
    this.#unsubscribeCredentials()
    this.#unsubscribeCredentials = () => {}
    this.#config = null
    const child = this.#process
    this.#process = null
    if (child) this.#endInBackground(child)
  }

  /** Waits until the runtime stopped last is gone, or the time is up. */
  async whenStopped(limitMs: number): Promise<void> {
    await this.#goneWithin(limitMs)
  }

  /** The same for callers that must be sure; `refusal` says what a runtime that stays means for them. */
  async whenStoppedStrict(
    limitMs: number,
    refusal = 'Runtime did not exit; native recovery was not published.',
  ): Promise<void> {
    if (this.#process || this.#config) throw new Error('Runtime has not been stopped.')
    if (!(await this.#goneWithin(limitMs))) throw new Error(refusal)
  }

  /** Hears every line of the runtime's output and the manager's own reports; gives the operation that ends it. */
  runtimeLog(listener: (entry: { level: LogLevel; line: string }) => void): () => void {
    this.on('log', listener)
    return () => this.off('log', listener)
  }

  sendCredentials(child: ChildProcess, accessToken: string): void {
    if (child !== this.#process || !child.connected) return
    child.send({ type: 'desktop_credentials', accessToken }, error => {
      if (error) this.#log('error', `Could not hand the runtime its sign-in: ${error}`)
    })
  }

  /** Starts one child for the current options. */
  async launch(): Promise<void> {
    const config = this.#config
    if (!config) return
    await this.#endEarlierRuntimes()
    if (this.runs(config)) await this.#clearScheduleClaims()
    if (!this.runs(config)) throw new Error(CANCELLED)

    let child: ChildProcess
    let ready = false
    let givenUp = false
    const began = this.#clock.now()
    const isCurrent = () => this.#process === child
    try {
      const { path, token } = this.#tokenFiles.create()
      child = startRuntimeProcess(this.#program, config, path, {
        line: (level, line) => this.#log(level, line),
        listening: url => {
          if (!isCurrent() || ready || givenUp) return
          ready = true
          this.#clearStartup()
          this.#tokenFiles.remove()
          this.emit('ready', { url, token })
        },
        credentialsWanted: () => {
          if (!isCurrent()) return
          try {
            this.sendCredentials(child, config.credentials!.current())
          } catch (error) {
            this.#log('error', `Could not hand the runtime its sign-in: ${error}`)
          }
        },
        ended: reason => {
          if (!isCurrent()) return
          const uptime = this.#clock.now() - began
          this.#tokenFiles.remove()
          this.#clearStartup()
          this.#process = null
          this.#endInBackground(child)
          this.emit('exited', { expected: false, reason })
          if (this.runs(config)) this.recover(uptime)
        },
      })
    } catch (error) {
      this.#tokenFiles.remove()
      throw error
    }
    this.#process = child
    this.#clearStartup = this.#clock.after(STARTUP_LIMIT_MS, () => {
      if (!isCurrent() || ready || child.pid === undefined) return
      givenUp = true
      this.#tokenFiles.remove()
      this.#log('error', `Runtime was not ready after ${STARTUP_LIMIT_MS / 1000}s; stopping it.`)
      this.#endInBackground(child)
    })
  }

  /** Schedules a restart after an unexpected exit, or gives up. */
  recover(uptimeMs: number): void {
    const config = this.#config
    const decision = this.#policy.decide(this.#clock.now(), uptimeMs)
    if (decision.action === 'give-up') {
      this.emit('stuck', `The runtime failed ${decision.failures} times in a row. Check the log, then start it again.`)
      return
    }
    const { delayMs, attempt } = decision
    this.#recoveries++
    this.#cancelRecovery = this.#clock.after(delayMs, () => {
      this.launch().catch(error => {
        if (this.#config === config) this.emit('stuck', `Could not restart the runtime: ${error}`)
      })
    })
    this.emit('recovering', { delayMs, attempt })
  }

  /** Two runtimes would write the same store: each earlier one has to be gone first. */
  async #endEarlierRuntimes(): Promise<void> {
    try {
      if (this.#leaving) await this.#end(this.#leaving)
      await (this.#leftoversEnded ??= this.#endLeftovers())
    } catch (error) {
      this.#leftoversEnded = null
      throw new Error('The previous Letta runtime could not be stopped, so no new one was started. Try again.', {
        cause: error,
      })
    }
  }

  /** A runtime outlives an application that was killed; its command line names a token file of this profile. */
  async #endLeftovers(): Promise<void> {
    const left = (await listProcesses()).filter(({ command }) => command.includes(this.#tokenFiles.commonPath))
    for (const { pid } of left) this.#log('info', `Ending a runtime left by an earlier run (process ${pid}).`)
    await Promise.all(left.map(({ pid }) => this.#endTree(pid, { politeMs: this.#politeMs })))
    this.#tokenFiles.removeLeftovers()
  }

  async #clearScheduleClaims(): Promise<void> {
    try {
      const cleared = await clearStaleClaims(join(this.#program.effectiveRuntimeHome(), '.letta'))
      if (cleared) this.#log('info', 'Cleared a stale schedule claim so schedules can run.')
    } catch (error) {
      this.#log('error', `Couldn't check the schedule claim: ${error}`)
    }
  }

  #end(child: ChildProcess): Promise<void> {
    this.#leaving = child
    this.#ending ??= this.#endTree(child, { politeMs: this.#politeMs })
      .then(() => {
        this.#leaving = null
      })
      .finally(() => {
        this.#ending = null
      })
    return this.#ending
  }

  #endInBackground(child: ChildProcess): void {
    this.#end(child).catch(error => this.#log('error', `Could not stop the runtime: ${error}`))
  }

  /** Whether nothing of the runtime stopped last is left before the time is up. */
  async #goneWithin(limitMs: number): Promise<boolean> {
    if (!this.#leaving) return true
    const gone = this.#end(this.#leaving).then(
      () => true,
      () => false,
    )
    return resultWithin(this.#clock, gone, limitMs, false)
  }

  #log(level: LogLevel, line: string): void {
    this.emit('log', { level, line })
  }
}
