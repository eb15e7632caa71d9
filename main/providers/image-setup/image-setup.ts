// Sets up making pictures with a ChatGPT account: installs Codex, and signs it in. One session at a time; one that has
// ended says nothing more, however long its work takes to wind down.
import type { AppEvent, ImageSetupState } from '../../../bridge/events.ts'
import type { ImageConnectStatus } from '../../../bridge/requests/images.ts'
import type { Clock } from '../../system/clock.ts'
import { ChildPrograms } from '../../system/programs/child-programs.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { installCodex } from './codex-install.ts'
import { type CodexSignIn, LOGIN_STARTS, LoginOutput, readCodexLogin, readCodexStatus } from './codex-output.ts'
import { codexTriple, notPublished } from './codex-release.ts'
import { type CodexProgram, grokStatus, type ImageComputer, resolveCodex } from './image-programs.ts'
import { inWords } from './install-error.ts'

/**
 * Twenty minutes, counted from `startImageSetup`, so the time a session spends waiting for a
 * former one's work uses up part of it.
 */
const INSTALL_LIMIT_MS = 1_200_000
const LOGIN_LIMIT_MS = 960_000
const STATUS_LIMIT_MS = 30_000
const KEPT_STATUS_OUTPUT = 8000

/**
 * What differs between the two steps. `begins` is spread into the first state, and `tooLong`
 * becomes the error of a session whose timer fires. A sign-in has no measurable progress, hence
 * null.
 */
const STEPS = {
  install: {
    begins: { progress: 0, message: 'Getting Codex ready…' },
    limitMs: INSTALL_LIMIT_MS,
    tooLong: 'The download took too long and was stopped.',
  },
  login: {
    begins: { progress: null, message: LOGIN_STARTS },
    limitMs: LOGIN_LIMIT_MS,
    tooLong: 'The sign-in timed out. Try again.',
  },
}

type Mode = 'browser' | 'device'

/**
 * `state` is replaced on each change, not altered in place. `stop` is aborted at every ending,
 * success included, so an aborted signal doesn't tell how the session went.
 */
interface ImageSetupSession {
  id: string
  state: ImageSetupState
  stop: AbortController
  cancelTimer(): void
}

/**
 * A session lives in `#session` from `startImageSetup` until `#end`, while its work may run on in
 * `#work`. After an await, code compares its session with `#session` to learn whether it may still
 * speak. The time limit, success and failure all meet in `#settle`; cancelling goes straight to
 * `#end`.
 */
export class ImageSetup {
  readonly #computer: ImageComputer
  readonly #clock: Clock
  readonly #installCodex: typeof installCodex
  readonly #programs = new ChildPrograms()
  #emit: (event: AppEvent) => void = () => {}
  #session: ImageSetupSession | null = null
  #counter = 0
  /** Of the latest session, until nothing of it runs any more. */
  #work: Promise<void> | null = null
  /**
   * Aborted while the application closes. It refuses new sessions and also stops status checks
   * that are running, which belong to no session's `stop`.
   */
  #closing = new AbortController()

  constructor(computer: ImageComputer, clock: Clock, install = installCodex) {
    this.#computer = computer
    this.#clock = clock
    this.#installCodex = install
  }

  /** Takes what tells the window how a session goes. */
  initImageSetup(emit: (event: AppEvent) => void): void {
    this.#emit = emit
  }

  /**
   * Asks Codex itself about the account, so an answer can take up to the status limit. `busy` is
   * read after that wait and describes the moment of the answer, not of the question.
   */
  async imageConnectStatus(): Promise<ImageConnectStatus> {
    const { platform, arch } = this.#computer
    const program = resolveCodex(this.#computer)
    const signIn = await this.#codexSignInStatus(program)
    return {
      codex: {
        supported: codexTriple(platform, arch) !== null,
        installed: program !== null,
        source: program?.source ?? null,
        version: program?.version ?? null,
        ...signIn,
        busy: this.#session !== null,
      },
      grok: grokStatus(this.#computer),
    }
  }

  /** Its first events may reach the window before the id does. */
  startImageSetup(step: ImageSetupState['step'], mode: Mode = 'browser'): { sessionId: string } {
    // A second call gets the running session's id, even when it names another step or mode. Its
    // own arguments are then ignored.
    if (this.#session) return { sessionId: this.#session.id }
    const { platform, arch } = this.#computer
    if (this.#closing.signal.aborted) throw new Error('Tallowmere is closing.')
    if (step === 'install' && !codexTriple(platform, arch)) throw new Error(notPublished(platform, arch))
    if (step === 'login' && !resolveCodex(this.#computer)) {
      throw new Error("Set up image generation first: Codex isn't installed yet.")
    }
    const { begins, limitMs, tooLong } = STEPS[step]
    // The counter keeps ids apart that are made in the same millisecond: at time 1000 the first
    // session is "rs-1", and the next one "rs-2".
    const session: ImageSetupSession = {
      id: `${this.#clock.now().toString(36)}-${++this.#counter}`,
      state: { step, phase: 'working', url: null, code: null, ...begins },
      stop: new AbortController(),
      cancelTimer: this.#clock.after(limitMs, () => this.#settle(session, tooLong)),
    }
    // Must be set before `#run` is called: without a former session to wait for, `#run` goes on at
    // once and would take its own session for an ended one.
    this.#session = session
    log(session, `${step} started`)
    // A later session may have put its own work in `#work` by the time this one winds down, so
    // only the promise that is still there is cleared. Each work waits for the one before it, so
    // waiting for the latest covers them all.
    const work = this.#run(session, mode, this.#work).then(() => {
      if (this.#work === work) this.#work = null
    })
    this.#work = work
    return { sessionId: session.id }
  }

  /** The window isn't told: whoever cancels knows. */
  cancelImageSetup(sessionId: string): void {
    const session = this.#session
    // An id of a session that has already ended is ignored, so a late cancel can't hit its
    // successor.
    if (session?.id !== sessionId) return
    log(session, 'cancelled')
    this.#end(session)
  }

  /** For the end of the application: nothing begins any more, until `reopen`. */
  cancelAllImageSetup(): void {
    if (this.#session) this.cancelImageSetup(this.#session.id)
    this.#closing.abort()
  }

  /** Fails when a program that was told to end lives on. */
  async whenEnded(): Promise<void> {
    // The work comes first, because until it is over it may still start programs.
    await this.#work
    await this.#programs.whenEnded()
  }

  /**
   * An aborted signal stays aborted, so a new controller is needed. Checks begun earlier keep the
   * old signal.
   */
  reopen(): void {
    this.#closing = new AbortController()
  }

  /** Waits for a cancelled session's work: its clearing up would remove this one's files, its sign-in holds the port. */
  async #run(session: ImageSetupSession, mode: Mode, former: Promise<void> | null): Promise<void> {
    if (former) await former
    // This session may itself have been cancelled or timed out during the wait; then nothing of it
    // begins.
    if (session !== this.#session) return
    try {
      await (session.state.step === 'install' ? this.#install(session) : this.#login(session, mode))
      this.#settle(session)
    } catch (error) {
      const { message } = error as Error
      // Published before settling, because `#settle` clears `#session` and `#publish` would then
      // stay silent. After a cancel both calls say nothing, so the error that the abort causes
      // never reaches the window.
      this.#publish(session, { phase: 'error', message })
      this.#settle(session, message)
    }
    // A program that doesn't end was logged, and holds up the quit.
    await this.#programs.whenEnded().catch(() => {})
  }

  async #install(session: ImageSetupSession): Promise<void> {
    const { managedCodexRoot: root, platform, arch } = this.#computer
    const onProgress = (progress: number | null) => {
      // Progress of 0.251 and then 0.254 both give "25%", so only the first is published. The text
      // is compared rather than the number, which also keeps repeated nulls quiet.
      const message = progress === null ? 'Downloading Codex…' : `Downloading Codex… ${Math.round(progress * 100)}%`
      // The package comes in thousands of pieces, and the window shows whole percents.
      if (message !== session.state.message) this.#publish(session, { progress, message })
    }
    try {
      await this.#installCodex({ root, triple: codexTriple(platform, arch), signal: session.stop.signal, onProgress })
    } catch (error) {
      // A cancelled install fails here too, by its abort, and that isn't worth a warning.
      if (session === this.#session) console.warn(`[image-setup] ${session.id}: install failed`)
      throw inWords(error)
    }
    if (session !== this.#session) return
    this.#publish(session, { phase: 'done', progress: 1, message: 'Codex is ready. Next, sign in with ChatGPT.' })
    log(session, 'install finished')
  }

  async #login(session: ImageSetupSession, mode: Mode): Promise<void> {
    // Looked up again, since Codex may have gone while this session waited for the former one.
    const program = resolveCodex(this.#computer)
    if (!program) throw new Error("Codex isn't installed any more, so there's nothing to sign in to.")
    const output = new LoginOutput()
    // All the output so far is read again with each piece, as a link or code may arrive split. An
    // error found here only changes the phase; the session ends when the command exits.
    const onOutput: LoginOutput['add'] = (piece, stream) => {
      output.add(piece, stream)
      const { url, code, message, error } = readCodexLogin(output.lines)
      this.#publish(session, { phase: error ? 'error' : 'waiting', url, code, message })
    }
    const line = commandLine(program, mode === 'device' ? ['login', '--device-auth'] : ['login'])
    const exitCode = await this.#programs.run(line, { signal: session.stop.signal, onOutput }).catch(error => {
      throw new Error(`The ChatGPT sign-in couldn't be started: ${error.message}`)
    })
    log(session, `sign-in command exited with code ${exitCode}`)
    if (session !== this.#session) return
    if (exitCode !== 0) throw new Error(readCodexLogin(output.lines).error ?? "The sign-in didn't finish. Try again.")

    // The link and the code have served their purpose, and `#publish` would keep them in the state
    // unless they are set to null.
    this.#publish(session, { phase: 'working', url: null, code: null, message: 'Checking the connection…' })
    // An exit code of 0 isn't taken as proof: Codex is asked which account it has now. That can
    // take seconds, so the session is checked once more afterwards.
    requireChatGpt(await this.#codexSignInStatus(resolveCodex(this.#computer)))
    if (session !== this.#session) return
    this.#publish(session, { phase: 'done', message: 'ChatGPT is connected.' })
    log(session, 'sign-in confirmed')
  }

  /** A Codex that can't be started, or doesn't answer in time, counts as not signed in. */
  async #codexSignInStatus(program: CodexProgram | null): Promise<CodexSignIn> {
    if (!program) return { signedIn: false, authMode: null, detail: "Codex isn't installed." }
    let output = ''
    const onOutput = (piece: string) => {
      // Keeps the end of the output: 7,990 characters and a piece of 20 make 8,010, and the oldest
      // 10 are dropped.
      output = (output + piece).slice(-KEPT_STATUS_OUTPUT)
    }
    const exitCode = await withTimeLimit(this.#clock, STATUS_LIMIT_MS, limit => {
      const signal = AbortSignal.any([limit, this.#closing.signal])
      return this.#programs.run(commandLine(program, ['login', 'status']), { signal, onOutput })
    }).catch(() => null)
    // A failed or stopped check has null for its exit code, and whatever it printed before is
    // still passed on.
    return readCodexStatus(output, exitCode)
  }

  /**
   * Fields that `change` leaves out keep their values. A new object is made each time, so states
   * already sent don't change afterwards.
   */
  #publish(session: ImageSetupSession, change: Partial<ImageSetupState>): void {
    session.state = { ...session.state, ...change }
    if (session === this.#session)
      this.#emit({ type: 'imagesetup.update', sessionId: session.id, state: session.state })
  }

  /** Tells the window once how a session ended: well, unless there is an error. */
  #settle(session: ImageSetupSession, error?: string): void {
    // Whoever comes first decides the ending. A timer that fires before the work fails makes the
    // later call return here.
    if (session !== this.#session) return
    // The session ends before the window hears of it, so a next step started in answer to the
    // event gets a session of its own.
    this.#end(session)
    this.#emit({ type: 'imagesetup.finished', sessionId: session.id, ok: error === undefined, ...(error && { error }) })
  }

  /**
   * `#session` is cleared before the abort, because abort listeners run at once and what they
   * publish must already count as late.
   */
  #end(session: ImageSetupSession): void {
    this.#session = null
    session.cancelTimer()
    session.stop.abort()
  }
}

const log = ({ id }: ImageSetupSession, what: string) => console.log(`[image-setup] ${id}: ${what}`)

const commandLine = ({ command, prefix, env }: CodexProgram, args: string[]) => ({
  command,
  args: [...prefix, ...args],
  env,
})

/**
 * Returns quietly only for a ChatGPT account. The API key is told apart from other kinds because
 * it changes who is billed.
 */
function requireChatGpt({ signedIn, authMode, detail }: CodexSignIn): void {
  if (!signedIn) {
    throw new Error(
      "Codex finished the sign-in but still reports no account, so images aren't connected yet. Try again.",
    )
  }
  if (authMode === 'api-key') {
    throw new Error(
      'Codex is now signed in with an OpenAI API key, not a ChatGPT account. Images will be billed to that key rather than using a ChatGPT plan. Sign out of Codex and sign in again to use a ChatGPT account.',
    )
  }
  if (authMode !== 'chatgpt') throw new Error(`Codex is signed in, but not with a ChatGPT account (${detail}).`)
}
