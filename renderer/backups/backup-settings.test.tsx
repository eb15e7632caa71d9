/*
 * Plays the whole backup tab against a bridge whose settings live in one object: updates are
 * merged into it, and reads answer with a copy of it. A test changes that object or swaps a reply
 * between two presses, then compares what the screen says with what the bridge was asked. Promises
 * that a test settles itself hold an action open, so that the busy state can be looked at.
 */
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { BackupNote } from '../../bridge/records/backup-notes.ts'
import type { BackupInfo, BackupSettingsInfo } from '../../bridge/requests/backups.ts'
import { type Replies, sampleAgent } from '../store/fixture/bridge.ts'
import { after, button, failure, openScreen, press, type } from '../ui/fixture/screen.tsx'
import { BackupSettings } from './backup-settings.tsx'

const CODE = 'AAAAA-BBBBB-CCCCC-DDDDD-EEEEE-FFFFF'
/**
 * The counts name no memory or repository files, which the panel has to show as 0. 1536 bytes are
 * 1.5 KB, shown as "2 KB".
 */
const backup = (id: string, omissions: BackupNote[] = []): BackupInfo => ({
  ...{ id, agentId: 'anna', agentName: 'anna', at: '2020-03-01T10:00:00.000Z', omissions },
  ...{ counts: { conversations: 2, messages: 1234 }, objects: 9, bytes: 1536 },
})
const isOff = (name: string | RegExp) => button(name).getAttribute('aria-disabled') === 'true'
const confirmSaved = () => after(() => fireEvent.click(screen.getByText("I've saved it somewhere safe")))

async function openTab(change: Partial<BackupSettingsInfo>, replies: Replies = {}) {
  const stored: BackupSettingsInfo = {
    ...{ folder: '/backups', ready: true, includePictures: true, daily: true, dailyAt: '03:00', keepDays: 30 },
    ...{ lastRun: {}, lastError: {}, sizeOnDisk: null, ...change },
  }
  const tab = await openScreen(<BackupSettings />, {
    // A copy, so that a later change to `stored` reaches the screen through a new read and not
    // through a shared object.
    getBackupSettings: () => ({ ...stored }),
    updateBackupSettings: update => Object.assign(stored, update),
    listBackupCompanions: () => [],
    listBackups: () => [],
    ...replies,
  })
  return { ...tab, stored }
}

test('a recovery code is shown until it is saved, and each new one begins afresh', async () => {
  const { replies, stored } = await openTab({ folder: null, ready: false }, { chooseBackupFolder: () => null })
  await press('Choose…')
  // Null is the answer when no folder was chosen: that is no failure, and the tab stays without
  // companions.
  expect([failure(), screen.queryByText('Companions')]).toEqual([undefined, null])
  const choose = (recoveryCode: string) => {
    Object.assign(stored, { folder: '/backups', ready: true, sizeOnDisk: 2048 })
    replies.chooseBackupFolder = () => ({ folder: '/backups', recoveryCode, needsRecoveryCode: false })
    return press(/^(Choose|Change)…/)
  }
  // This first code is confirmed and then replaced without "Done". The tick must not carry over to
  // the next code, or "Done" would be open for a code that nobody has saved.
  await choose('FIRST')
  screen.getByText(/Using 2 KB\./)
  await confirmSaved()
  await choose(CODE)
  // While a code is on show, the offer to make another one is hidden.
  expect([isOff('Done'), screen.queryByText(/^Lost the recovery code/)]).toEqual([true, null])
  await press('Copy')
  expect([await navigator.clipboard.readText(), isOff('Copied')]).toEqual([CODE, false])
  await confirmSaved()
  await press('Done')
  // "Done" forgets the code, and the offer to make a new one comes back.
  expect([screen.queryByText(CODE), isOff('Make a new recovery code')]).toEqual([null, false])
})

test('a folder of another computer asks for its code, and keeps what was typed when that fails', async () => {
  const { calls } = await openTab(
    { ready: false },
    { unlockBackupFolder: () => Promise.reject(new Error('Not this one.')) },
  )
  // Nine characters between spaces are too few although the whole is eleven long, so outer spaces
  // don't count towards the ten that are needed.
  type('Recovery code', ' 123456789 ')
  expect(isOff('Unlock')).toBe(true)
  type('Recovery code', ' 1234567890')
  await press('Unlock')
  // The code goes out as it was typed, with its leading space.
  expect([calls('unlockBackupFolder'), failure()]).toEqual([[[' 1234567890']], 'Not this one.'])
  // Matching by display value trims by default, so this finds the field with the space still in
  // it.
  screen.getByDisplayValue('1234567890')
})

test('a folder whose drive isn’t connected is looked for again, and a handover can be taken back meanwhile', async () => {
  const copy = {
    ...{ receiptId: 'r', createdAt: '2020-03-01T10:00:00.000Z', snapshotId: 's', targetAgentId: 'copy' },
    ...{ sourceAgentId: 'anna', handoverId: null, handoverState: null },
  }
  const listAgents = () => [sampleAgent('copy', { name: 'Anna (recovery copy)' })]
  // With `missing` set the folder counts as out of reach, not as locked: there is no field for a
  // code, but restored copies are still listed.
  const { stored } = await openTab({ ready: false, missing: true }, { listRecoveryCopies: () => [copy], listAgents })
  screen.getByText(/^The backup folder can't be found/)
  expect(screen.queryByLabelText('Recovery code')).toBeNull()
  within(screen.getByRole('region', { name: 'Anna (recovery copy)' })).getByText('1 restored copy')
  // The drive is connected again. Nothing tells the tab so; it finds out through the read behind
  // "Look again".
  Object.assign(stored, { ready: true, missing: false })
  await press('Look again')
  screen.getByText('Companions')
})

test('days and time are sent when they are whole, and show what is stored', async () => {
  const { calls } = await openTab({})
  const days = screen.getByLabelText<HTMLInputElement>('Days of backups to keep')
  // Typing "1" on the way to "14" must send nothing, as one day to keep would let go of older
  // backups.
  type('Days of backups to keep', '1')
  type('Days of backups to keep', '14')
  expect(calls('updateBackupSettings')).toEqual([])
  await after(() => fireEvent.keyDown(days, { key: 'Enter' }))
  const shown = [days.value]
  // After the 14, "0" and the empty field both fall back to 30, 5000 is held at 3650 and -2 at 1.
  // The 1.5 is passed on and refused by the request's check, so the field returns to the stored 1
  // and the failure shows.
  for (const typed of ['0', '5000', '', '-2', '1.5']) {
    type('Days of backups to keep', typed)
    await after(() => fireEvent.blur(days))
    shown.push(days.value)
  }
  expect([shown.join(), failure()]).toEqual([
    '14,30,3650,30,1,1',
    expect.stringMatching(/^Invalid updateBackupSettings request/),
  ])
  for (const typed of ['', '21:30']) {
    type('Daily backup time', typed)
    await after(() => fireEvent.blur(screen.getByLabelText('Daily backup time')))
  }
  // The six calls before are those for the days, the refused one included. An emptied time sends
  // nothing, so 21:30 is the one call left.
  expect(calls('updateBackupSettings').slice(6)).toEqual([[{ dailyAt: '21:30' }]])
})

test('one action runs in the whole tab, and shows in the panel that began it', async () => {
  // Stays pending until the test rejects it, which keeps the backup running for the checks in
  // between.
  const run = Promise.withResolvers<BackupInfo>()
  const { emit, calls } = await openTab(
    { lastError: { anna: { at: '2020-03-01T10:00:00.000Z', message: 'Backup capture: [code=cursor_stalled]' } } },
    {
      listBackupCompanions: () =>
        ['gone', 'anna'].map(agentId => ({ agentId, agentName: agentId, snapshots: 1, latest: '' })),
      listBackups: () => [backup('one')],
      backUpNow: () => run.promise,
    },
  )
  // "gone" has backups but is no agent of the app, so its panel gets the longer name and can
  // neither back up nor check a connection.
  const [anna, gone] = ['anna', 'gone · stored backup'].map(name => within(screen.getByRole('region', { name })))
  expect(gone!.getByRole<HTMLButtonElement>('button', { name: 'Back up now' }).disabled).toBe(true)
  expect(gone!.queryByRole('group', { name: 'Connection check' })).toBeNull()
  gone!.getByText(/^Last backup .*2020.* · 2 conversations, 1,234 messages, 0 local memory files, 0 repository files$/)
  await after(() => fireEvent.focus(button('What this means')))
  expect(screen.getByRole('tooltip').textContent).toMatch(/stopped moving forward.*press "Full backup"/)
  await after(() => fireEvent.keyDown(document.body, { key: 'Escape' }))
  expect(screen.queryByRole('tooltip')).toBeNull()

  await after(() => fireEvent.click(anna!.getByRole('button', { name: 'Full backup' })))
  // The event for "gone" comes last and must not show: `getByText` below would throw on two
  // progress lines, and the text must still be anna's.
  for (const agentId of ['anna', 'gone'])
    await after(() => emit({ type: 'backup.progress', agentId, done: 1, total: 4, what: agentId }))
  expect(screen.getByText(/^1\/4/).textContent).toBe('1/4 · anna')
  // The folder can't be changed during a backup, but the connection check stays open, and the
  // earlier failure is hidden while a new attempt runs.
  expect([isOff('Change…'), isOff(/^Check what/), screen.queryByText(/^The last backup failed/)]).toEqual([
    true,
    false,
    null,
  ])
  await after(() => run.reject(new Error('The disk is full.')))
  // The error lands in the panel that began the backup, and the tab is free again. The `true` in
  // the call stands for a full backup.
  expect([anna!.getByRole('alert').textContent, isOff('Change…'), calls('backUpNow')]).toEqual([
    'The disk is full.',
    false,
    [['anna', true]],
  ])
})

test('a backup without its chats says so, and which one has them', async () => {
  // This note is what marks the newer backup as being without chats; the older one has no notes.
  const changing = { text: 'native-state/manifest.json: Native recovery: source changed during capture' }
  const older = { ...backup('old'), at: '2020-02-01T10:00:00.000Z' }
  await openTab({}, { listBackups: () => [backup('new', [changing]), older] })
  const said = () => screen.getAllByText(/^No chat comes back from this backup\. The backup of .*Feb.* has them\.$/)
  // One message is for the newest backup. Opening the list adds a second on that backup's own row,
  // and none for the older one, which has its chats.
  expect(said()).toHaveLength(1)
  await press('2 backups kept')
  expect(said()).toHaveLength(2)
})

test('a kept backup is checked, and its faults and warnings are listed', async () => {
  // Two chats with the same warning: the texts differ in the path alone, so they are to be folded
  // into one line that begins with "2 chats".
  const warnings = ['main:anna', 'c'].map(id => ({
    text: `conversations/${id}/meta.json: incremental capture built on an earlier backup`,
  }))
  const verifyBackup = vi.fn(() => ({
    ok: false,
    checked: 9,
    missing: ['a'],
    corrupt: ['b'],
    semanticErrors: [],
    warnings,
  }))
  await openTab(
    {},
    { listBackups: () => [backup('one', [{ text: "This backup didn't pass its own check when" }])], verifyBackup },
  )
  button('1 note about the last backup')
  await press('1 backup kept')
  await press('Check')
  expect(verifyBackup).toHaveBeenCalledWith('anna', 'one')
  const shown = [
    '1,234 messages · 2 KB',
    "didn't pass its check",
    '1 missing, 1 damaged, 0 semantic errors',
    'Missing: a',
    'Damaged: b',
    /^2 chats: incremental/,
  ]
  for (const text of shown) screen.getByText(text)
})
