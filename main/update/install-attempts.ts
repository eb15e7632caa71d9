import { readFileSync, rmSync } from 'node:fs'
import { z } from 'zod'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'

const MAX_OFFERS = 2

const record = z.object({ version: z.string(), count: z.number() })
type Attempts = z.output<typeof record>

/** How often an install of a version was started without the application ever coming back at that version. */
export class InstallAttempts {
  readonly #path: string
  #known: Attempts | undefined

  constructor(path: string) {
    this.#path = path
  }

  /** The attempts before this start. Coming up at the wanted version ends the count. */
  read(running: string): void {
    this.#known = undefined
    try {
      const attempts = record.parse(JSON.parse(readFileSync(this.#path, 'utf8')))
      if (attempts.version === running) rmSync(this.#path)
      else this.#known = attempts
    } catch {
      // Without a readable record the attempts are counted from the beginning.
    }
  }

  /** The person wants to try again. */
  forget(): void {
    this.#known = undefined
  }

  /** How often an install was started, when that is too often for offering the version again unasked. */
  tooMany(version: string): number | undefined {
    const count = this.#countOf(version)
    return count >= MAX_OFFERS ? count : undefined
  }

  /** Written before the installer has its turn. What this start knows stays as it was. */
  note(version: string): void {
    try {
      writeFileAtomically(this.#path, JSON.stringify({ version, count: this.#countOf(version) + 1 }))
    } catch (error) {
      console.warn(`[updater] could not record the install attempt: ${(error as Error).message}`)
    }
  }

  #countOf = (version: string) => (this.#known?.version === version ? this.#known.count : 0)
}
