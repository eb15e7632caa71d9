// One command at a time in each chat of each runtime. A chat whose command may still run is held.
import { CommandUncertain } from './command-run.ts'

const HELD =
  "A command in this chat stopped answering and may still be running in the runtime. Tallowmere won't start another in this chat until that one finishes, or until the runtime it was sent to is restarted."
const KEY_PART = '\u0000'

export const slotKey = (...parts: string[]) => parts.join(KEY_PART)

export class CommandSlots {
  /** With each slot who has it: after a disconnect a newer command may have taken it over. */
  readonly #inFlight = new Map<string, object>()
  readonly #held = new Set<string>()

  /** Takes the slot before anything is awaited, and lets it go when the work has ended, or holds it. */
  async run<Result>(key: string, work: () => Promise<Result>): Promise<Result> {
    if (this.#inFlight.has(key)) {
      throw new Error('A command is already running in this chat. Wait for it to finish.')
    }
    if (this.#held.has(key)) throw new Error(HELD)
    const owner = {}
    this.#inFlight.set(key, owner)
    try {
      return await work()
    } catch (error) {
      if (error instanceof CommandUncertain) this.#held.add(key)
      throw error
    } finally {
      if (this.#inFlight.get(key) === owner) this.#inFlight.delete(key)
    }
  }

  /** Gives whether the slot was held. */
  endHold(key: string): boolean {
    return this.#held.delete(key)
  }

  /** What ran in the runtime before runs no more. */
  endHoldsOf(runtimeIdentity: string): void {
    for (const key of this.#held) if (key.startsWith(slotKey(runtimeIdentity, ''))) this.#held.delete(key)
  }

  releaseAll(): void {
    this.#inFlight.clear()
  }
}
