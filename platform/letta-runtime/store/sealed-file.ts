import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdir, readFile, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { Serial } from './serial.ts'
import { isMissing, nullWhenMissing, WholeFiles, writeDurably } from './whole-files.ts'

const CIPHER = 'aes-256-gcm'
const IV_BYTES = 12
const TAG_BYTES = 16

/**
 * A JSON value that never lies on the disk in the clear. Its key is a file of its own beside it, so that a copy of the
 * one without the other tells nothing; both are readable by their owner only.
 */
export class SealedFile<T> {
  readonly #path: string
  readonly #home: string
  readonly #files: WholeFiles
  readonly #empty: T
  readonly #changes = new Serial()

  /** `home`: the folder of the key, shared by all sealed files in it, and of unfinished writes. */
  constructor(path: string, home: string, empty: T) {
    this.#path = path
    this.#home = home
    this.#files = new WholeFiles(home)
    this.#empty = empty
  }

  async read(): Promise<T> {
    let sealed: Buffer
    try {
      sealed = Buffer.from(await readFile(this.#path, 'utf8'), 'base64')
    } catch (error) {
      if (isMissing(error)) return this.#empty
      throw error
    }
    const value = this.#open(sealed, await readFile(this.#keyPath).catch(nullWhenMissing))
    if (value !== undefined) return value
    // Nobody can open it with this key; it is kept for whoever finds the right one.
    await rename(this.#path, `${this.#path}.damaged`).catch(nullWhenMissing)
    return this.#empty
  }

  change(changed: (old: T) => T): Promise<void> {
    return this.#changes.run(async () => {
      const value = changed(await this.read())
      const iv = randomBytes(IV_BYTES)
      const cipher = createCipheriv(CIPHER, await this.#key(), iv, { authTagLength: TAG_BYTES })
      const text = Buffer.concat([cipher.update(JSON.stringify(value)), cipher.final()])
      await this.#files.replace(this.#path, Buffer.concat([iv, cipher.getAuthTag(), text]).toString('base64'))
    })
  }

  #open(sealed: Buffer, key: Buffer | null): T | undefined {
    if (!key) return undefined
    try {
      const decipher = createDecipheriv(CIPHER, key, sealed.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES })
      decipher.setAuthTag(sealed.subarray(IV_BYTES, IV_BYTES + TAG_BYTES))
      const text = Buffer.concat([decipher.update(sealed.subarray(IV_BYTES + TAG_BYTES)), decipher.final()])
      return JSON.parse(text.toString())
    } catch {
      return undefined
    }
  }

  get #keyPath(): string {
    return join(this.#home, 'sealed.key')
  }

  async #key(): Promise<Buffer> {
    try {
      return await readFile(this.#keyPath)
    } catch (error) {
      if (!isMissing(error)) throw error
    }
    await mkdir(this.#home, { recursive: true, mode: 0o700 })
    try {
      await writeDurably(this.#keyPath, randomBytes(32))
    } catch (error) {
      // Another file made it at the same moment.
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    return readFile(this.#keyPath)
  }
}
