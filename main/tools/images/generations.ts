// Has pictures made, one after the other, and puts each among the person's own.
import { access, constants, copyFile, lstat, mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { extname, join } from 'node:path'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import type { ImageComputer } from '../../providers/image-setup/image-programs.ts'
import type { Clock } from '../../system/clock.ts'
import { ChildPrograms, type CommandLine } from '../../system/programs/child-programs.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { foreignWords } from '../../system/without-secrets.ts'
import { ASKED_PICTURE, engineLine, type Order } from './engines.ts'
import { type FoundImage, newImages } from './new-images.ts'

const TIMEOUT_MS = 300_000
const KEPT_OUTPUT = 20_000
/** Some disks keep a file's time only to the second or two. */
const LOOK_BACK_MS = 2000
const REMOVAL_ATTEMPTS = 5
const REMOVAL_PAUSE_MS = 15_000

const CLOSING = 'Tallowmere is closing, so no image was made.'

interface Studio {
  computer: ImageComputer
  clock: Clock
  picturesFolder(): string
}

export class Generations {
  readonly #studio: Studio
  readonly #programs = new ChildPrograms()
  /** The temporary folders that are still there. */
  readonly #folders = new Set<string>()
  readonly #queue = new OneAtATime()
  #closing = new AbortController()

  constructor(studio: Studio) {
    this.#studio = studio
  }

  /** Gives the saved picture's path. */
  generateImage(order: Order): Promise<string> {
    const { signal } = this.#closing
    order.log(`queued (${order.engine})`)
    return this.#queue.run(() => this.#generate(order, signal))
  }

  /** For the end of the application: the running one is stopped, and none begins any more, until `reopen`. */
  cancelAll(): void {
    this.#closing.abort(new Error(CLOSING))
  }

  /** Fails when a program that was told to end lives on. */
  async whenEnded(): Promise<void> {
    await this.#queue.idle()
    await this.#programs.whenEnded()
    await Promise.all([...this.#folders].map(folder => this.#remove(folder, 1)))
  }

  reopen(): void {
    this.#closing = new AbortController()
  }

  async #generate(order: Order, closing: AbortSignal): Promise<string> {
    closing.throwIfAborted()
    const { computer } = this.#studio
    const folder = await mkdtemp(join(tmpdir(), 'tallowmere-image-'))
    this.#folders.add(folder)
    try {
      const line = engineLine(computer, order, folder)
      // Before the picture is paid for: one that has nowhere to go would be lost.
      const pictures = await writableFolder(this.#studio.picturesFolder())
      const since = Date.now() - LOOK_BACK_MS
      const places = [
        folder,
        join(computer.home, '.codex', 'generated_images'),
        join(computer.home, '.grok', 'sessions'),
      ]
      // Looking back also finds what the generation before this one made.
      const earlier = await newImages(places, since)
      const isNew = ({ path, time }: FoundImage) => !earlier.some(old => old.path === path && old.time === time)
      await this.#run(line, order, closing)
      const picture = (await askedPicture(folder)) ?? (await newImages(places, since)).find(isNew)?.path
      if (!picture) throw new Error('The image tool finished, but no new image could be found.')
      return await save(picture, pictures)
    } finally {
      // There is no later attempt then, so the program must have written its last. One that lives on stops the quit.
      if (closing.aborted) await this.#programs.whenEnded().catch(() => {})
      await this.#remove(folder, REMOVAL_ATTEMPTS)
    }
  }

  async #run(line: CommandLine, { log }: Order, closing: AbortSignal): Promise<void> {
    const { clock } = this.#studio
    const began = clock.now()
    let output = ''
    const code = await withTimeLimit(clock, TIMEOUT_MS, limit =>
      this.#programs.run(line, {
        signal: AbortSignal.any([limit, closing]),
        onStart: pid => log(`started the CLI (pid ${pid ?? '?'})`),
        onOutput(piece) {
          output = (output + piece).slice(-KEPT_OUTPUT)
        },
      }),
    ).catch(error => {
      throw error.name === 'TimeoutError' ? new Error('Making the image took too long (over 5 minutes).') : error
    })
    log(`CLI exited with code ${code} after ${Math.round((clock.now() - began) / 1000)}s`)
    if (code === 0) return
    const detail = foreignWords(output.trim().split('\n').slice(-3).join(' '))
    throw new Error(`The image tool stopped with an error (code ${code}). ${detail}`.trim())
  }

  /** A program that is still ending may hold on to it. */
  async #remove(folder: string, attempts: number): Promise<void> {
    try {
      await rm(folder, { recursive: true, force: true })
      this.#folders.delete(folder)
    } catch {
      if (attempts > 1) this.#studio.clock.after(REMOVAL_PAUSE_MS, () => void this.#remove(folder, attempts - 1))
    }
  }
}

/** A link could lead to any of the person's files. */
async function askedPicture(folder: string): Promise<string | null> {
  const path = join(folder, ASKED_PICTURE)
  const entry = await lstat(path).catch(() => null)
  return entry?.isFile() && entry.size > 0 ? path : null
}

async function writableFolder(folder: string): Promise<string> {
  await mkdir(folder, { recursive: true })
  await access(folder, constants.W_OK)
  return folder
}

async function save(picture: string, folder: string): Promise<string> {
  const time = new Date().toISOString().replace(/[:.]/g, '-')
  // Minutes have passed, in which the folder may have been tidied away.
  const path = join(await writableFolder(folder), `image-${time}${extname(picture).toLowerCase()}`)
  await copyFile(picture, path)
  return path
}
