// Secrets never lie on the disk in the clear. Their key is a file of its own in `home`, so that a copy of the one without
// the other tells nothing; it is readable by its owner only.
import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { linkSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { nullWhenMissing } from '../../../ground/error-code.ts'

const CIPHER = 'aes-256-gcm'
const KEY_BYTES = 32
const IV_BYTES = 12
const TAG_BYTES = 16

/** Gives base64. */
export function seal(text: string, home: string): string {
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv(CIPHER, keyIn(home) ?? makeKey(home), iv, { authTagLength: TAG_BYTES })
  const hidden = Buffer.concat([cipher.update(text), cipher.final()])
  return Buffer.concat([iv, cipher.getAuthTag(), hidden]).toString('base64')
}

/** Undefined when it isn't this key's. */
export function unseal(base64: string, home: string): string | undefined {
  const key = keyIn(home)
  if (!key) return undefined
  try {
    const sealed = Buffer.from(base64, 'base64')
    const decipher = createDecipheriv(CIPHER, key, sealed.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES })
    decipher.setAuthTag(sealed.subarray(IV_BYTES, IV_BYTES + TAG_BYTES))
    return Buffer.concat([decipher.update(sealed.subarray(IV_BYTES + TAG_BYTES)), decipher.final()]).toString()
  } catch {
    return undefined
  }
}

const keyPath = (home: string) => join(home, 'sealed.key')

/** An empty file is none: earlier versions left one when they were killed, or the disk was full, as they made it. */
function keyIn(home: string): Buffer | null {
  try {
    const key = readFileSync(keyPath(home))
    return key.length > 0 ? key : null
  } catch (error) {
    return nullWhenMissing(error)
  }
}

/** The key appears whole, and of two processes that make one at the same moment the first wins. */
function makeKey(home: string): Buffer {
  mkdirSync(home, { recursive: true, mode: 0o700 })
  const temporary = join(home, `.writing-${randomUUID()}`)
  try {
    writeFileSync(temporary, randomBytes(KEY_BYTES), { mode: 0o600, flush: true })
    try {
      linkSync(temporary, keyPath(home))
    } catch {
      // Some disks know no links.
      if (!keyIn(home)) renameSync(temporary, keyPath(home))
    }
  } finally {
    rmSync(temporary, { force: true })
  }
  return readFileSync(keyPath(home))
}
