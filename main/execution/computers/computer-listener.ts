// Remote Access: while it is on, a listener offers this computer to the account. At most one lives at a time.
import type { ChildProcess } from 'node:child_process'
import { isDeepStrictEqual } from 'node:util'
import { describeError } from '../../../bridge/describe-error.ts'
import type { ComputerStatus } from '../../../bridge/records/connection.ts'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import type { RuntimeBackend } from '../../live/cloud-link.ts'
import type { ComputerIdentity } from '../../live/higher-rooms.ts'
import type { Timer } from '../../live/turn.ts'
import { type Clock, systemClock } from '../../system/clock.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'
import { type ListenerProgram, startListenerProcess } from './listener-process.ts'

const MIN_BACKOFF_MS = 2000
const MAX_BACKOFF_MS = 60_000
/** A listener that was online for longer than this didn't fail at its start. */
const STEADY_MS = 60_000

/** This computer as the account knows it now; another `launch` is another listener. */
export interface DesktopIdentity {
  deviceId: string
  launch: number
  account: string
}

interface Wanted {
  backend: RuntimeBackend
  identity: ComputerIdentity
}

/** One start of the listener, until its process has exited. */
interface Launch {
  number: number
  process: ChildProcess
  connectedAt?: number
  /** It works on something. */
  isWorking?: boolean
  /** The last line of its standard error. */
  complaint?: string
  credentials?: RuntimeBackend['credentials']
  unsubscribe?: () => void
  /** Once it was told to end. What it says from then on counts for nothing. */
  termination?: Promise<void>
  refusesToEnd?: boolean
}

export class ComputerListener {
  readonly #program: ListenerProgram
  readonly #clock: Clock
  readonly #endProcess: (child: ChildProcess) => Promise<void>
  readonly #listeners = new Set<(status: ComputerStatus) => void>()
  #status: ComputerStatus = { state: 'off', name: null }
  #wanted: Wanted | null = null
  /** A listener has its name for life, so a new one waits until nothing is cut off by a restart. */
  #nextName: string | null = null
  #launch: Launch | null = null
  #launches = 0
  #restart: Timer | null = null
  #backoff = MIN_BACKOFF_MS
  #closing = false

  constructor(program: ListenerProgram, clock: Clock = systemClock, endProcess = endProcessTree) {
    this.#program = program
    this.#clock = clock
    this.#endProcess = endProcess
  }

  computerStatus = (): ComputerStatus => this.#status

  onComputerStatus(listener: (status: ComputerStatus) => void): () => void {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  /** Only while the listener is online. */
  connectedDesktopIdentity(): DesktopIdentity | null {
    const { deviceId, account = '' } = this.#wanted?.identity ?? {}
    const isOnline = this.#status.state === 'connected' || this.#status.state === 'working'
    return this.#current && isOnline && deviceId ? { deviceId, account, launch: this.#current.number } : null
  }

  /** Says what is wanted now. A listener that already is that goes on, with the newest sign-in; one at work keeps its name. */
  setComputerListener = (backend: RuntimeBackend | null, on: boolean, identity: ComputerIdentity | null): void => {
    if (this.#closing) return
    const before = configurationOf(this.#wanted)
    const name = this.#current?.isWorking ? this.#wanted?.identity.name : undefined
    this.#wanted = backend && on && identity ? { backend, identity: { ...identity, ...(name && { name }) } } : null
    this.#nextName = identity?.name ?? null
    if (!isDeepStrictEqual(configurationOf(this.#wanted), before)) this.#replace()
    else if (this.#current && this.#bindCredentials(this.#current)) this.#sendToken(this.#current)
  }

  /** For the quit: no listener starts again in this process. */
  shutdownComputerListener = (): void => {
    this.#closing = true
    this.#wanted = null
    this.#replace()
  }

  computerListenerStopped = async (): Promise<void> => {
    if (!this.#closing) throw new Error('The computer listener must be shut down before waiting for exit.')
    await this.#launch?.termination?.catch(cause => {
      throw new Error('The owned computer listener did not exit; shutdown and installation are blocked.', { cause })
    })
  }

  get #current(): Launch | null {
    return this.#launch?.termination ? null : this.#launch
  }

  #replace(): void {
    this.#restart?.()
    this.#backoff = MIN_BACKOFF_MS
    this.#takeName()
    if (this.#current) this.#terminate(this.#current)
    this.#reconcile()
  }

  /** Gives whether it is another one than before. */
  #takeName(): boolean {
    const [wanted, name] = [this.#wanted, this.#nextName]
    if (!wanted || !name || wanted.identity.name === name) return false
    this.#wanted = { ...wanted, identity: { ...wanted.identity, name } }
    return true
  }

  #terminate(launch: Launch): void {
    launch.unsubscribe?.()
    launch.termination = this.#endProcess(launch.process)
    launch.termination.catch(() => {
      launch.refusesToEnd = true
      if (this.#launch === launch) this.#reconcile()
    })
  }

  /** A successor starts only when the one before has exited. */
  #reconcile(): void {
    if (this.#launch?.refusesToEnd) {
      this.#show('error', 'The owned computer listener did not exit; replacement and shutdown are blocked.')
    } else if (this.#launch) this.#show('reconnecting')
    else if (this.#wanted) this.#start()
    else this.#publish({ state: 'off', name: null })
  }

  #start(): void {
    this.#takeName()
    const { backend, identity } = this.#wanted!
    this.#show('starting')
    try {
      const launch: Launch = {
        number: ++this.#launches,
        process: startListenerProcess(this.#program, backend, identity, {
          state: state => this.#heard(launch, state),
          complaint: line => this.#complained(launch, line),
          credentialsWanted: () => this.#sendToken(launch),
          failed: error => this.#failed(launch, error),
          exited: code => this.#exited(launch, code),
        }),
      }
      this.#launch = launch
      this.#bindCredentials(launch)
    } catch (error) {
      this.#show('error', describeError(error))
      this.#scheduleRestart()
    }
  }

  #heard(launch: Launch, state: ComputerStatus['state']): void {
    if (launch !== this.#current) return
    if (state === 'connected') launch.connectedAt ??= this.#clock.now()
    if (state === 'connected' || state === 'working') launch.isWorking = state === 'working'
    if (state === 'connected' && !launch.isWorking && this.#takeName()) {
      this.#replace()
      return
    }
    this.#show(state, state === 'error' ? (launch.complaint ?? 'The Letta listener reported an error.') : undefined)
  }

  #complained(launch: Launch, line: string): void {
    if (launch !== this.#current) return
    launch.complaint = withoutSecrets(line, [launch.credentials?.current(), this.#wanted?.backend.env.LETTA_API_KEY])
    console.warn(`[computer] ${launch.complaint}`)
    // The reason comes through another pipe than the state, and may be the later one.
    if (this.#status.state === 'error') this.#show('error', launch.complaint)
  }

  #failed(launch: Launch, error: Error): void {
    const isCurrent = launch === this.#current
    if (isCurrent) this.#show('error', error.message)
    if (launch.process.pid !== undefined || !this.#forget(launch)) return
    if (isCurrent) this.#scheduleRestart()
    else this.#reconcile()
  }

  #exited(launch: Launch, code: number | null): void {
    if (!this.#forget(launch)) return
    if (launch.termination) {
      this.#reconcile()
      return
    }
    // The tools that it ran don't end with a crash.
    this.#endProcess(launch.process).catch(error => console.warn(`[computer] ${describeError(error)}`))
    const now = this.#clock.now()
    if (now - (launch.connectedAt ?? now) > STEADY_MS) this.#backoff = MIN_BACKOFF_MS
    this.#show('reconnecting', launch.complaint ?? `The Letta listener stopped (${code ?? 'signal'}).`)
    this.#scheduleRestart()
  }

  /** Gives whether it was still known. */
  #forget(launch: Launch): boolean {
    if (this.#launch !== launch) return false
    launch.unsubscribe?.()
    this.#launch = null
    return true
  }

  #scheduleRestart(): void {
    this.#restart?.()
    this.#restart = this.#clock.after(this.#backoff, () => this.#reconcile())
    this.#backoff = Math.min(this.#backoff * 2, MAX_BACKOFF_MS)
  }

  /** Gives whether they are others than before. */
  #bindCredentials(launch: Launch): boolean {
    const credentials = this.#wanted?.backend.credentials
    if (credentials === launch.credentials) return false
    launch.unsubscribe?.()
    launch.credentials = credentials
    launch.unsubscribe = credentials?.subscribe(token => this.#sendToken(launch, token))
    return true
  }

  #sendToken(launch: Launch, accessToken = launch.credentials?.current()): void {
    if (launch !== this.#current || !accessToken || !launch.process.connected) return
    launch.process.send({ type: 'desktop_credentials', accessToken }, error => {
      if (error) console.warn(`[computer] couldn't pass the sign-in: ${error.message}`)
    })
  }

  #show(state: ComputerStatus['state'], error?: string): void {
    this.#publish({ state, name: this.#wanted?.identity.name ?? this.#status.name, ...(error && { error }) })
  }

  #publish(status: ComputerStatus): void {
    if (isDeepStrictEqual(status, this.#status)) return
    this.#status = status
    for (const listener of this.#listeners) {
      try {
        listener(status)
      } catch (error) {
        console.warn(`[computer] status listener failed: ${describeError(error)}`)
      }
    }
  }
}

/** What a listener can't change while it runs. With a sign-in it never sees the API key. */
function configurationOf(wanted: Wanted | null) {
  if (!wanted) return null
  const { env, credentials } = wanted.backend
  const isSignedIn = credentials !== undefined
  return { ...wanted.identity, isSignedIn, env: isSignedIn ? { ...env, LETTA_API_KEY: '' } : env }
}
