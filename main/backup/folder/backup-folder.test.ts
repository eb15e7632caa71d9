/*
 * Tries the backup folder, its key ring and the connection's identity on folders on disk, with
 * settings and a keychain from a fixture. Each call of `computer` plays a machine of its own, and
 * a folder is carried between two of them by its path and its recovery code. Within a test the
 * order of steps matters, since keys, codes and settings left by one step are what the next one
 * meets.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { connectionIdentity } from '../connection-identity.ts'
import { writeFile } from '../fixture/store.ts'
import { BackupFolder } from './backup-folder.ts'
import { BackupKeyRing, BackupKeyStorageError } from './backup-keys.ts'

/**
 * The ring object is made before a test writes or damages its file, so the tests below rely on the
 * file being read at the time of use and not at construction.
 */
function computer() {
  const { settings, keyring, folder } = settingsFixture()
  const ringPath = join(folder, 'backup-keys.json')
  const keys = new BackupKeyRing(ringPath, settings)
  return { settings, keyring, ringPath, keys, backups: new BackupFolder(settings, keys) }
}

test('a folder is set up on one computer and opened on another with its code', async () => {
  const [here, there] = [computer(), computer()]
  // The folder above holds one stray file, which is enough to have it refused. `new` doesn't exist
  // yet, which is allowed.
  const root = join(temporaryFolder({ '.DS_Store': '' }), 'new')
  expect(() => here.backups.openStore()).toThrow('Choose a backup folder first')
  expect(() => here.backups.adoptBackupFolder(join(root, '..'))).toThrow('Pick an empty folder')
  const first = here.backups.adoptBackupFolder(root).recoveryCode!
  // The second time the marker is found, so no new store is made and there is no new code to show.
  expect(here.backups.adoptBackupFolder(root)).toEqual({ recoveryCode: null, needsRecoveryCode: false })
  // The first answers may still say null for the size, because measuring goes on in the
  // background.
  await eventually(async () => {
    const info = await here.backups.getBackupSettingsInfo()
    expect(info).toMatchObject({ folder: root, ready: true, sizeOnDisk: expect.any(Number) })
  })
  const { storeId } = here.backups.openStore()
  expect(readFileSync(here.ringPath, 'utf8')).not.toContain(here.keys.backupKeyFor(storeId)!.toString('base64'))
  // The mask leaves the permission bits and drops the file type: 0o100600 becomes 0o600.
  expect(statSync(here.ringPath).mode & 0o777).toBe(0o600)

  await expect(there.backups.unlockBackupFolder(first)).rejects.toThrow('Choose the backup folder first.')
  // The marker is there but this computer's ring has no key for it, so a code is asked for and
  // none is handed out.
  expect(there.backups.adoptBackupFolder(root)).toEqual({ recoveryCode: null, needsRecoveryCode: true })
  expect(await there.backups.getBackupSettingsInfo()).toMatchObject({ ready: false, sizeOnDisk: null })
  expect(() => there.backups.openStore()).toThrow("This computer doesn't have the key")
  await expect(there.backups.newBackupRecoveryCode()).rejects.toThrow("doesn't hold this backup's key, so it")
  // Making a new code puts the first one out of use, which the next two steps show from the other
  // computer.
  const { recoveryCode } = await here.backups.newBackupRecoveryCode()
  await expect(there.backups.unlockBackupFolder(first)).rejects.toThrow("doesn't open this backup")
  expect((await there.backups.unlockBackupFolder(recoveryCode)).ready).toBe(true)

  // The key is still in the ring's file but can't be opened, so the words differ from those for a
  // computer that never had it.
  there.keyring.state = 'locked'
  expect(() => there.backups.openStore()).toThrow('(its keychain changed)')
  await expect(there.backups.newBackupRecoveryCode()).rejects.toThrow('(this computer keeps one, but')
  // A folder whose key can't be had isn't missing. It becomes so below, when it is deleted,
  // although the first computer still has its key.
  expect((await there.backups.getBackupSettingsInfo()).missing).toBe(false)
  rmSync(root, { recursive: true })
  expect(await here.backups.getBackupSettingsInfo()).toMatchObject({ ready: false, missing: true })
  expect(() => here.backups.openStore()).toThrow("The backup folder isn't there any more.")
})

// Each case pairs a part of the message with what is done to the keychain or the ring's file
// before a folder is chosen.
test.each<[string, (at: ReturnType<typeof computer>) => unknown]>([
  ["won't save this backup's key. It is never", ({ keyring }) => (keyring.state = 'missing')],
  ["won't save this backup's key that way", ({ keyring }) => (keyring.backend = 'basic_text')],
  ["refused to keep this backup's key", ({ keyring }) => (keyring.state = 'refuses')],
  ['list of backup keys is damaged. Saving', ({ ringPath }) => writeFile(ringPath, '{"a":')],
  ['is not in the expected form. Saving', ({ ringPath }) => writeFile(ringPath, '{"a":1}')],
  ['could not be read (EISDIR). Saving', ({ ringPath }) => mkdirSync(ringPath)],
])('no folder is set up whose key can’t be kept: %s', (words, disturb) => {
  const here = computer()
  const root = temporaryFolder()
  disturb(here)
  expect(() => here.backups.adoptBackupFolder(root)).toThrow(words)
  expect(() => here.keys.rememberBackupKey('a', Buffer.alloc(32))).toThrow(BackupKeyStorageError)
  // Nothing may be left behind: a folder set up without its key being kept could be opened with
  // nothing but a code that nobody was shown.
  expect([readdirSync(root), here.settings.backupSettings().folder]).toEqual([[], null])
})

test('the key ring reads an older form, leaves other keys alone, and says when it can’t tell', () => {
  const { keys, ringPath, backups } = computer()
  const key = Buffer.alloc(32, 7)
  // `old` has a form that is still read. `odd` has one that isn't, which must come out as
  // unreadable and not as absent.
  writeFile(ringPath, JSON.stringify({ old: `plain:${key.toString('base64')}`, odd: 'raw:abcd' }))
  // Every plain object inherits a `constructor`, so a careless lookup would return a function for
  // that name.
  expect([keys.backupKeyFor('old'), keys.backupKeyFor('odd'), keys.backupKeyFor('constructor')]).toEqual([
    key,
    null,
    null,
  ])
  expect(['old', 'odd', 'none'].map(id => keys.backupKeyUnreadable(id))).toEqual([false, true, false])
  keys.rememberBackupKey('old', key)
  // Saving one key rewrites it in the encrypted form and keeps the entry that couldn't be read, in
  // case something else can.
  expect(JSON.parse(readFileSync(ringPath, 'utf8'))).toEqual({ old: expect.stringMatching(/^enc:/), odd: 'raw:abcd' })
  backups.adoptBackupFolder(temporaryFolder())
  // Valid JSON, yet not in the form of a ring. The message must not claim that the key is absent,
  // since that can't be known.
  writeFile(ringPath, '[]')
  expect(() => backups.openStore()).toThrow("can't tell whether this computer has the key")
})

test('a connection’s identity follows the home or the account, and a binding the folder too', () => {
  const { settings } = computer()
  let home = 'C:\\Users\\Ada'
  const identity = connectionIdentity(settings, { effectiveRuntimeHome: () => home }, () => 'https://api.example')
  // Updates add up: the key given in the first call still counts in the second, which names only
  // the backend.
  const after = (update: Parameters<typeof settings.updateSettings>[0]) => {
    settings.updateSettings(update)
    return identity.recoveryConnectionIdentity()
  }
  expect(after({ backend: 'local', apiKey: 'one' })).toBe(jsonDigest(['local', home]))
  const onCloud = after({ backend: 'cloud' })
  expect(onCloud).toBe(jsonDigest(['cloud', 'https://api.example', jsonDigest('one')]))
  // Parsing lowers the case of scheme and host and drops the default port, and `baseUrl` then cuts
  // the slashes at the end, so this is the same account as before.
  expect(after({ apiBaseUrl: 'HTTPS://API.example:443//' })).toBe(onCloud)
  expect(identity.recoveryConnectionReference().connection).toBe(`cloud:${settings.getSettings().apiBaseUrl}`)
  // Without an API key the revision of the connection takes its place in the digest.
  expect(after({ apiKey: null })).toBe(
    jsonDigest(['cloud', 'https://api.example', settings.getSettings().connectionRevision]),
  )

  // Four bindings that differ in one thing at a time: the store, then the folder, then the home.
  // The backend is `cloud` here, whose identity leaves the home out, so the last difference comes
  // from `target` itself.
  const targets = [identity.target({ storeId: 'a' }), identity.target({ storeId: 'b' })]
  settings.updateBackupSettings({ folder: '/elsewhere' })
  targets.push(identity.target({ storeId: 'b' }))
  home = '/another'
  expect(new Set([...targets, identity.target({ storeId: 'b' })]).size).toBe(4)
  expect(() => after({ apiBaseUrl: 'https://api.example/?key=1' })).toThrow('credential-free API base URL')
})
