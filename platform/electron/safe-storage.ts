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

let mode: StorageMode = controlled() ? ((process.env.ELECTRON_STANDIN_STORAGE as StorageMode) ?? 'keyring') : 'desktop'
let key: Buffer | undefined
let failedAt = Number.NEGATIVE_INFINITY

export function setStorageMode(next: StorageMode): void {
  mode = next
}

function secretTool(args: string[], input = '') {
  const attributes = ['application', applicationName(), 'purpose', 'safe-storage']
  return spawnSync('secret-tool', [...args, ...attributes], { input, encoding: 'utf8', timeout: UNLOCK_MS })
}

/** A locked keyring finds no key either; a search tells whether there is one, and a new one would replace it. */
function keyringHasNone(): boolean {
  const { status, stdout } = secretTool(['search'])
  return status === 0 && stdout === ''
}

/** The key of this person's keyring, made there when it has none. */
function keyringKey(): Buffer | undefined {
  if (key || performance.now() - failedAt < RETRY_MS) return key
  if (hasSessionBus() && findProgram('secret-tool')) {
    const found = secretTool(['lookup'])
    if (found.status === 0 && found.stdout) key = Buffer.from(found.stdout, 'base64')
    else if (keyringHasNone()) {
      const fresh = randomBytes(32)
      const label = `--label=${applicationName()} Safe Storage`
      if (secretTool(['store', label], fresh.toString('base64')).status === 0) key = fresh
    }
  }
  if (!key) failedAt = performance.now()
  return key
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
