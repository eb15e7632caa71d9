// Secrets that the service must be able to use again are kept sealed, with a key that only its owner can read.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const NONCE_BYTES = 12
const TAG_BYTES = 16

export class Seal {
  #key: Buffer

  constructor(folder: string) {
    const path = join(folder, 'seal.key')
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    try {
      // The wx flag makes the write fail when the file exists, so a key is made once and then
      // kept; a new one would leave earlier sealed values unreadable.
      writeFileSync(path, randomBytes(32), { flag: 'wx', mode: 0o600 })
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
    this.#key = readFileSync(path)
  }

  /**
   * Each call draws a new nonce, so equal texts seal differently. The result is nonce, tag, then
   * ciphertext: three bytes of text give 12 + 16 + 3 = 31 bytes, or 44 base64 characters.
   */
  close(text: string): string {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv('aes-256-gcm', this.#key, nonce)
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString('base64')
  }

  open(sealed: string): string {
    const bytes = Buffer.from(sealed, 'base64')
    const decipher = createDecipheriv('aes-256-gcm', this.#key, bytes.subarray(0, NONCE_BYTES))
    // The tag must be set before `final`, which throws when the bytes were changed or sealed with
    // another key.
    decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES))
    return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString('utf8')
  }
}
