/*
 * Checks how the settings choose a backend and its credentials, and when a backend counts as
 * having a new account. Stored values and environment variables go into the fixture; results are
 * read through the settings methods or, with written(), from what was stored. A revision stands
 * for the account of one backend: it must change together with that account and survive a mere
 * switch between backends.
 */
import { writeFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import type { Backend } from '../../bridge/records/settings.ts'
import { settingsFixture } from './fixture/settings.ts'
import type { SettingsChange } from './update-settings.ts'

const credential = { kind: 'oauth', accessToken: 'a', refreshToken: 'r', expiresAt: 1 } as const
const uuid = expect.stringMatching(/^[0-9a-f-]{36}$/)

// A stored value comes before the environment, unless it is sealed and can't be opened. An API key
// alone leads to cloud, also when LETTA_BACKEND is unknown, while Remote is recognised despite its
// spaces and capital. A blank LETTA_SERVER_TOKEN gives way to LETTA_APP_SERVER_TOKEN.
test.each([
  [{}, {}, { backend: 'local' }],
  [{}, { LETTA_API_KEY: 'k' }, { backend: 'cloud', apiKey: 'k' }],
  [{}, { LETTA_API_KEY: 'k', LETTA_BACKEND: ' Remote ' }, { backend: 'remote' }],
  [{}, { LETTA_API_KEY: 'k', LETTA_BACKEND: 'other' }, { backend: 'cloud' }],
  [{ backend: 'local' }, { LETTA_BACKEND: 'remote' }, { backend: 'local' }],
  [{ serverUrl: '' }, { LETTA_SERVER_URL: 'http://there' }, { serverUrl: '' }],
  [{}, { LETTA_SERVER_TOKEN: ' ', LETTA_APP_SERVER_TOKEN: 't' }, { serverToken: 't' }],
  [{ apiKey: 'enc:notours' }, { LETTA_API_KEY: 'k' }, { apiKey: 'k' }],
  [{ apiKey: 'raw:old', backend: 'local' }, { LETTA_API_KEY: 'k' }, { apiKey: 'old' }],
  [{ backend: 'local', executionComputer: { deviceId: 'd', name: 'n' } }, {}, { executionComputer: null }],
])('%j with %j gives %j', (stored, environment, expected) => {
  expect(settingsFixture(stored, environment).settings.getConnectionConfig()).toMatchObject(expected)
})

test.each([
  [{ backend: 'local' }, 'local'],
  [{ backend: 'cloud' }, 'cloud'],
  [{ backend: 'cloud', apiBaseUrl: 'http://api' }, 'cloud:http://api'],
  [{ backend: 'remote', serverUrl: '' }, 'remote:'],
])('%j is named %s', (stored, key) => {
  expect(settingsFixture(stored).settings.connectionKey()).toBe(key)
})

describe('revisions', () => {
  const stored = {
    backend: 'cloud',
    connectionRevisions: { local: 'L', cloud: 'C', remote: 'R' },
    connectionRevision: 'C',
  }

  // The flag and the renewals are separate. Another backend changes the connection but renews
  // nothing, since each has its own revision. Server details renew remote even while cloud is in
  // use. The real home renews all three without counting as a changed connection.
  test.each<[SettingsChange, boolean, Backend[]]>([
    [{ theme: 'dark' }, false, []],
    [{ backend: 'local' }, true, []],
    [{ executionComputer: { deviceId: 'd', name: 'n' } }, true, []],
    [{ apiKey: 'k' }, true, ['cloud']],
    [{ apiBaseUrl: 'http://api' }, true, ['cloud']],
    [{ serverUrl: 'http://there', serverToken: 't' }, true, ['remote']],
    [{ useRealLettaHome: true }, false, ['local', 'cloud', 'remote']],
    [{ useRealLettaHome: false }, false, []],
  ])('%j: connection changed %s, renewed %j', (update, connectionChanged, renewed) => {
    const { settings, written } = settingsFixture(stored)
    expect(settings.updateSettings(update)).toEqual({ connectionChanged })
    const after = written().connectionRevisions
    const changed = Object.entries(stored.connectionRevisions).filter(([backend, old]) => after[backend] !== old)
    expect(changed.map(([backend]) => backend)).toEqual(renewed)
    expect(settings.getSettings().connectionRevision).toBe(after[update.backend ?? 'cloud'])
  })

  test('the one revision of an older file passes to the backend that was in effect', () => {
    const { settings, written } = settingsFixture({ backend: 'local' })
    settings.updateSettings({ backend: 'cloud', apiKey: 'k' })
    const { connectionRevisions, connectionRevision } = written()
    expect(connectionRevisions).toEqual({ local: 'initial', cloud: uuid })
    expect(connectionRevision).toBe(connectionRevisions.cloud)
    settings.updateSettings({ backend: 'remote' })
    // No account was stored for remote, so its revision is made from its name.
    expect(settings.getSettings().connectionRevision).toBe('unset:remote')
    settings.updateSettings({ backend: 'local' })
    expect(settings.getSettings().connectionRevision).toBe('initial')
  })

  test('a change of account and its revision are never apart', () => {
    const { settings, fillDisk } = settingsFixture(stored)
    settings.getSettings()
    fillDisk()
    // The write fails, so neither the key nor a new revision may be seen afterwards.
    expect(() => settings.updateSettings({ apiKey: 'of another account' })).toThrow()
    expect(settings.getSettings()).toMatchObject({ hasApiKey: false, connectionRevision: 'C' })
  })

  test('signing in or out renews the cloud, a renewed token does not', () => {
    const { settings } = settingsFixture(stored)
    // Signing in gives a new revision and the same sign-in again keeps it; signing out gives
    // another and a second sign-out keeps that. Four calls thus yield two revisions.
    const revisions = [credential, credential, null, null].map(next => {
      settings.saveLettaCredential(next)
      return settings.getSettings().connectionRevision
    })
    expect(revisions).toEqual([uuid, revisions[0], uuid, revisions[2]])
    expect(new Set(revisions).size).toBe(2)
    // With true, a sign-in counts as a new one even when there is one already.
    settings.saveLettaCredential(credential, true)
    const first = settings.getSettings().connectionRevision
    settings.saveLettaCredential(credential, true)
    expect(settings.getSettings().connectionRevision).not.toBe(first)
  })
})

test('after an expired sign-in a stored API key waits until the person decides', () => {
  const { settings } = settingsFixture({ backend: 'cloud', apiKey: 'raw:of another account' })
  settings.saveLettaCredential(credential)
  // This ends the sign-in without a decision by the person, so the stored key of another account
  // is held back. An unrelated change doesn't release it; an explicit sign-out does, and a newly
  // entered key is used at once.
  settings.keepLettaCredential(null)
  expect(settings.getConnectionConfig().apiKey).toBe('')
  settings.updateSettings({ theme: 'dark' })
  expect(settings.getConnectionConfig().apiKey).toBe('')
  settings.saveLettaCredential(credential)
  settings.saveLettaCredential(null)
  expect(settings.getConnectionConfig().apiKey).toBe('of another account')
  settings.keepLettaCredential(null)
  settings.updateSettings({ apiKey: 'new' })
  expect(settings.getConnectionConfig().apiKey).toBe('new')
})

test('a malformed sign-in reads as none and stays stored', () => {
  const { settings, written } = settingsFixture({ lettaOAuth: 'raw:{"kind":"oauth","accessToken":"a"}' })
  expect(settings.getSettings().hasLettaSignIn).toBe(false)
  // Saving something else must not wipe the text that couldn't be read as a sign-in.
  settings.updateSettings({ theme: 'dark' })
  expect(written().lettaOAuth).toMatch(/^raw:/)
})

test('the application stays the same for a server of one’s own, with a keychain, without one, and once there is one', () => {
  const { keyring, open, path, written } = settingsFixture()
  keyring.state = 'missing'
  const key = open().clientKey()
  expect([open().clientKey(), written().clientKey]).toEqual([key, `raw:${key}`])
  keyring.state = 'open'
  expect(open().clientKey()).toBe(key)
  expect(written().clientKey).toMatch(/^enc:/)
  // A locked keyring leads to a different key for the time being, which must not replace the
  // stored one: the former key is back once the keyring opens.
  keyring.state = 'locked'
  expect(open().clientKey()).not.toBe(key)
  keyring.state = 'open'
  expect(open().clientKey()).toBe(key)
  // The folder was taken to another computer.
  writeFileSync(path, JSON.stringify({ clientKey: 'enc:b3RoZXI=' }))
  // This sealed key can't be opened even with the keyring open, so a new one has to be kept;
  // otherwise the two calls would differ.
  expect(open().clientKey()).toBe(open().clientKey())
})
