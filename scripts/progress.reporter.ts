// Where nobody watches the tests, a line a minute says that they go on.
import type { Reporter } from 'vitest/node'

export default class Progress implements Reporter {
  #timer: NodeJS.Timeout | undefined

  onTestRunStart(files: readonly unknown[]): void {
    let minutes = 0
    this.#timer = setInterval(() => {
      minutes += 1
      console.log(`… ${this.#ended} of ${files.length} files after ${minutes} min`)
    }, 60_000)
  }

  #ended = 0

  onTestModuleEnd(): void {
    this.#ended += 1
  }

  onTestRunEnd(): void {
    clearInterval(this.#timer)
  }
}
