// What makes a folder a backup folder: its marker, and the file that holds its data key under the recovery code.
import { createHmac, hkdfSync, randomBytes, timingSafeEqual } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { sha256 } from '../../system/sha256.ts'
import { BackupError } from '../backup-error.ts'
import { isHash } from '../digests.ts'
import { isFilledText } from '../values.ts'
import { indentedJson, writeFlushed } from './folder-files.ts'
import { keyOfRecoveryCode, newRecoveryCode } from './recovery-code.ts'
import { seal, unseal } from './sealing.ts'

/** Every folder depends on these texts: they never change. */
const SCHEME = 'tallowmere-backup-store/v2/'
/**
 * Each purpose gives HKDF a different info text, so one data key yields a separate subkey for each
 * job. Changing one of these words changes its subkey: under another `object-id`, version 2 pieces
 * would get new names and none stored earlier would be found.
 */
type Purpose = 'object-id' | 'marker-auth' | 'key-check'

interface Marker {
  /** Folders of version 1 are still opened. */
  version: 1 | 2
  storeId: string
  createdAt: string
  /**
   * Hex HMAC over the other three fields. Version 1 has none; `readMeta` refuses a version 2
   * marker without it.
   */
  authentication?: string
}

/** An opened folder. */
export interface FolderKeys {
  root: string
  storeId: string
  version: 1 | 2
  key: Buffer
}

/** Keeps the data key on this computer; a folder is published only once that has worked. */
export type KeyKeeper = (storeId: string, key: Buffer) => void

export const markerPath = (root: string) => join(root, 'tallowmere-backup.json')
const keyFilePath = (root: string) => join(root, 'keys', 'recovery.json')

/**
 * The store id is part of the salt, so even the same data key would give other subkeys in another
 * folder.
 */
export const purposeKey = (key: Uint8Array, storeId: string, purpose: Purpose) =>
  Buffer.from(hkdfSync('sha256', key, `${SCHEME}${storeId}`, purpose, 32))

function signMarker({ version, storeId, createdAt }: Marker, key: Buffer, purpose: Purpose): string {
  // The order of these three properties is part of what is signed, so it must stay.
  // `authentication` is left out, which lets the same text be computed before it is set and after
  // it is read back.
  const payload = JSON.stringify({ version, storeId, createdAt })
  return createHmac('sha256', purposeKey(key, storeId, purpose))
    .update(payload)
    .digest('hex')
}

/** Tells whether a data key belongs to the folder, without decrypting anything. */
const checkValue = (marker: Marker, key: Buffer) =>
  (marker.version === 2 ? signMarker(marker, key, 'key-check') : sha256(key)).slice(0, 16)

/**
 * `timingSafeEqual` throws on buffers of different length, so the lengths are compared first. A
 * missing stored value becomes the text "undefined" and simply doesn't match.
 */
function isSame(computed: string, stored: unknown): boolean {
  const [a, b] = [Buffer.from(computed), Buffer.from(String(stored))]
  return a.length === b.length && timingSafeEqual(a, b)
}

function readRecord(path: string, what: string): Record<string, unknown> {
  const record = parseJson(readFileSync(path, 'utf8'))
  if (!isRecord(record)) throw new Error(`The backup folder's ${what} is damaged, so the folder can't be opened.`)
  return record
}

function readMeta(root: string): Marker {
  if (!existsSync(markerPath(root))) throw new BackupError("That folder doesn't hold a Tallowmere backup.")
  const { version, storeId, createdAt, authentication } = readRecord(markerPath(root), 'tallowmere-backup.json')
  if (version !== 1 && version !== 2) {
    throw new BackupError(
      `This backup was made by a newer Tallowmere (format ${version}). Update Tallowmere to open it.`,
    )
  }
  // Sixteen hex digits are the eight random bytes from `newMarker`. The id goes into every derived
  // key, so nothing else is let through.
  if (typeof storeId !== 'string' || !/^[0-9a-f]{16}$/.test(storeId) || typeof createdAt !== 'string') {
    throw new BackupError('That backup folder has an invalid identity marker.')
  }
  if (version === 1) return { version, storeId, createdAt }
  if (!isHash(authentication)) throw new BackupError("This backup folder's identity is invalid or unauthenticated.")
  return { version, storeId, createdAt, authentication }
}

function readWrapped(root: string): Record<string, unknown> {
  if (!existsSync(keyFilePath(root))) {
    throw new BackupError("The backup folder is missing its keys/recovery.json; it can't be opened.")
  }
  return readRecord(keyFilePath(root), 'keys/recovery.json')
}

/**
 * Never true for version 1, whose marker carries no signature; `markerOpenedBy` then has to turn
 * to the key file.
 */
const isSignedWith = (key: Buffer, marker: Marker) =>
  marker.version === 2 && isSame(signMarker(marker, key, 'marker-auth'), marker.authentication)

function authenticateMeta(marker: Marker, key: Buffer): void {
  if (marker.version === 2 && !isSignedWith(key, marker)) {
    throw new BackupError("This backup folder's identity does not match its key; it may have been changed.")
  }
}

function keyFileText(marker: Marker, key: Buffer, recoveryCode: string): string {
  // A fresh salt for each key file, so the key derived from a code is tied to this one file.
  const salt = randomBytes(16)
  const wrapped = seal(keyOfRecoveryCode(recoveryCode, salt), key).toString('base64')
  return indentedJson({ kdf: 'scrypt', salt: salt.toString('base64'), wrapped, check: checkValue(marker, key) })
}

const opened = (root: string, { storeId, version }: Marker, key: Buffer): FolderKeys => ({
  root,
  storeId,
  version,
  key,
})

const newMarker = (): Marker => ({
  version: 2,
  storeId: randomBytes(8).toString('hex'),
  createdAt: new Date().toISOString(),
})

/**
 * The order matters: key file, then the caller's keeper, then the marker. Until the marker is
 * there, `readMeta` refuses the folder, so none can be opened whose key wasn't stored first.
 */
export function setUpFolder(root: string, keep?: KeyKeeper): FolderKeys & { recoveryCode: string } {
  if (existsSync(markerPath(root))) {
    throw new BackupError('This folder already holds a Tallowmere backup. Open it instead.')
  }
  if (existsSync(keyFilePath(root))) {
    throw new BackupError(
      "This folder already holds backup keys from a setup that didn't finish. Tallowmere won't replace them, because an existing recovery code would stop working. Open the folder, or choose an empty one.",
    )
  }
  const key = randomBytes(32)
  const recoveryCode = newRecoveryCode()
  const marker = newMarker()
  marker.authentication = signMarker(marker, key, 'marker-auth')
  const keyFile = keyFileText(marker, key, recoveryCode)
  // Worked out before anything is made, so that a failure removes only what this call added. If
  // `objects` was there and `keys` wasn't, only `keys` is listed.
  const made = ['objects', 'keys'].map(name => join(root, name)).filter(folder => !existsSync(folder))
  mkdirSync(join(root, 'objects'), { recursive: true })
  try {
    writeFlushed(keyFilePath(root), keyFile)
    keep?.(marker.storeId, key)
  } catch (error) {
    // The key file is named by itself because `keys` may have existed before and then isn't in
    // `made`. Without the look beforehand, `rmSync` would throw on a path that is already gone and
    // hide the first error.
    for (const path of [keyFilePath(root), ...made]) if (existsSync(path)) rmSync(path, { recursive: true })
    throw error
  }
  writeFlushed(markerPath(root), indentedJson(marker))
  return { ...opened(root, marker, key), recoveryCode }
}

/** Its key is kept nowhere, so nothing opens it again. That spares it a recovery code, whose key is slow by design. */
export function setUpThrowAwayFolder(root: string): FolderKeys {
  const marker = newMarker()
  mkdirSync(join(root, 'objects'), { recursive: true })
  // Written although it is unsigned, since `PieceStore` looks for this file before each write.
  // `readMeta` would refuse it, so the returned keys are the only way in.
  writeFileSync(markerPath(root), indentedJson(marker))
  return opened(root, marker, randomBytes(32))
}

/** The key file isn't needed where the marker proves the key: it may be lost, or not be synchronised yet. */
function markerOpenedBy(root: string, key: Buffer): Marker {
  const marker = readMeta(root)
  if (isSignedWith(key, marker)) return marker
  if (!isSame(checkValue(marker, key), readWrapped(root).check)) {
    throw new BackupError("That key doesn't belong to this backup folder.")
  }
  // Does nothing for version 1. Version 2 gets here only when its signature has failed, so this
  // throws: the key fits the key file, but the marker's signature doesn't.
  authenticateMeta(marker, key)
  return marker
}

export const openFolder = (root: string, key: Buffer) => opened(root, markerOpenedBy(root, key), key)

/** Whether some recovery code still opens the folder: the file with its key may be lost, or have come by half. */
export function opensWithCode(root: string, key: Buffer): boolean {
  try {
    const { salt, wrapped, check } = readWrapped(root)
    // No code is at hand, so the wrapped key isn't unsealed; the check value ties the file to this
    // key.
    return [salt, wrapped].every(isFilledText) && isSame(checkValue(readMeta(root), key), check)
  } catch {
    // A missing or unreadable marker or key file counts as no, so callers needn't catch anything.
    return false
  }
}

export function openFolderWithCode(root: string, code: string): FolderKeys {
  const marker = readMeta(root)
  const { salt, wrapped, check } = readWrapped(root)
  let key: Buffer
  try {
    // Whatever fails in here, a missing salt or wrapped key included, ends in the one message
    // about the code.
    key = unseal(keyOfRecoveryCode(code, Buffer.from(String(salt), 'base64')), Buffer.from(String(wrapped), 'base64'))
  } catch {
    throw new BackupError(
      "That recovery code doesn't open this backup. Check it letter by letter (0 and O, 1 and I aren't used).",
    )
  }
  if (!isSame(checkValue(marker, key), check)) throw new BackupError("That recovery code doesn't open this backup.")
  authenticateMeta(marker, key)
  return opened(root, marker, key)
}

/** The data key stays, and with it every piece; only the newest code opens the folder. */
export function rewrapRecoveryCode(root: string, key: Buffer): string {
  // Proves the key first: wrapping a foreign one would leave a key file that can't open this
  // folder. With a signed marker this works even when the key file is lost, and the next write
  // makes it anew.
  const marker = markerOpenedBy(root, key)
  const recoveryCode = newRecoveryCode()
  // Replaces salt, wrapped key and check together. If it throws, no new code is handed out.
  writeFlushed(keyFilePath(root), keyFileText(marker, key, recoveryCode))
  return recoveryCode
}
