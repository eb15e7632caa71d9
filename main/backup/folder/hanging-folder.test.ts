/*
 * Checks how the backup code behaves when a drive hangs, is slow or vanishes. The file functions
 * are spied on but still do their real work, on temporary folders. Each test replaces just the
 * next call of one function, holding it back with a promise or pulling the folder away in the
 * middle of it, and then looks at both the answers and the disk.
 */
import {
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { access, open, rename } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { newStore } from '../fixture/store.ts'
import { writeAtomic } from '../store/folder-files.ts'
import { BackupFolder } from './backup-folder.ts'
import { BackupKeyRing } from './backup-keys.ts'

vi.mock('node:fs', { spy: true })
vi.mock('node:fs/promises', { spy: true })
/**
 * The `open` without a spy. The replacements below call it, so that going on to the real work
 * isn't counted as a second call.
 */
const { open: openAtOnce } = await vi.importActual<typeof import('node:fs/promises')>('node:fs/promises')

test('a network drive that hangs counts as away, and is asked no second time meanwhile', async () => {
  const { settings, folder } = settingsFixture()
  const backups = new BackupFolder(settings, new BackupKeyRing(`${folder}/keys.json`, settings))
  backups.adoptBackupFolder(temporaryFolder())
  const answer = Promise.withResolvers<void>()
  // Only the next `access` hangs. Later ones reach the real folder, which is why the last question
  // can find it ready.
  vi.mocked(access).mockReturnValueOnce(answer.promise)
  backups.patienceMs = 20
  expect(await backups.getBackupSettingsInfo()).toMatchObject({ ready: false, missing: true })
  expect(await backups.isThere()).toBe(false)
  // Two questions but one call: the second was answered while the first call was still hanging.
  expect(access).toHaveBeenCalledOnce()
  answer.resolve()
  await answer.promise
  expect(await backups.getBackupSettingsInfo()).toMatchObject({ ready: true, missing: false })
})

test('a drive that takes its time over a file holds up nobody, and the file is in its place afterwards', async () => {
  const path = join(temporaryFolder(), 'piece')
  const isReady = Promise.withResolvers<void>()
  vi.mocked(open).mockImplementationOnce((...how) => isReady.promise.then(() => openAtOnce(...how)))
  // Setting up may have used these too. Cleared here, they count only what the write itself does.
  for (const step of [openSync, writeFileSync, closeSync, renameSync]) vi.mocked(step).mockClear()
  const writing = writeAtomic(path, 'words')
  // The write has now reached its opening and is held there, so the next line looks at a file that
  // is truly half-way.
  await vi.waitFor(() => expect(open).toHaveBeenCalled())
  expect(existsSync(path)).toBe(false)
  isReady.resolve()
  await writing
  expect(rename).toHaveBeenCalledOnce()
  for (const step of [openSync, writeFileSync, closeSync, renameSync]) expect(step).not.toHaveBeenCalled()
  expect(readFileSync(path, 'utf8')).toBe('words')
})

test('a drive that is pulled out while a file is opened leaves its place empty', async () => {
  const store = newStore()
  // The folder goes away during the opening itself, after anything that was checked before it. An
  // empty folder takes its place, so the path still exists but holds nothing of the store.
  vi.mocked(open).mockImplementationOnce((...how) => {
    rmSync(store.root, { recursive: true })
    mkdirSync(store.root)
    return openAtOnce(...how)
  })
  await expect(store.putObject(Buffer.from('words'))).rejects.toThrow("The backup folder isn't there any more.")
  expect(await store.writeProblem()).toBe("The backup folder isn't there any more.")
  // Neither the object nor a temporary file nor any subfolder may have been made in the empty
  // place.
  expect(readdirSync(store.root)).toEqual([])
})
