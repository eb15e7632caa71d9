// Signs in to providers with the Letta program's own "connect" command: it prints a link, a code or a question, which go
// to the window, and it ends when the person has signed in.
import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import type { AppEvent } from '../../bridge/events.ts'
import type { Backend } from '../../bridge/records/settings.ts'
import { endProcessTree, hasEnded } from '../../ground/programs/process-tree.ts'
import type { Live } from '../live/live.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { systemClock } from '../system/clock.ts'
import { settledWithin } from '../system/settled-within.ts'
import type { CloudAccess } from './cloud-api.ts'
import type { Providers } from './providers.ts'
import { cleanLine, OutputLines, readSignInOutput } from './sign-in-output.ts'

const SIGN_IN_LIMIT_MS = 900_000
/** What a program wrote last often arrives after the news of its end. */
const LAST_WORDS_MS = 250

/** What "connect" takes where the provider's id isn't enough. This one asks for a code, not for a way back from the browser. */
const CONNECT_ARGS = new Map([['openai-codex-oauth', ['codex', '--method', 'device-code']]])
const UNSUPPORTED = ['openai-oauth']
const NOT_COMPLETED = 'Sign-in did not complete.'

interface Session {
  providerId: string
  child: ChildProcessWithoutNullStreams
  output: OutputLines
  cancelTimer(): void
  /** Whether a program that ended well has made the connection. */
  isConnected(): Promise<boolean>
}

interface Services {
  live: Live
  program: LettaProgram
  providers: Providers
  cloudAccess: CloudAccess
}

export class ProviderSignIns {
  readonly #services: Services
  readonly #sessions = new Map<string, Session>()
  /** Programs that were told to end and may still run. */
  readonly #ending = new Set<ChildProcess>()
  #emit: (event: AppEvent) => void = () => {}
  #closed = false

  constructor(services: Services) {
    this.#services = services
  }

  /** Takes what tells the window how a sign-in goes. */
  initProviderSignIn(emit: (event: AppEvent) => void): void {
    this.#emit = emit
  }

  async startProviderSignIn(providerId: string): Promise<{ sessionId: string }> {
    const { live, program, providers, cloudAccess } = this.#services
    const { backend } = live.settings.getConnectionConfig()
    const provider = (await providers.listProviders()).find(({ id }) => id === providerId)
    if (!provider?.oauth || provider.unavailable || UNSUPPORTED.includes(providerId)) {
      throw new Error("This provider can't be signed in to from Tallowmere yet.")
    }
    const onCloud = backend === 'cloud'
    const account = onCloud ? await cloudAccess() : null
    const script = program.resolveLettaCli()
    // From here on nothing waits, so neither a second start nor the end of the application comes in between.
    if (this.#closed) throw new Error('Tallowmere is closing.')
    for (const session of this.#sessions.values()) if (session.providerId === providerId) this.#stop(session)

    const connect = (!onCloud && CONNECT_ARGS.get(providerId)) || [providerId]
    const child = spawn(program.executable, [script, '--backend', onCloud ? 'api' : 'local', 'connect', ...connect], {
      env: program.runtimeChildEnv(account ? { LETTA_API_KEY: account.token, LETTA_BASE_URL: account.baseUrl } : {}),
      windowsHide: true,
      // A process group of its own: what it started can still be found when it has ended.
      detached: process.platform !== 'win32',
    })
    const sessionId = randomUUID()
    const known = provider.connections.map(({ name }) => name)
    this.#sessions.set(sessionId, {
      providerId,
      child,
      output: new OutputLines(),
      cancelTimer: live.clock.after(SIGN_IN_LIMIT_MS, () => this.#timeOut(sessionId)),
      isConnected: () => this.#isConnected(backend, providerId, known),
    })
    this.#watch(sessionId, child)
    return { sessionId }
  }

  answerProviderSignIn(sessionId: string, text: string): void {
    const input = this.#sessions.get(sessionId)?.child.stdin
    if (!input?.writable) throw new Error('This sign-in has already ended.')
    input.write(`${text}\n`)
  }

  /** The window isn't told: whoever cancels knows. */
  cancelProviderSignIn(sessionId: string): void {
    const session = this.#sessions.get(sessionId)
    if (!session) return
    this.#sessions.delete(sessionId)
    this.#stop(session)
  }

  /** For the end of the application: none begins any more, until `reopen`. */
  cancelAllProviderSignIns(): void {
    this.#closed = true
    for (const sessionId of [...this.#sessions.keys()]) this.cancelProviderSignIn(sessionId)
  }

  /** Completes when every program that was told to end has done so; fails when one lives on. */
  async whenEnded(): Promise<void> {
    await Promise.all([...this.#ending].map(child => this.#end(child)))
  }

  reopen(): void {
    this.#closed = false
  }

  #watch(sessionId: string, child: ChildProcessWithoutNullStreams): void {
    const { output, providerId } = this.#sessions.get(sessionId)!
    for (const stream of [child.stdout, child.stderr]) {
      const read = output.stream()
      stream.setEncoding('utf8').on('data', (piece: string) => {
        read(piece)
        if (!this.#sessions.has(sessionId)) return
        const state = { providerId, ...readSignInOutput(output.lines) }
        this.#emit({ type: 'signin.update', sessionId, state })
      })
    }
    // An answer to a program that has just ended goes nowhere, and its end is told anyway.
    child.stdin.on('error', () => {})
    child.on('error', error => this.#finish(sessionId, `Could not start sign-in: ${error.message}`))
    child.on('exit', code => void this.#ended(sessionId, code))
  }

  async #ended(sessionId: string, code: number | null): Promise<void> {
    const session = this.#sessions.get(sessionId)
    if (!session) return
    const closed = new Promise(done => session.child.once('close', done))
    await settledWithin(systemClock, closed, LAST_WORDS_MS)
    if (code !== 0) return this.#finish(sessionId, failureIn(session.output.lines) ?? NOT_COMPLETED)
    const connected = await session.isConnected()
    if (connected) this.#services.providers.noteSignIn()
    this.#finish(sessionId, connected ? undefined : NOT_COMPLETED)
  }

  /**
   * The program connects the runtime of this computer, or the account. A server of the person's own may be another
   * runtime, which then knows nothing of it.
   */
  async #isConnected(backend: Backend, providerId: string, known: string[]): Promise<boolean> {
    if (backend !== 'remote') return true
    const providers = await this.#services.providers.listProviders().catch(() => [])
    const provider = providers.find(({ id }) => id === providerId)
    return provider?.connections.some(({ name }) => !known.includes(name)) ?? false
  }

  #timeOut(sessionId: string): void {
    const session = this.#sessions.get(sessionId)
    this.#finish(sessionId, 'Sign-in timed out. Try again.')
    if (session) this.#stop(session)
  }

  /** Tells the window once how a sign-in ended: well, unless there is an error. */
  #finish(sessionId: string, error?: string): void {
    const session = this.#sessions.get(sessionId)
    if (!session) return
    this.#sessions.delete(sessionId)
    session.cancelTimer()
    this.#emit({ type: 'signin.finished', sessionId, ok: error === undefined, ...(error !== undefined && { error }) })
  }

  #stop({ child, cancelTimer }: Session): void {
    cancelTimer()
    if (hasEnded(child)) return
    this.#ending.add(child)
    this.#end(child).catch(error => console.warn(`[sign-in] ${error.message}`))
  }

  async #end(child: ChildProcess): Promise<void> {
    await endProcessTree(child)
    this.#ending.delete(child)
  }
}

function failureIn(lines: string[]): string | undefined {
  const line = lines.map(cleanLine).findLast(line => /fail|error/i.test(line))
  return line?.trim()
}
