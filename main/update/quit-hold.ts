import { app } from 'electron'
import type { Clock } from '../system/clock.ts'

const HOLD_MS = 2_000

/** Refuses the next quit: the installer for which the application was to end has failed. */
export class QuitHold {
  readonly #clock: Clock
  #held = false

  constructor(clock: Clock) {
    this.#clock = clock
  }

  get held(): boolean {
    return this.#held
  }

  /** `released` runs once: when the quit was refused, or when none has come for a while. */
  hold(released: () => void): void {
    if (this.#held) return
    this.#held = true
    const release = () => {
      if (!this.#held) return
      this.#held = false
      app.off('before-quit', refuse)
      cancel()
      released()
    }
    const refuse = (event: { preventDefault(): void }) => {
      event.preventDefault()
      release()
    }
    app.on('before-quit', refuse)
    const cancel = this.#clock.after(HOLD_MS, release)
  }
}
