import type { Clock } from '../../system/clock.ts'
import { ExportThread } from './export-thread.ts'

/** Time enough to read a preview and decide. */
const KEPT_LOADED_MS = 5 * 60_000

export const EXPIRED = 'That preview has expired. Choose the file again.'

/**
 * An export that the person has chosen for a companion. Nobody tells when they have thought better of it, so one that
 * lies unused is let go, and read again should it be wanted after all.
 */
export class HistoryImportJob {
  readonly agentId: string
  readonly at: number
  readonly #file: string
  readonly #clock: Clock
  #sha256: string | undefined
  #thread: ExportThread | undefined
  #inUse = false
  #cancelUnloading = () => {}

  constructor(agentId: string, file: string, clock: Clock) {
    this.agentId = agentId
    this.at = clock.now()
    this.#file = file
    this.#clock = clock
  }

  /** One work at a time. */
  async use<Result>(work: (thread: ExportThread) => Promise<Result>): Promise<Result> {
    this.#cancelUnloading()
    this.#inUse = true
    try {
      return await work(this.#thread?.hasEnded === false ? this.#thread : await this.#load())
    } finally {
      this.#inUse = false
      this.#cancelUnloading = this.#clock.after(KEPT_LOADED_MS, () => this.unload())
    }
  }

  /** Never under running work. */
  unload(): void {
    if (this.#inUse) return
    this.#cancelUnloading()
    void this.#thread?.end()
  }

  /** Only what the person has seen in the preview is imported. */
  async #load(): Promise<ExportThread> {
    const thread = new ExportThread()
    try {
      const sha256 = await thread.ask('read', this.#file)
      this.#sha256 ??= sha256
      if (sha256 !== this.#sha256) throw new Error(EXPIRED)
    } catch (error) {
      void thread.end()
      throw this.#sha256 ? new Error(EXPIRED, { cause: error }) : error
    }
    this.#thread = thread
    return thread
  }
}
