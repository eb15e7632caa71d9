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
/** What a look at the keyring has found is not asked again for each of many secrets. */
const LOOK_AGAIN_MS = 2_000
/** Who has turned the question for the password away is left alone for a while; who saves something expects it. */
const ASK_AGAIN_MS = { read: 300_000, save: 2_000 }

let mode: StorageMode = controlled() ? ((process.env.ELECTRON_STANDIN_STORAGE as StorageMode) ?? 'keyring') : 'desktop'
let key: Buffer | undefined
let keyring: 'away' | 'locked' | 'open' = 'away'
let lookedAt = Number.NEGATIVE_INFINITY
let askedAt = Number.NEGATIVE_INFINITY

export function setStorageMode(next: StorageMode): void {
  mode = next
}

function secretTool(args: string[], input = '') {
  const attributes = ['application', applicationName(), 'purpose', 'safe-storage']
  return spawnSync('secret-tool', [...args, ...attributes], { input, encoding: 'utf8', timeout: UNLOCK_MS })
}

/** Finds the key without asking the person, or makes it in a keyring that has none. */
function lookAtKeyring(): typeof keyring {
  const now = performance.now()
  if (key || now - lookedAt < LOOK_AGAIN_MS) return keyring
  keyring = hasSessionBus() && findProgram('secret-tool') ? findKey() : 'away'
  lookedAt = performance.now()
  return keyring
}

function findKey(): typeof keyring {
  const { status, stdout } = secretTool(['search'])
  if (status !== 0) return 'away'
  const found = /^secret = (.+)$/m.exec(stdout)?.[1]
  // A locked keyring shows that it has a key, though not which: a new one would replace it.
  if (!found && stdout !== '') return 'locked'
  const known = found ? Buffer.from(found, 'base64') : randomBytes(32)
  if (!found) {
    const stored = secretTool(['store', `--label=${applicationName()} Safe Storage`], known.toString('base64'))
    if (stored.status !== 0) return 'locked'
  }
  key = known
  return 'open'
}

function keyringKey(purpose: 'read' | 'save'): Buffer | undefined {
  if (lookAtKeyring() !== 'locked' || performance.now() - askedAt < ASK_AGAIN_MS[purpose]) return key
  // Unlike a search, this has a locked keyring ask for its password.
  const found = secretTool(['lookup']).stdout
  askedAt = performance.now()
  if (found) {
    key = Buffer.from(found, 'base64')
    keyring = 'open'
  }
  return key
}

/** A test's key lasts over restarts, since the same secrets are read again then. */
const testKey = () => createHash('sha256').update(`test ${userDataFolder()}`).digest()

function currentKey(purpose: 'read' | 'save'): Buffer {
  const current =
    mode === 'desktop' ? (app.isReady() ? keyringKey(purpose) : undefined) : mode === 'none' ? undefined : testKey()
  if (!current) throw new Error('Encryption is not available.')
  return current
}

export const safeStorage: Slice = {
  isEncryptionAvailable() {
    if (mode === 'throws') throw new Error('The protected storage does not answer.')
    if (mode !== 'desktop') return mode !== 'none'
    return app.isReady() && lookAtKeyring() !== 'away'
  },
  getSelectedStorageBackend() {
    if (mode === 'throws') throw new Error('The protected storage does not answer.')
    const isProtected = mode === 'desktop' ? lookAtKeyring() !== 'away' : mode !== 'none' && mode !== 'unprotected'
    return isProtected ? 'gnome_libsecret' : 'basic_text'
  },
  encryptString(text) {
    if (mode === 'refuses' || mode === 'throws')
      throw new Error('Error while encrypting the text provided to safeStorage.encryptString.')
    const iv = randomBytes(IV_BYTES)
    const cipher = createCipheriv('aes-256-gcm', currentKey('save'), iv)
    const sealed = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([Buffer.of(VERSION), iv, cipher.getAuthTag(), sealed])
  },
  decryptString(sealed) {
    const failure = 'Error while decrypting the ciphertext provided to safeStorage.decryptString.'
    if (mode === 'unreadable' || mode === 'throws' || sealed[0] !== VERSION) throw new Error(failure)
    const text = 1 + IV_BYTES + TAG_BYTES
    const options = { authTagLength: TAG_BYTES }
    const decipher = createDecipheriv('aes-256-gcm', currentKey('read'), sealed.subarray(1, 1 + IV_BYTES), options)
    decipher.setAuthTag(sealed.subarray(1 + IV_BYTES, text))
    return Buffer.concat([decipher.update(sealed.subarray(text)), decipher.final()]).toString('utf8')
  },
}
