// Secrets sealed with a key that lies in the person's keyring and nowhere else.
import { spawnSync } from 'node:child_process'
import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto'
import type { SafeStorage } from 'electron'
import { app } from './app.ts'
import { controlled, type StorageMode } from './controls.ts'
import { applicationName, userDataFolder } from './folders.ts'
import { findProgram, hasSessionBus } from './programs.ts'

type Slice = Pick<
  SafeStorage,
  'isEncryptionAvailable' | 'getSelectedStorageBackend' | 'encryptString' | 'decryptString'
>

const VERSION = 1
const IV_BYTES = 12
const TAG_BYTES = 16
/** A keyring that is locked asks the person for its password. */
const UNLOCK_MS = 60_000
/** A keyring that didn't answer is not asked again for each of many secrets. */
const RETRY_MS = 2_000
/** Who has turned the question for the password away is left alone for a while. */
const ASK_AGAIN_MS = 300_000

let mode: StorageMode = controlled() ? ((process.env.ELECTRON_STANDIN_STORAGE as StorageMode) ?? 'keyring') : 'desktop'
let key: Buffer | undefined
let failedAt = Number.NEGATIVE_INFINITY
let askedAt = Number.NEGATIVE_INFINITY

export function setStorageMode(next: StorageMode): void {
  mode = next
}

function secretTool(args: string[], input = '') {
  const attributes = ['application', applicationName(), 'purpose', 'safe-storage']
  return spawnSync('secret-tool', [...args, ...attributes], { input, encoding: 'utf8', timeout: UNLOCK_MS })
}

/** The key of this person's keyring, made there when it has none. */
function keyringKey(): Buffer | undefined {
  const now = performance.now()
  if (key || now - failedAt < RETRY_MS) return key
  if (hasSessionBus() && findProgram('secret-tool')) key = findKey(now) ?? makeKey()
  if (!key) failedAt = now
  return key
}

function findKey(now: number): Buffer | undefined {
  let found = /^secret = (.+)$/m.exec(secretTool(['search']).stdout)?.[1]
  if (!found && now - askedAt > ASK_AGAIN_MS) {
    askedAt = now
    // Unlike a search, this has a locked keyring ask for its password.
    found = secretTool(['lookup']).stdout
  }
  return found ? Buffer.from(found, 'base64') : undefined
}

function makeKey(): Buffer | undefined {
  // A locked keyring shows that it has a key, though not which: a new one would replace it.
  const { status, stdout } = secretTool(['search'])
  if (status !== 0 || stdout !== '') return undefined
  const fresh = randomBytes(32)
  const stored = secretTool(['store', `--label=${applicationName()} Safe Storage`], fresh.toString('base64'))
  return stored.status === 0 ? fresh : undefined
}

/** A test's key lasts over restarts, since the same secrets are read again then. */
const testKey = () => createHash('sha256').update(`test ${userDataFolder()}`).digest()

function currentKey(): Buffer {
  const current =
    mode === 'desktop' ? (app.isReady() ? keyringKey() : undefined) : mode === 'none' ? undefined : testKey()
  if (!current) throw new Error('Encryption is not available.')
  return current
}

export const safeStorage: Slice = {
  isEncryptionAvailable() {
    if (mode === 'throws') throw new Error('The protected storage does not answer.')
    if (mode !== 'desktop') return mode !== 'none'
    return app.isReady() && keyringKey() !== undefined
  },
  getSelectedStorageBackend() {
    if (mode === 'throws') throw new Error('The protected storage does not answer.')
    const keyring = mode === 'desktop' ? keyringKey() !== undefined : mode !== 'none' && mode !== 'unprotected'
    return keyring ? 'gnome_libsecret' : 'basic_text'
  },
  encryptString(text) {
    if (mode === 'refuses' || mode === 'throws')
      throw new Error('Error while encrypting the text provided to safeStorage.encryptString.')
    const iv = randomBytes(IV_BYTES)
    const cipher = createCipheriv('aes-256-gcm', currentKey(), iv)
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.of(VERSION), iv, cipher.getAuthTag(), sealed])
  },
  decryptString(sealed) {
    const failure = 'Error while decrypting the ciphertext provided to safeStorage.decryptString.'
    if (mode === 'unreadable' || mode === 'throws' || sealed[0] !== VERSION) throw new Error(failure)
    const text = 1 + IV_BYTES + TAG_BYTES
    const options = { authTagLength: TAG_BYTES }
    const decipher = createDecipheriv('aes-256-gcm', currentKey(), sealed.subarray(1, 1 + IV_BYTES), options)
    decipher.setAuthTag(sealed.subarray(1 + IV_BYTES, text))
    return Buffer.concat([decipher.update(sealed.subarray(text)), decipher.final()]).toString('utf8')
  },
}
