import { randomBytes } from 'node:crypto'
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const PREFIX = 'ws-auth-'

/**
 * Hands a starting runtime its secret: a file in a new folder that only the owner can open. The runtime reads it once,
 * then it is removed; a removal that fails is tried again with the next one.
 */
export class TokenFiles {
  readonly #folder: string
  readonly #report: (error: Error) => void
  readonly #present = new Set<string>()

  constructor(folder: string, report: (error: Error) => void) {
    this.#folder = folder
    this.#report = report
  }

  /** What the path of every token file begins with. */
  get commonPath(): string {
    return join(this.#folder, PREFIX)
  }

  create(): { path: string; token: string } {
    mkdirSync(this.#folder, { recursive: true })
    const folder = mkdtempSync(this.commonPath)
    this.#present.add(folder)
    const path = join(folder, 'token')
    const token = randomBytes(32).toString('hex')
    writeFileSync(path, token, { flag: 'wx', mode: 0o600 })
    return { path, token }
  }

  /** Also takes in hand what a run that was cut off has left behind. */
  removeLeftovers(): void {
    mkdirSync(this.#folder, { recursive: true })
    const names = readdirSync(this.#folder).filter(name => name.startsWith(PREFIX))
    for (const name of names) this.#present.add(join(this.#folder, name))
    this.remove()
  }

  remove(): void {
    for (const folder of this.#present) {
      try {
        rmSync(folder, { recursive: true, force: true })
        this.#present.delete(folder)
      } catch (error) {
        this.#report(error as Error)
      }
    }
  }
}
