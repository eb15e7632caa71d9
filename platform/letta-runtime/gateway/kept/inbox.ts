// What a bot has taken from its platform and not yet handed to the runtime, with the place up to which it has read.
// Both reach the disk in one write before anything else happens, so a kill loses no message; and since a message leaves
// only after the runtime has it, one that is found here at a start may have been handed over already.
import { writeWhole } from '../../system/state-file.ts'
import type { Incoming } from '../platforms/platform.ts'
import { readObject } from './kept-file.ts'

/** A platform may deliver a message twice. */
const REMEMBERED = 500
const SAVE_AFTER_MS = 200

interface Content {
  position: unknown
  waiting: Incoming[]
  seen: string[]
}

const messageKey = ({ chatId, id }: Incoming) => `${chatId}:${id}`

export class Inbox {
  readonly #path: string
  #content: Content
  #timer: NodeJS.Timeout | undefined

  constructor(path: string) {
    this.#path = path
    this.#content = { position: null, waiting: [], seen: [], ...readObject(path) }
  }

  get waiting(): readonly Incoming[] {
    return this.#content.waiting
  }

  get position(): unknown {
    return this.#content.position
  }

  /** Gives those that are new. Without any, the position is kept for the next write. */
  add(messages: Incoming[], position: unknown): Incoming[] {
    const { waiting, seen } = this.#content
    const fresh = [...new Map(messages.map(message => [messageKey(message), message]))].filter(
      ([key]) => !seen.includes(key),
    )
    const added = fresh.map(([, message]) => message)
    const next = {
      position,
      waiting: [...waiting, ...added],
      seen: [...seen, ...fresh.map(([key]) => key)].slice(-REMEMBERED),
    }
    if (added.length > 0) writeWhole(this.#path, JSON.stringify(next))
    this.#content = next
    return added
  }

  remove(message: Incoming): void {
    this.#content.waiting = this.#content.waiting.filter(waiting => waiting !== message)
    this.#timer ??= setTimeout(() => this.save(), SAVE_AFTER_MS)
  }

  /** A failure costs nothing but a repetition, which the runtime knows as one. */
  save(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    try {
      writeWhole(this.#path, JSON.stringify(this.#content))
    } catch (error) {
      console.error(`A bot's inbox could not be saved: ${(error as Error).message}`)
    }
  }
}
