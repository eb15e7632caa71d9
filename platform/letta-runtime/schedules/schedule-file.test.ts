/*
 * Runs a `ScheduleFile` on a real temporary folder and checks that its lock gives way, first when
 * signing it fails and then when its maker never signed it.
 */
import { mkdirSync, readdirSync, utimesSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { fillDisk } from '../../full-disk.fixture.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { ScheduleFile } from './schedule-file.ts'

vi.mock('node:fs', { spy: true })

test('neither a full disk nor a kill leaves the schedules locked for good', async () => {
  const folder = temporaryFolder()
  const file = new ScheduleFile(folder)
  const makeRoom = fillDisk()
  await expect(file.own('local')).rejects.toThrow('ENOSPC')
  expect(readdirSync(folder)).toEqual([])
  makeRoom()

  // Whoever has just made it may be about to sign it.
  const lock = join(folder, 'crons.lock')
  mkdirSync(lock)
  const owned = file.own('local')
  expect(readdirSync(folder)).toEqual(['crons.lock'])
  // An unsigned lock counts as left over after 30 seconds; dated back to 1970, it is removed at
  // the next try of `own`.
  utimesSync(lock, 0, 0)
  expect(await owned).toBe(true)
})
