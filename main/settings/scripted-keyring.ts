/*
 * Plays the system keychain by reversing the bytes of a marked text; `state` and `backend` can be
 * changed at any moment to make its calls fail.
 */
import type { ProtectedStorage } from './secrets.ts'

/** A keychain for tests that can be missing, unprotected, locked, or refuse. */
export class ScriptedKeyring implements ProtectedStorage {
  state: 'open' | 'locked' | 'refuses' | 'missing' | 'throws' = 'open'
  backend = 'gnome_libsecret'

  isEncryptionAvailable(): boolean {
    if (this.state === 'throws') throw new Error('no session bus')
    return this.state !== 'missing'
  }

  getSelectedStorageBackend = () => this.backend

  encryptString(text: string): Buffer {
    // `refuses` still reports encryption as available, so that failure shows only at this call.
    if (this.state !== 'open') throw new Error('refused')
    return Buffer.from(`sealed ${text}`).reverse()
  }

  decryptString(sealed: Buffer): string {
    const text = Buffer.from(sealed).reverse().toString()
    if (this.state !== 'open' || !text.startsWith('sealed ')) throw new Error('refused')
    return text.slice('sealed '.length)
  }
}
