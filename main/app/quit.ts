import { app, dialog } from 'electron'
import { installedProgram } from './login-item.ts'

const QUIT_TIMEOUT_MS = 10_000

/** Every way out of the application leads past here: nothing that it started may outlive it. */
export class QuitGuard {
  readonly #shutdown: (limitMs: number) => Promise<void>
  #quitting = false
  #updateQuit = false

  /** `shutdown` ends what the application owns within the limit, or fails and leaves a working application. */
  constructor(shutdown: (limitMs: number) => Promise<void>) {
    this.#shutdown = shutdown
  }

  /** Closing the window closes it now, also where it would else hide. */
  get quitting(): boolean {
    return this.#quitting
  }

  /** Whether the person has quit. After an update the installer opens the application again. */
  get endsForPerson(): boolean {
    return this.#quitting && !this.#updateQuit
  }

  beforeQuit = (event: { preventDefault(): void }): void => {
    if (this.#updateQuit) return
    event.preventDefault()
    if (!this.#quitting) void this.#quit()
  }

  /** Only once everything has stopped may the installer take over. */
  prepareUpdateQuit = async (): Promise<void> => {
    await this.#shutdown(QUIT_TIMEOUT_MS)
    this.#updateQuit = this.#quitting = true
  }

  cancelUpdateQuit = (): void => {
    this.#updateQuit = this.#quitting = false
  }

  async #quit(): Promise<void> {
    this.#quitting = true
    try {
      await this.#shutdown(QUIT_TIMEOUT_MS)
    } catch (error) {
      this.#quitting = false
      const { message } = error as Error
      console.error(`[shutdown] ${message}`)
      dialog.showErrorBox(
        'Tallowmere could not shut down safely',
        `${message}\nTallowmere has not exited because an owned process may still be running.`,
      )
      return
    }
    app.exit(0)
  }
}

/** For who opens the application while it ends: it starts anew then, with its window also where a login had started it. */
export const openAgainAfterQuit = () =>
  app.relaunch({
    execPath: installedProgram(),
    args: process.argv.slice(1).filter(argument => argument !== '--hidden'),
  })
