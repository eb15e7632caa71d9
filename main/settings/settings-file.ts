import { mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { isMissing } from '../../ground/error-code.ts'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'
import { isRecord } from '../../ground/is-record.ts'
import type { StoredSettings } from './stored-settings.ts'

/** `settings.json`: read once, then served from memory, and written whole on every change. */
export class SettingsFile {
  readonly path: string
  #stored: StoredSettings | null = null
  #held = false

  constructor(folder: string) {
    this.path = join(folder, 'settings.json')
  }

  load(): StoredSettings {
    this.#stored ??= this.#read()
    return this.#stored
  }

  save(next: StoredSettings): void {
    try {
      mkdirSync(dirname(this.path), { recursive: true })
      writeFileAtomically(this.path, JSON.stringify(next, null, 2))
    } catch (cause) {
      throw new Error(`The settings couldn't be saved (${(cause as Error).message}).`, { cause })
    }
    this.#stored = next
    this.#held = false
  }

  /** Writes the given keys; one that is undefined is removed. */
  change(changes: Partial<StoredSettings>): void {
    this.save({ ...this.load(), ...changes })
  }

  /**
   * Saves what must not be lost. When it can't be written it counts all the same, and the next successful write
   * brings it to disk. Gives back the failure.
   */
  saveOrHold(next: StoredSettings): Error | null {
    try {
      this.save(next)
      return null
    } catch (error) {
      this.#stored = next
      this.#held = true
      return error as Error
    }
  }

  /** Tries again to write what is only held in memory; a failure leaves it there. */
  writeHeld(): void {
    if (this.#held) this.saveOrHold(this.load())
  }

  #read(): StoredSettings {
    let text: string
    try {
      text = readFileSync(this.path, 'utf8')
    } catch (error) {
      if (isMissing(error)) return {}
      throw error
    }
    // Some editors begin a text with a mark that nobody sees.
    const value: unknown = JSON.parse(text.replace(/^\uFEFF/, ''))
    if (!isRecord(value)) {
      throw new Error('The settings file must contain a JSON object; nothing was saved.')
    }
    return value
  }
}
