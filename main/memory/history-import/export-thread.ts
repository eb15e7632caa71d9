// An export may be hundreds of megabytes. It is read in a thread of its own and stays there, so the window and running
// replies go on, and when the thread ends all that it took is free at once.
import { startWorker } from '../../system/worker.ts'
import { TOO_LARGE_TO_READ } from './export/too-large.ts'
import type { LoadedExport } from './loaded-export.ts'

type Method = keyof LoadedExport
export type Question = { id: number; method: Method; args: unknown[] }
export type Answer = { id: number; value?: unknown; failure?: string }

const STOPPED = 'The work on that export was stopped.'

/** The thread ended before it answered: it may have done any part of what it was asked. */
export class ThreadEnded extends Error {}

export class ExportThread {
  readonly #worker = startWorker(new URL('./history-import.worker.ts', import.meta.url))
  readonly #waiting = new Map<number, PromiseWithResolvers<unknown>>()
  readonly #exited = new Promise(resolve => this.#worker.once('exit', resolve))
  #lastId = 0
  #end: ThreadEnded | undefined

  constructor() {
    this.#worker.on('message', ({ id, value, failure }: Answer) => {
      const asked = this.#waiting.get(id)
      this.#waiting.delete(id)
      if (failure === undefined) asked?.resolve(value)
      else asked?.reject(new Error(failure))
    })
    this.#worker.on('error', ({ code, message }: NodeJS.ErrnoException) =>
      this.#ended(code === 'ERR_WORKER_OUT_OF_MEMORY' ? TOO_LARGE_TO_READ : message),
    )
    this.#worker.on('exit', () => this.#ended(STOPPED))
  }

  get hasEnded(): boolean {
    return this.#end !== undefined
  }

  ask<Name extends Method>(method: Name, ...args: Parameters<LoadedExport[Name]>) {
    const asked = Promise.withResolvers<unknown>()
    if (this.#end) {
      asked.reject(this.#end)
    } else {
      this.#waiting.set(++this.#lastId, asked)
      this.#worker.postMessage({ id: this.#lastId, method, args } satisfies Question)
    }
    return asked.promise as Promise<Awaited<ReturnType<LoadedExport[Name]>>>
  }

  /** For a thread that isn't at work. It clears up after itself. */
  async end(): Promise<void> {
    if (!this.#end) this.#worker.postMessage('end')
    this.#ended(STOPPED)
    await this.#exited
  }

  #ended(reason: string): void {
    this.#end ??= new ThreadEnded(reason)
    for (const { reject } of this.#waiting.values()) reject(this.#end)
    this.#waiting.clear()
  }
}
