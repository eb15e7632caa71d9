import { close, closeSync, existsSync, readFileSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { writeAtomic } from '../store/folder-files.ts'
import { BackupFolder } from './backup-folder.ts'
import { BackupKeyRing } from './backup-keys.ts'

vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })

test('a network drive that hangs counts as away, and is asked no second time meanwhile', async () => {
  const { settings, folder } = settingsFixture()
  const backups = new BackupFolder(settings, new BackupKeyRing(`${folder}/keys.json`, settings))
  backups.adoptBackupFolder(temporaryFolder())
  const answer = Promise.withResolvers<void>()
  vi.mocked(access).mockReturnValueOnce(answer.promise)
  backups.patienceMs = 20
  expect(await backups.getBackupSettingsInfo()).toMatchObject({ ready: false, missing: true })
  expect(await backups.isThere()).toBe(false)
  expect(access).toHaveBeenCalledOnce()
  answer.resolve()
  await answer.promise
  expect(await backups.getBackupSettingsInfo()).toMatchObject({ ready: true, missing: false })
})

test('a network drive that sends a file as it is closed holds up nobody, and the file is in its place afterwards', async () => {
  const path = join(temporaryFolder(), 'piece')
  const sent = Promise.withResolvers<void>()
  vi.mocked(close).mockImplementationOnce((file, done) => {
    void sent.promise.then(() => closeSync(file)).then(() => done!(null))
  })
  const writing = writeAtomic(path, 'words')
  await vi.waitFor(() => expect(close).toHaveBeenCalled())
  expect(existsSync(path)).toBe(false)
  sent.resolve()
  await writing
  expect(readFileSync(path, 'utf8')).toBe('words')
})
