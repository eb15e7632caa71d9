// What a recovery starts or makes only for a while: runtimes of its own, git, temporary folders. None outlives the quit.
import { systemClock } from '../system/clock.ts'
import { type GitOptions, runGit } from '../system/programs/git.ts'
import type { OwnedWork } from '../system/quit-part.ts'
import { temporaryFolders } from '../system/temporary-folders.ts'

const LAST_CALL_MS = 5000

class PassingWork {
  #quitting = new AbortController()
  #lastCall = new AbortController()
  readonly #running = new Set<Promise<unknown>>()
  readonly #folders = new Set<string>()

  /** Aborted when the application quits. */
  get signal(): AbortSignal {
    return this.#quitting.signal
  }

  /** Aborted a little later, for what had better be finished. */
  get lastCall(): AbortSignal {
    return this.#lastCall.signal
  }

  /** The quit waits for this work, which has to heed `signal`. */
  hold<Result>(work: Promise<Result>): Promise<Result> {
    this.#running.add(work)
    return work.finally(() => this.#running.delete(work))
  }

  git(args: readonly string[], options: Omit<GitOptions, 'signal'>): Promise<Buffer> {
    return this.hold(runGit(args, { politeMs: 0, ...options, signal: this.signal }))
  }

  /** Gives the real path of a new folder that only its owner can open. */
  makeFolder(prefix: string, parent?: string): string {
    this.signal.throwIfAborted()
    const folder = temporaryFolders.make(prefix, parent)
    this.#folders.add(folder)
    return folder
  }

  async removeFolder(folder: string): Promise<void> {
    await temporaryFolders.remove(folder)
    this.#folders.delete(folder)
  }

  /** Leaves it for somebody to look into, also after the quit. */
  keepFolder(folder: string): void {
    temporaryFolders.forget(folder)
    this.#folders.delete(folder)
  }

  readonly atQuit: OwnedWork = {
    cancel: [() => this.#quitting.abort(new Error('Tallowmere was closing, so the recovery was stopped.'))],
    close: [() => this.#close()],
    reopen: [
      () => {
        this.#quitting = new AbortController()
        this.#lastCall = new AbortController()
      },
    ],
  }

  async #close(): Promise<void> {
    const lastCall = this.#lastCall
    const cancel = systemClock.after(LAST_CALL_MS, () => lastCall.abort())
    while (this.#running.size > 0) await Promise.allSettled(this.#running)
    cancel()
    for (const folder of this.#folders) {
      await this.removeFolder(folder).catch(error => console.warn(`[recovery] ${folder} stays: ${error.message}`))
    }
  }
}

/** One for the whole process, as its children are. */
export const passingWork = new PassingWork()
