import { readFileSync } from 'node:fs'
import { writeFileAtomically } from '../../ground/atomic-file.ts'
import { isMissing } from '../../ground/error-code.ts'

/**
 * Keeps for the next window what the person wrote and nobody has got yet. The window's own storage can't: after a full
 * disk it takes nothing for a while, and says nothing of it.
 */
export class UnsentWordsFile {
  readonly #path: string

  constructor(path: string) {
    this.#path = path
  }

  read(): string | null {
    try {
      return readFileSync(this.#path, 'utf8')
    } catch (error) {
      if (isMissing(error)) return null
      throw error
    }
  }

  keep(text: string): void {
    writeFileAtomically(this.#path, text)
  }
}
