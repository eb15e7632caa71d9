// Sealed bytes are a nonce, the AES-256-GCM ciphertext and its tag.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { fstatSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { atOnce, breathe, SLICE_BYTES, slicesOf } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { freeNow } from '../free-now.ts'

const CIPHER = 'aes-256-gcm'
const NONCE = 12
const TAG = 16
export const SEAL_BYTES = NONCE + TAG

const tooShort = () => new BackupError('The backup piece is too short to be real.')
const unopened = () => new BackupError("The backup piece couldn't be decrypted: wrong key, or the file is damaged.")

export function seal(key: Uint8Array, plain: Uint8Array): Buffer {
  const nonce = randomBytes(NONCE)
  const cipher = createCipheriv(CIPHER, key, nonce)
  return Buffer.concat([nonce, cipher.update(plain), cipher.final(), cipher.getAuthTag()])
}

export const unseal = (key: Uint8Array, sealed: Buffer) => atOnce(unsealing(key, sealed))

export function* unsealing(key: Uint8Array, sealed: Buffer): Generator<void, Buffer> {
  if (sealed.length < SEAL_BYTES) throw tooShort()
  const plain = Buffer.allocUnsafe(sealed.length - SEAL_BYTES)
  try {
    const decipher = createDecipheriv(CIPHER, key, sealed.subarray(0, NONCE)).setAuthTag(sealed.subarray(-TAG))
    for (let at = 0; at < plain.length; at += SLICE_BYTES) {
      const slice = decipher.update(sealed.subarray(NONCE, -TAG).subarray(at, at + SLICE_BYTES))
      plain.set(slice, at)
      freeNow(slice)
      yield
    }
    decipher.final()
    return plain
  } catch {
    throw unopened()
  }
}

/** The same as `seal`, for bytes of any size. A slice lasts until the next is asked for. */
export async function* sealInSlices(key: Uint8Array, plain: Uint8Array): AsyncGenerator<Uint8Array> {
  const nonce = randomBytes(NONCE)
  const cipher = createCipheriv(CIPHER, key, nonce)
  yield nonce
  for await (const slice of slicesOf(plain)) {
    const sealed = cipher.update(slice)
    yield sealed
    freeNow(sealed)
  }
  yield Buffer.concat([cipher.final(), cipher.getAuthTag()])
}

/** Fresh memory for every piece would cost as much as decrypting it. */
const spareBuffers: Buffer[] = []

/**
 * Opens a sealed file a slice at a time, and gives the number of plain bytes. What `take` was given counts only once
 * this has returned: the tag is tested at the end. Read beside the event loop, since a synced folder may have to fetch
 * the file first.
 */
export async function unsealFile(
  key: Uint8Array,
  path: string,
  take: (plain: Buffer, at: number, total: number) => void,
): Promise<number> {
  const file = await open(path, 'r')
  const buffer = spareBuffers.pop() ?? Buffer.allocUnsafe(SLICE_BYTES + SEAL_BYTES)
  try {
    const { size } = fstatSync(file.fd)
    if (size < SEAL_BYTES) throw tooShort()
    const read = async (position: number, length: number) => {
      for (let done = 0; done < length; ) {
        const { bytesRead } = await file.read(buffer, done, length - done, position + done)
        if (bytesRead === 0) throw unopened()
        done += bytesRead
      }
      return buffer.subarray(0, length)
    }
    const total = size - SEAL_BYTES
    // Each read brings the bytes that follow the slice too: after the last one they are the tag.
    let window = await read(0, Math.min(size, buffer.length))
    const decipher = createDecipheriv(CIPHER, key, window.subarray(0, NONCE))
    window = window.subarray(NONCE)
    for (let at = 0; ; ) {
      await breathe()
      const slice = window.subarray(0, -TAG)
      take(decipher.update(slice), at, total)
      at += slice.length
      if (at === total) break
      window = await read(NONCE + at, Math.min(total - at, SLICE_BYTES) + TAG)
    }
    try {
      decipher.setAuthTag(window.subarray(-TAG)).final()
    } catch {
      throw unopened()
    }
    return total
  } finally {
    if (spareBuffers.length < 2) spareBuffers.push(buffer)
    // Nothing was written, so nothing depends on it.
    file.close().catch(() => {})
  }
}
