import { randomUUID } from 'node:crypto'
import { mkdir, open, readdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { renamePatiently } from '../../../ground/files/files-in-use.ts'

const LEFTOVER = /^\.(writing|removing)-[0-9a-f-]{36}$/

/**
 * Replaces, adds and removes files and folders as a whole: a reader, or a start after a kill, finds all or nothing.
 * What is half done lies in the scratch folder, which must be on the same disk as the targets.
 */
export class WholeFiles {
  readonly #scratch: string

  constructor(scratch: string) {
    this.#scratch = scratch
  }

  replace(path: string, content: string): Promise<void> {
    return this.put(path, temporary => writeDurably(temporary, content))
  }

  /** `make` creates a file or folder under the path that it is given; it appears under its own name when it is done. */
  async put(path: string, make: (temporary: string) => Promise<void>): Promise<void> {
    const temporary = await this.#temporary('writing')
    try {
      await make(temporary)
      await mkdir(dirname(path), { recursive: true, mode: 0o700 })
      await renamePatiently(temporary, path)
    } catch (error) {
      await rm(temporary, { recursive: true, force: true })
      throw error
    }
  }

  async remove(path: string): Promise<void> {
    const temporary = await this.#temporary('removing')
    try {
      await renamePatiently(path, temporary)
    } catch (error) {
      if (isMissing(error)) return
      throw error
    }
    await rm(temporary, { recursive: true, force: true, maxRetries: 3 })
  }

  /** Removes what a killed process left, and nothing that this one works on. */
  async sweep(): Promise<void> {
    const names = await readdir(this.#scratch).catch(() => [])
    for (const name of names.filter(name => LEFTOVER.test(name))) {
      const path = join(this.#scratch, name)
      const found = await stat(path).catch(() => null)
      if (found && found.ctimeMs < performance.timeOrigin) await rm(path, { recursive: true, force: true })
    }
  }

  async #temporary(purpose: 'writing' | 'removing'): Promise<string> {
    await mkdir(this.#scratch, { recursive: true, mode: 0o700 })
    return join(this.#scratch, `.${purpose}-${randomUUID()}`)
  }
}

/** Creates a file that only its owner can read, and waits until the disk has it. */
export async function writeDurably(path: string, content: string | Uint8Array): Promise<void> {
  const file = await open(path, 'wx', 0o600)
  try {
    await file.writeFile(content)
    await file.sync()
  } finally {
    await file.close()
  }
}
