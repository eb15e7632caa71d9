import { readFile, rename } from 'node:fs/promises'
import { nullWhenMissing } from '../../../ground/error-code.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { seal, unseal } from './seal.ts'
import { WholeFiles } from './whole-files.ts'

/** A JSON value that never lies on the disk in the clear, and is readable by its owner only. */
export class SealedFile<T> {
  readonly #path: string
  readonly #home: string
  readonly #files: WholeFiles
  readonly #empty: T
  readonly #changes = new OneAtATime()

  /** `home`: the folder of the key, shared by all sealed files in it, and of unfinished writes. */
  constructor(path: string, home: string, empty: T) {
    this.#path = path
    this.#home = home
    this.#files = new WholeFiles(home)
    this.#empty = empty
  }

  async read(): Promise<T> {
    const sealed = await readFile(this.#path, 'utf8').catch(nullWhenMissing)
    if (sealed === null) return this.#empty
    const text = unseal(sealed, this.#home)
    if (text !== undefined) return JSON.parse(text)
    // Nobody can open it with this key; it is kept for whoever finds the right one.
    await rename(this.#path, `${this.#path}.damaged`).catch(nullWhenMissing)
    return this.#empty
  }

  change(changed: (old: T) => T): Promise<void> {
    return this.#changes.run(async () => {
      const value = changed(await this.read())
      await this.#files.replace(this.#path, seal(JSON.stringify(value), this.#home))
    })
  }
}
