// A picture takes minutes and costs allowance, so it outlives the reply that asked for it: whoever asks again with the
// same words gets the one that nobody has seen yet.
import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import type { Clock } from '../../system/clock.ts'
import { sha256 } from '../../system/sha256.ts'
import type { Engine, Order } from './engines.ts'

const REUSE_MS = 1_800_000

interface Job {
  id: string
  picture: Promise<string>
  /** Whether a reply that was still going on has got it. */
  delivered: boolean
  finished?: { path: string; at: number }
}

interface Needs {
  clock: Clock
  generateImage(order: Order): Promise<string>
  /** Tells the person of a picture whose reply has ended. */
  lateImage(path: string): void
}

export class ImageJobs {
  readonly #needs: Needs
  readonly #jobs = new Map<string, Job>()
  #count = 0

  constructor(needs: Needs) {
    this.#needs = needs
  }

  async imageFor(engine: Engine, prompt: string, isLive: () => boolean): Promise<{ path: string; reused: boolean }> {
    const now = this.#needs.clock.now()
    for (const [key, { finished }] of this.#jobs) if (finished && now - finished.at > REUSE_MS) this.#jobs.delete(key)
    const key = sha256(`${engine}\n${prompt}`)
    const job = this.#jobs.get(key)

    if (job && !job.finished) {
      log(job.id, 'asked again while still running; waiting for it')
      const path = await job.picture
      job.delivered ||= isLive()
      return { path, reused: true }
    }
    if (job?.finished && !job.delivered && existsSync(job.finished.path)) {
      log(job.id, 'asked again; returning the image it already made')
      job.delivered = isLive()
      return { path: job.finished.path, reused: true }
    }
    return { path: await this.#make(key, engine, prompt, isLive), reused: false }
  }

  async #make(key: string, engine: Engine, prompt: string, isLive: () => boolean): Promise<string> {
    const { clock, generateImage, lateImage } = this.#needs
    const id = `${clock.now().toString(36)}-${++this.#count}`
    const job: Job = { id, picture: generateImage({ engine, prompt, log: what => log(id, what) }), delivered: false }
    this.#jobs.set(key, job)
    try {
      const path = await job.picture
      job.finished = { path, at: clock.now() }
      job.delivered = isLive()
    } catch (error) {
      this.#jobs.delete(key)
      console.warn(`[image] job ${id}: failed: ${(error as Error).message}`)
      throw error
    }
    const { path } = job.finished
    log(id, `saved ${basename(path)}${job.delivered ? '' : ' (the chat turn had already ended)'}`)
    if (!job.delivered) lateImage(path)
    return path
  }
}

const log = (id: string, what: string) => console.log(`[image] job ${id}: ${what}`)
