// Decides when to look for an update, when to offer one, and how the application makes room for its installer.
import { existsSync } from 'node:fs'
import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AppEvent } from '../../bridge/events.ts'
import type { UpdateCheck, UpdateReady } from '../../bridge/records/connection.ts'
import type { Clock } from '../system/clock.ts'
import { every } from '../system/every.ts'
import type { InstallAttempts } from './install-attempts.ts'
import { QuitHold } from './quit-hold.ts'
import { notesText, type Release } from './release-record.ts'
import type { Updater } from './updater.ts'

const FIRST_CHECK_MS = 15_000
/**
 * Six hours.
 */
const CHECK_EVERY_MS = 21_600_000
/**
 * How many turns of the event loop an install is watched for a failed start, which the updater
 * reports by event and not by throwing.
 */
const WATCHED_TURNS = 16

const NOT_READY =
  "That update is no longer ready to install. Tallowmere will download it again and offer it when it's ready."
const NOT_STOPPED =
  'Tallowmere could not stop everything it had started, so the update was not installed. Quit Tallowmere and open it again, then choose Restart to update.'
const NOT_STARTED =
  'The update could not be installed, and Tallowmere has already stopped its background work to get ready for it. Quit Tallowmere and open it again; the update will be offered again once it has downloaded.'

/** A reply is being written, which an install would end. Nothing was stopped. */
export class ReplyRunningError extends Error {}

interface SelfUpdateOptions {
  updater: Updater
  attempts: InstallAttempts
  emit(event: AppEvent): void
  clock: Clock
  /** The running version. */
  version: string
  packaged: boolean
  platform?: NodeJS.Platform
}

/**
 * The updater's events fill `#ready` or `#held`, and `installUpdate` takes `#ready` through
 * checking the file, stopping the application's work and starting the installer. Failed downloads
 * and failed installs arrive as the same 'error' event; `#downloading` and `#phase` tell them
 * apart.
 */
export class SelfUpdate {
  readonly #options: SelfUpdateOptions
  readonly #hold: QuitHold
  readonly #isMac: boolean
  /** On offer. */
  #ready: UpdateReady | undefined
  /** Downloaded, but offered only when the person asks. */
  #held: UpdateReady | undefined
  /**
   * True from 'available' until 'downloaded' or 'error'.
   */
  #downloading = false
  #install: Promise<void> | undefined
  /**
   * 'installing' lasts while `install()` runs, 'launched' from its return until the watching ends.
   * Only an error in the latter holds back the next quit.
   */
  #phase: 'idle' | 'installing' | 'launched' = 'idle'
  #installError: string | undefined
  /** What takes back that the next quit is the installer's. */
  #undo = () => {}

  constructor(options: SelfUpdateOptions) {
    this.#options = options
    this.#hold = new QuitHold(options.clock)
    this.#isMac = (options.platform ?? process.platform) === 'darwin'
  }

  /**
   * Call it once, since a second call would add the listeners and timers again. The attempts are
   * read first because `#onDownloaded` judges by them.
   */
  initUpdater(): void {
    const { packaged, updater, attempts, clock, version } = this.#options
    if (!packaged || this.#isMac) return
    attempts.read(version)
    updater.on('available', () => {
      this.#downloading = true
    })
    updater.on('downloaded', release => this.#onDownloaded(release))
    updater.on('error', error => this.#onError(error))
    clock.after(FIRST_CHECK_MS, () => {
      this.#checkUnasked()
      every(clock, CHECK_EVERY_MS, () => this.#checkUnasked())
    })
  }

  updateReady = (): UpdateReady | null => this.#ready ?? null

  checkForUpdatesNow = async (): Promise<UpdateCheck> => {
    const { packaged, updater, attempts, version: running } = this.#options
    if (!packaged) return { status: 'not-installed' }
    if (this.#isMac) return { status: 'error', message: 'Mac diagnostic builds are updated manually.' }
    if (this.#ready) return { status: 'ready', version: this.#ready.version }
    // With the count forgotten, a download that ends later is offered too, however often it was
    // tried before.
    attempts.forget()
    if (this.#held && this.#hasInstaller()) {
      // Taken out first, because `#offer` clears `#held`.
      const { version } = this.#held
      this.#offer(this.#held)
      return { status: 'ready', version }
    }
    try {
      const { version, newer } = await updater.check()
      if (!newer) return { status: 'up-to-date', version: running }
      // Read again: a download that was already running may have ended during the check.
      const ready = this.updateReady()
      return ready ? { status: 'ready', version: ready.version } : { status: 'downloading', version }
    } catch (error) {
      // One line of at most 200 characters, as the person gets to see it.
      return { status: 'error', message: (error as Error).message.split('\n', 1)[0]!.slice(0, 200) }
    }
  }

  /**
   * `prepare` ends all that the application owns and lets the installer's quit pass; `undo` takes the latter back.
   * Who asks again meanwhile waits for the same install.
   */
  installUpdate(prepare: () => Promise<void>, undo: () => void): Promise<void> {
    // A second caller's `prepare` and `undo` are ignored while an install is pending. Success and
    // failure both clear the field, so a later call starts afresh.
    this.#install ??= this.#installReady(prepare, undo).finally(() => {
      this.#install = undefined
    })
    return this.#install
  }

  async #installReady(prepare: () => Promise<void>, undo: () => void): Promise<void> {
    const { updater, attempts } = this.#options
    const asked = this.#ready
    if (!asked) throw new Error('No update is ready yet.')
    // Checked before `prepare`, so that a damaged download doesn't cost the person their running
    // work.
    if (!(await updater.isSound())) {
      this.#ready = undefined
      throw new Error(NOT_READY)
    }
    try {
      await prepare()
    } catch (error) {
      // Passed on unchanged, so that the caller can recognise it. The update stays on offer.
      if (error instanceof ReplyRunningError) throw error
      console.error(`[updater] could not get ready to install: ${(error as Error).message}`)
      throw new Error(NOT_STOPPED, { cause: error })
    }

    // A newer one may have been downloaded meanwhile: then it is the one that is installed.
    attempts.note((this.#ready ?? asked).version)
    // These three are set before `install()`, because a spawn that throws emits 'error' within
    // that call and `#onError` reads them.
    this.#installError = undefined
    this.#undo = undo
    this.#phase = 'installing'
    updater.install()
    const isUnderWay = () => this.#installError === undefined && this.#hasInstaller()
    // There is no `await` since `install()`, so an error that the child process emits later finds
    // this phase.
    this.#phase = 'launched'
    // Ends early on an error or when the installer's file is gone. Otherwise 16 turns without
    // either count as a start.
    for (let turn = 0; turn < WATCHED_TURNS && isUnderWay(); turn++) await nextTurn()
    this.#phase = 'idle'
    if (isUnderWay()) return

    const reason = this.#installError ?? 'no installer'
    console.error(`[updater] install did not start: ${reason}`)
    this.#ready = undefined
    // An active hold calls `undo` itself on release; calling it here as well would run it twice.
    if (!this.#hold.held) undo()
    throw new Error(NOT_STARTED, { cause: reason })
  }

  #onDownloaded({ version, notes }: Release): void {
    this.#downloading = false
    const update = { version, notes: notesText(notes) }
    // With two attempts on record this is 2 and the update is held; with one or none it is
    // undefined and the update is offered.
    const count = this.#options.attempts.tooMany(version)
    if (count === undefined) {
      this.#offer(update)
      return
    }
    this.#held = update
    console.warn(
      `[updater] ${version} was started ${count} times without installing; it is offered again from "Check for updates"`,
    )
  }

  #offer(update: UpdateReady): void {
    this.#held = undefined
    this.#ready = update
    this.#options.emit({ type: 'update.ready', ...update })
  }

  #onError({ message }: Error): void {
    console.warn(`[updater] ${message}`)
    if (this.#phase !== 'idle') this.#installError = message
    // The quit that the installer was given may be on its way.
    if (this.#phase === 'launched') this.#hold.hold(() => this.#undo())
    // Only a failed download withdraws the offer: with 2.0.0 ready, a broken download of 3.0.0
    // leaves nothing on offer. A failed check rejects instead of emitting, and so leaves the offer
    // alone.
    if (this.#downloading) this.#ready = undefined
    this.#downloading = false
  }

  /**
   * Nobody waits for this check, so its rejection has to be caught here; the next one comes with
   * the timer.
   */
  #checkUnasked(): void {
    this.#options.updater.check().catch((error: Error) => {
      console.warn(`[updater] check failed: ${error.message}`)
    })
  }

  /**
   * The updater may still know the path of a file that has since been deleted. The content is not
   * looked at; `isSound` does that.
   */
  #hasInstaller(): boolean {
    const { installer } = this.#options.updater
    return installer !== undefined && existsSync(installer)
  }
}
