import { isRecord } from '../../ground/is-record.ts'
import type { SealedText } from './stored-settings.ts'

/** The operating system's keychain; Electron's `safeStorage` is one. */
export interface ProtectedStorage {
  isEncryptionAvailable(): boolean
  /** Linux only. */
  getSelectedStorageBackend?(): string
  encryptString(text: string): Buffer
  decryptString(sealed: Buffer): string
}

type StorageProblem = 'unavailable' | 'unprotected-backend'
type SecretState = 'absent' | 'legacy-plaintext' | 'encrypted' | 'unreadable'

const PROTECTED_LINUX_BACKENDS = ['gnome_libsecret', 'kwallet', 'kwallet5', 'kwallet6']

/** A secret can't be sealed, so nothing was stored. */
export class SecretStorageUnavailableError extends Error {}

export function protectedStorageMessage(problem: StorageProblem, what: string): string {
  return problem === 'unprotected-backend'
    ? `This computer's protected storage isn't backed by a keyring (its login keychain isn't running), so anything saved through it could be read straight back. Tallowmere won't save ${what} that way. Start your desktop keyring (GNOME Keyring or KWallet), or pass the value through the environment instead.`
    : `This computer has no protected storage (its keychain), so Tallowmere won't save ${what}. It is never written in the clear. Set up a keychain, or pass the value through the environment instead.`
}

export type Secrets = ReturnType<typeof createSecrets>

/** Seals texts for a file, and opens them again. Opened secrets are never kept. */
export function createSecrets(storage: ProtectedStorage, platform: NodeJS.Platform = process.platform) {
  function protectedStorageProblem(): StorageProblem | null {
    if (!attempt(() => storage.isEncryptionAvailable())) return 'unavailable'
    if (platform !== 'linux') return null
    const backend = attempt(() => storage.getSelectedStorageBackend?.()) ?? 'unknown'
    return PROTECTED_LINUX_BACKENDS.includes(backend) ? null : 'unprotected-backend'
  }

  function encodeSecret(value: string): SealedText {
    const problem = protectedStorageProblem()
    if (problem) throw new SecretStorageUnavailableError(protectedStorageMessage(problem, 'this secret'))
    const sealed = attempt(() => storage.encryptString(value))
    if (!sealed) {
      throw new SecretStorageUnavailableError(
        "This computer's protected storage refused to encrypt this secret, so nothing was saved. It is never written in the clear.",
      )
    }
    return `enc:${sealed.toString('base64')}`
  }

  /** What an "enc:" text holds, or null when protected storage can't open it now. */
  function decrypt(stored: SealedText): string | null {
    return attempt(() => storage.decryptString(Buffer.from(stored.slice(4), 'base64'))) ?? null
  }

  /** The empty text for what is absent or can't be opened, a newer version's form among it. */
  function decodeSecret(stored: SealedText | null | undefined): string {
    const text = String(stored)
    if (text.startsWith('enc:')) return decrypt(text) ?? ''
    // Earlier versions wrote secrets in the clear. They are read until their next change seals them.
    return text.startsWith('raw:') ? text.slice(4) : ''
  }

  function storedSecretState(stored: SealedText | null | undefined): SecretState {
    if (!stored) return 'absent'
    const text = String(stored)
    if (text.startsWith('raw:')) return 'legacy-plaintext'
    return text.startsWith('enc:') && decrypt(text) !== null ? 'encrypted' : 'unreadable'
  }

  /** The record sealed as JSON, or undefined. */
  function decodeMap<T extends object = Record<string, string>>(stored: SealedText | null | undefined): T | undefined {
    const value: unknown = attempt(() => JSON.parse(decodeSecret(stored)))
    return isRecord(value) ? (value as T) : undefined
  }

  return { protectedStorageProblem, encodeSecret, decodeSecret, storedSecretState, decodeMap }
}

function attempt<T>(action: () => T): T | undefined {
  try {
    return action()
  } catch {
    return undefined
  }
}
