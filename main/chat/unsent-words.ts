import { readFileSync } from 'node:fs'
import { isMissing } from '../../ground/error-code.ts'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'
import { patiently, renamePatientlySync } from '../../ground/files/files-in-use.ts'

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
      const text = patiently(() => readFileSync(this.#path, 'utf8'))
      JSON.parse(text)
      return text
    } catch (error) {
      if (isMissing(error)) return null
      // The window goes on without them, and soon writes this file anew.
      renamePatientlySync(this.#path, `${this.#path}.damaged-${Date.now()}`)
      throw error
    }
  }

  keep(text: string): void {
    writeFileAtomically(this.#path, text)
  }
}
