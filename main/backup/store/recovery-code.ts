import { randomBytes, scryptSync } from 'node:crypto'

/** Without I, O, 0 and 1, which people mistake for each other. */
const RECOVERY_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

const inGroups = (letters: string) => letters.replace(/.{5}(?=.)/g, '$&-')

/** Six groups of five: 150 bits. */
export const newRecoveryCode = () => inGroups([...randomBytes(30)].map(byte => RECOVERY_ALPHABET[byte % 32]).join(''))

/** The key that wraps the folder's data key. Capitals, spaces and hyphens of the typed code make no difference. */
export function keyOfRecoveryCode(typed: string, salt: Uint8Array): Buffer {
  const code = inGroups(typed.toUpperCase().replace(/[^A-Z2-9]/g, ''))
  return scryptSync(code, salt, 32, { N: 2 ** 15, r: 8, p: 1, maxmem: 64 * 1024 * 1024 })
}
