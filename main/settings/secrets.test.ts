/*
 * Checks `createSecrets` against a scripted keychain: when sealing must be refused and with which
 * words, and what each stored form opens to. The platform is passed in, so the Linux rules are
 * tested on any machine.
 */
import { expect, test } from 'vitest'
import { ScriptedKeyring } from './fixture/keyring.ts'
import { createSecrets, SecretStorageUnavailableError } from './secrets.ts'

test.each<[Partial<ScriptedKeyring>, NodeJS.Platform, string]>([
  [{ backend: 'basic_text' }, 'linux', "isn't backed by a keyring"],
  [{ getSelectedStorageBackend: undefined }, 'linux', "isn't backed by a keyring"],
  [{ state: 'missing' }, 'darwin', "has no protected storage (its keychain), so Tallowmere won't save this secret"],
  [{ state: 'throws' }, 'linux', 'has no protected storage'],
  [{ state: 'refuses' }, 'linux', 'refused to encrypt this secret'],
])('%j on %s refuses to seal: %s', (trouble, platform, message) => {
  // `Object.assign` overwrites with undefined too, so that case loses its
  // `getSelectedStorageBackend`; the backend then counts as `unknown`, which Linux refuses.
  const { encodeSecret } = createSecrets(Object.assign(new ScriptedKeyring(), trouble), platform)
  expect(() => encodeSecret('s')).toThrow(message)
  expect(() => encodeSecret('s')).toThrow(SecretStorageUnavailableError)
})

test('a keychain outside Linux needs no named backend', () => {
  const keyring = Object.assign(new ScriptedKeyring(), { backend: 'unknown' })
  expect(createSecrets(keyring, 'win32').protectedStorageProblem()).toBeNull()
})

test('what is stored opens, or reads as missing and says why', () => {
  const { encodeSecret, decodeSecret, decodeMap, storedSecretState } = createSecrets(new ScriptedKeyring(), 'linux')
  // A sealed empty text is still `encrypted`, since only null means that it can't be opened.
  // `enc:AAAA` decodes to three bytes without the `sealed ` mark, so the keychain throws and the
  // text reads as empty.
  const cases = [
    [encodeSecret('süß'), 'süß', 'encrypted'],
    [encodeSecret(''), '', 'encrypted'],
    ['raw:old', 'old', 'legacy-plaintext'],
    ['enc:AAAA', '', 'unreadable'],
    ['plain', '', 'unreadable'],
    [{ of: 'a newer version' } as unknown as string, '', 'unreadable'],
    ['', '', 'absent'],
    [null, '', 'absent'],
  ] as const
  for (const [stored, text, state] of cases) {
    expect([stored, decodeSecret(stored), storedSecretState(stored)]).toEqual([stored, text, state])
  }
  expect(decodeMap(encodeSecret('{"a":"b"}'))).toEqual({ a: 'b' })
  expect(decodeMap(encodeSecret('no JSON'))).toBeUndefined()
})
