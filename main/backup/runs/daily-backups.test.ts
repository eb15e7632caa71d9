import { expect, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'
import type { BackupInfo } from '../../../bridge/requests/backups.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { DailyBackups } from './daily-backups.ts'

/**
 * Without a zone the text is read as local time, as the due moment is also built from local parts,
 * so the results don't depend on where the tests run.
 */
const at = (time: string, day = 21) => new Date(`2026-12-${day}T${time}:00`)

function daily(backup: object = {}) {
  const { settings, fillDisk } = settingsFixture({ backup: { daily: true, folder: '/backups', ...backup } })
  const clock = new ManualClock(at('09:00').getTime())
  const backUpNow = vi.fn(async (_id: string) => ({ omissions: [] as BackupNote[] }) as BackupInfo)
  const runs = { running: new Set<string>(), isClosing: false, backUpNow }
  const listAgents = vi.fn(async () => ['a', 'b'].map(id => ({ id, name: id })))
  const backupFolder = { isThere: vi.fn(async () => true) }
  const isAtWork = vi.fn(async () => false)
  const backups = new DailyBackups({ settings, clock, runs, backupFolder, isAtWork, listAgents })
  /** Who is backed up by a tick at that time. */
  async function tick(now: Date): Promise<string> {
    // Clears the calls of earlier ticks only; an outcome that was queued with a `Once` stays.
    runs.backUpNow.mockClear()
    await backups.dailyTick(now)
    return runs.backUpNow.mock.calls.join('')
  }
  return { settings, fillDisk, clock, runs, backupFolder, isAtWork, listAgents, backups, tick }
}

test('each companion gets one attempt a day, caught up a minute after the start, also when it fails', async () => {
  const { backups, clock, runs, tick, listAgents } = daily()
  runs.backUpNow.mockRejectedValueOnce(new Error('No.'))
  backups.startDailyRuns()
  backups.startDailyRuns()
  expect(clock.waits).toEqual([60_000])
  // The second finds the first under way.
  clock.advance(120_000)
  await eventually(() => expect(runs.backUpNow.mock.calls).toEqual([['a'], ['b']]))
  // 02:59 of the next day still belongs to the window that began at 03:00, so the failed attempt
  // of "a" counts until then.
  expect([await tick(at('23:59')), await tick(at('02:59', 22))]).toEqual(['', ''])
  listAgents.mockRejectedValueOnce(new Error('Not connected.'))
  // At 03:00 the list can't be read and nothing is noted down, so both are still due a minute
  // later.
  expect([await tick(at('03:00', 22)), await tick(at('03:01', 22))]).toEqual(['', 'ab'])
})

// '99:00' has the right form, but 99 hours lead to 03:00 four days on; even the due moment a day
// earlier is still ahead, so nobody is backed up. '10:75' carries over to 11:15: at 11:14 the
// window of the day before still holds and a run at 11:14 counts, a minute later it doesn't.
test.each([
  [{ lastRun: { a: at('04:00'), b: at('02:00') } }, '09:00', 'b'],
  // A clock was wrong once.
  [{ lastRun: { a: new Date('2027-12-01') }, lastAutoAttempt: { b: new Date('2027-12-01') } }, '09:00', 'ab'],
  [{ daily: false }, '09:00', ''],
  [{ folder: null }, '09:00', ''],
  // The computer is off every evening.
  [{ dailyAt: '22:00', lastRun: { a: at('21:59', 20), b: at('22:00', 20) } }, '09:00', 'a'],
  [{ dailyAt: '99:00' }, '23:59', ''],
  [{ dailyAt: '10:75', lastRun: { a: at('11:14') } }, '11:14', 'b'],
  [{ dailyAt: '10:75', lastRun: { a: at('11:14') } }, '11:15', 'ab'],
  [{ dailyAt: 'soon', lastRun: { a: at('02:59') } }, '03:00', 'ab'],
])('%j at %s backs up "%s"', async (backup, time, expected) => {
  expect(await daily(backup).tick(at(time))).toBe(expected)
})

test('a drive that is connected later in the day still gets the day’s backups, and is left alone after them', async () => {
  const { tick, backupFolder } = daily()
  backupFolder.isThere.mockResolvedValueOnce(false)
  expect([await tick(at('09:00')), await tick(at('19:00'))]).toEqual(['', 'ab'])
  backupFolder.isThere.mockClear()
  expect(await tick(at('19:01'))).toBe('')
  // Who has had an attempt is passed over before the drive is asked for.
  expect(backupFolder.isThere).not.toHaveBeenCalled()
})

test('a drive that is pulled out during the day’s backup gets it once it is connected again', async () => {
  const { tick, runs, backupFolder } = daily()
  runs.backUpNow.mockRejectedValueOnce(new Error('EIO'))
  // The first tick uses up all three answers: there before "a", gone after it, so its attempt is
  // struck out, and gone before "b", which ends the tick.
  backupFolder.isThere.mockResolvedValueOnce(true).mockResolvedValueOnce(false).mockResolvedValueOnce(false)
  expect([await tick(at('09:00')), await tick(at('19:00')), await tick(at('19:01'))]).toEqual(['a', 'ab', ''])
})

test('who quits during the day’s backup has it after the next start', async () => {
  const { tick, runs } = daily()
  runs.backUpNow.mockImplementationOnce(async () => {
    runs.isClosing = true
    throw new Error('Tallowmere was closing')
  })
  // The quit strikes out the attempt of "a" and ends the loop before "b"; while closing, the next
  // tick does nothing.
  expect([await tick(at('09:00')), await tick(at('09:01'))]).toEqual(['a', ''])
  runs.isClosing = false
  expect(await tick(at('09:30'))).toBe('ab')
})

test('a companion that was at work all the time gets another backup, with its chats, once it rests, also after a restart', async () => {
  const { tick, runs, isAtWork, settings } = daily()
  runs.backUpNow.mockResolvedValueOnce({ omissions: [{ text: '', code: 'no-chats' }] } as unknown as BackupInfo)
  isAtWork.mockResolvedValue(true)
  expect([await tick(at('03:00')), await tick(at('03:01'))]).toEqual(['ab', ''])
  // The mark for missing chats lies in the settings, so a new service finds it. Nobody is at work
  // there, so "a" gets its second backup, which removes the mark.
  const afterRestart = daily(settings.backupSettings())
  expect([await afterRestart.tick(at('08:00')), await afterRestart.tick(at('08:01'))]).toEqual(['a', ''])
})

test('no attempt is made beside a running one, without its note, or after the folder has changed', async () => {
  const { runs, tick, settings, fillDisk } = daily()
  runs.running.add('a')
  expect(await tick(at('09:00'))).toBe('b')
  runs.running.clear()
  const makeRoom = fillDisk()
  // The attempt can't be written to the settings, so none is made, and "a" is still due once there
  // is room.
  expect(await tick(at('09:01'))).toBe('')
  makeRoom()
  expect(await tick(at('09:02'))).toBe('a')
  // The folder changes during the backup of "a", and the loop ends before it comes to "b".
  runs.backUpNow.mockImplementationOnce(async () => settings.updateBackupSettings({ folder: '/other' }) as never)
  expect(await tick(at('09:00', 22))).toBe('a')
})
