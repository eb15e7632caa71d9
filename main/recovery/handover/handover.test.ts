/*
 * Plays whole handovers on what `handoverFixture` sets up: back up, restore, preview, confirm, and
 * then roll back or resume. The yardstick is mostly `dutiesOf`, taken of the source and the copy
 * at each stage. Trouble is timed with spies that still call the real method, so a change or a
 * failure lands at a chosen moment in the middle. Where a handover is to be resumed, the spy is
 * taken off first, so that the rest runs undisturbed.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ana, answeredWith } from '../../../platform/messengers/fixture/messengers.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { editJson } from '../../backup/fixture/store.ts'
import { soon } from '../../channels/channels.fixture.ts'
import { handoverFixture } from './handover.fixture.ts'

vi.setConfig({ testTimeout: 300_000 })

const CHANGED = 'Source changed since the recovered snapshot'

test('everything moves to the copy of an incremental backup and back, but for what was off', async () => {
  const f = await handoverFixture()
  const { source, settings } = f
  const { phone } = await f.addPhone()
  const spare = await f.addBot('telegram', 'Spare', f.telegram.newBot().token)
  // Off before the backup, like the paused schedule `Rest` below: both must still be off on the
  // copy.
  await f.ask.setChannelAccountRunning('telegram', spare, false, source)
  const server = f.discord.newBot()
  server.join('Garden', 'plans')
  const pip = await f.addBot('discord', 'Pip', server.token)
  await f.ask.setChannelChatMode(pip, 'server', source)
  await f.addSchedule('Water')
  await f.schedules.setSchedulePaused((await f.addSchedule('Rest')).id, true)
  await f.atRest(source)
  // The first of two backups: with the message after it, the one in `makeCopy` becomes
  // incremental, which the receipt's omissions confirm.
  await f.backupRuns.backUpNow(source)
  await f.say(source, '!say Since then')
  const { copy, receipt, handOver, preview } = await f.makeCopy()
  expect(receipt.omissions.join()).toContain('Incremental backup')
  const before = await f.dutiesOf(source)
  const targets = settings.discordChatTargets(pip)
  expect([before.routes.length, Object.keys(targets.serverChats).length]).toEqual([2, 1])

  // Discord's upkeep leads this server to the copy as soon as the bot runs for it.
  const start = f.channels.setRecoveryBotRunning
  // Adds a route to the copy in the middle of the handover, once Pip has really started; other
  // bots, and stops, just pass through.
  const spy = vi.spyOn(f.channels, 'setRecoveryBotRunning').mockImplementation(async (channel, bot, running) => {
    await start(channel, bot, running)
    if (bot !== pip || !running) return
    const runtime = { agent_id: copy, conversation_id: 'default' }
    await f.channels.gatewayRequest('channel_route_update', {
      channel_id: channel,
      account_id: bot,
      chat_id: '7',
      runtime,
    })
  })
  const journal = await handOver()
  spy.mockRestore()
  expect(await f.listRecoveryCopies()).toMatchObject([{ handoverId: journal.id, handoverState: 'active' }])
  // Nothing is left to the source that could act beside the copy: no bot, no route, no active
  // schedule, and no new message.
  expect(await f.dutiesOf(source)).toEqual({
    ...{ selected: false, locked: true, schedules: ['Rest paused', 'Water paused'] },
    ...{ bots: [], routes: [] },
  })
  const moved = await f.dutiesOf(copy)
  expect(moved).toMatchObject({ ...before, routes: expect.any(Array) })
  expect(moved.routes).toHaveLength(3)
  expect(settings.channelChatMode(pip)).toBe('main')

  expect(await f.rollbackRecoveryHandover(journal.id)).toMatchObject({ state: 'rolled-back' })
  expect(await f.dutiesOf(source)).toEqual(before)
  // The handover had set Pip's mode to `main`; the rollback has to find the server's chat again.
  expect(settings.discordChatTargets(pip)).toEqual(targets)
  expect(await f.dutiesOf(copy)).toMatchObject({ locked: true, schedules: ['Rest paused', 'Water paused'], routes: [] })
  // To the last byte that a backup would hold.
  expect(await preview()).toMatchObject({ state: 'preview' })
  phone.write(ana, answeredWith('telegram', 'Back again'))
  await soon(() => f.wordsIn(`main:${source}`).then(String)).toContain('Back again')
})

test('a real change of the source stops a handover, before it begins and half way', async () => {
  const f = await handoverFixture()
  const { source, schedules } = f
  const { bot } = await f.addPhone()
  const { id } = await f.addSchedule('Water')
  const { preview, handOver } = await f.makeCopy()

  // Each change is undone before the next one, so each refusal has a single cause. A change that
  // was undone must count as none, or the later messages would differ.
  await f.ask.setChannelAccountRunning('telegram', bot, false, source)
  await expect(preview()).rejects.toThrow('Listener configuration diverged from the snapshot')
  await f.ask.setChannelAccountRunning('telegram', bot, true, source)
  await schedules.setSchedulePaused(id, true)
  await expect(preview()).rejects.toThrow(CHANGED)
  await schedules.setSchedulePaused(id, false)
  const further = await f.addSchedule('Further')
  await expect(preview()).rejects.toThrow('Source schedules diverged')
  await schedules.deleteSchedule(further.id)
  // The folder has to exist, or the reading would throw; a refused preview leaves no journal in
  // it.
  expect(readdirSync(join(f.folder, 'recovery-handovers'))).toEqual([])

  const before = await f.dutiesOf(source)
  const start = f.channels.setRecoveryBotRunning
  // Just the first switching of a bot is followed by a change, so the calls that undo the handover
  // run as usual.
  vi.spyOn(f.channels, 'setRecoveryBotRunning').mockImplementationOnce(async (...args) => {
    await start(...args)
    await schedules.updateSchedule(id, { description: 'Changed behind the fence' })
  })
  await expect(handOver()).rejects.toThrow(CHANGED)
  // The handover has undone itself: the copy counts as one without a handover again.
  expect(await f.listRecoveryCopies()).toMatchObject([{ handoverId: null }])
  // The bot too, though it was off at the first preview.
  expect(await f.dutiesOf(source)).toEqual(before)
})

test('the copy of a backup made while its bot was still starting can take over', async () => {
  const f = await handoverFixture()
  const { phone } = await f.addPhone()
  await f.atRest(f.source)
  const call = phone.call.bind(phone)
  const telegram = Promise.withResolvers<void>()
  // Holds back each answer of Telegram until the promise is resolved, so the bots stay half
  // started after the reconnect.
  vi.spyOn(phone, 'call').mockImplementation((...args) => telegram.promise.then(() => call(...args)))
  await f.live.connection.reconnect()
  // Telegram answers once somebody waits for the bots, or else when the backup is over.
  const { whenSettled } = f.channels
  vi.spyOn(f.channels, 'whenSettled').mockImplementation(() => {
    telegram.resolve()
    return whenSettled()
  })
  const { preview } = await f.makeCopy()
  expect(await preview()).toMatchObject({ state: 'preview' })
})

test('without the source, the backup or a private runtime nothing changes', async () => {
  const f = await handoverFixture()
  const { copy, preview, handOver } = await f.makeCopy()
  // In another folder the copy's backup can't be found; the real one is adopted again before the
  // next case.
  f.backupFolder.adoptBackupFolder(temporaryFolder())
  await expect(preview()).rejects.toThrow('Handover needs the backup this copy was restored from.')
  f.backupFolder.adoptBackupFolder(f.root)
  // With its store set from outside, the runtime isn't the app's own any more, so a single writer
  // can't be vouched for.
  vi.stubEnv('LETTA_LOCAL_BACKEND_DIR', f.nativeStore)
  await expect(preview()).rejects.toThrow('Exclusive writer ownership is unavailable')
  vi.stubEnv('LETTA_LOCAL_BACKEND_DIR', '')

  const journal = await handOver()
  await (await f.live.connection.ensureClient()).agents.delete(f.source)
  await expect(f.rollbackRecoveryHandover(journal.id)).rejects.toThrow('The original companion no longer exists')
  // The refused rollback has left both alone: the same journal, and a copy that still takes
  // messages.
  expect([f.getRecoveryHandover(journal.id), f.fences.isAgentRecoveryFenced(copy)]).toEqual([journal, false])
})

test('a handover that only its last look stopped is settled, also after the copy was used', async () => {
  const f = await handoverFixture()
  const { id: task } = await f.addSchedule('Water')
  const { copy, handOver } = await f.makeCopy()
  const capture = f.backupRuns.captureSourceSnapshot.bind(f.backupRuns)
  // The omission appears only once the copy has an active schedule and is no longer fenced.
  // Earlier snapshots pass unchanged, so nothing but the last verification fails.
  const raced = vi.spyOn(f.backupRuns, 'captureSourceSnapshot').mockImplementation(async agentId => {
    const snapshot = await capture(agentId)
    const isSwitchedOn = (await f.schedules.listSchedules(copy)).some(({ status }) => status === 'active')
    const omissions = isSwitchedOn && !f.fences.isAgentRecoveryFenced(copy) ? [{ text: 'A chat was left out.' }] : []
    return { ...snapshot, omissions: [...snapshot.omissions, ...omissions] }
  })
  await expect(handOver()).rejects.toThrow('Final ownership verification failed')
  raced.mockRestore()
  const [blocked] = await f.listRecoveryCopies()
  expect(blocked).toMatchObject({ handoverState: 'blocked' })

  // A message, a new name and a pause on the copy. The message alone already forbids the way back,
  // as a rollback would drop it, so only resuming is left.
  await f.say(copy, '!say New words')
  const [moved] = await f.schedules.listSchedules(copy)
  await f.schedules.updateSchedule(moved!.id, { name: 'Water the garden' })
  await f.schedules.setSchedulePaused(moved!.id, true)
  f.settings.setAgentId(await f.newCompanion())
  await expect(f.rollbackRecoveryHandover(blocked!.handoverId!)).rejects.toThrow('Target contains new user data')
  expect(await f.resumeRecoveryHandover(blocked!.handoverId!)).toMatchObject({ state: 'active', direction: 'forward' })
  // Resuming doesn't bring the schedule back to its state in the snapshot: the new name and the
  // pause stay.
  expect(await f.dutiesOf(copy)).toMatchObject({ locked: false, schedules: ['Water the garden paused'] })
  expect(await f.schedules.listSchedules(f.source)).toMatchObject([{ id: task, status: 'paused' }])
})

test('a copy that was used while it was only half switched on keeps what it has, and takes over', async () => {
  const f = await handoverFixture()
  const { phone, bot } = await f.addPhone()
  await f.addSchedule('Water')
  const { copy, handOver } = await f.makeCopy()
  const start = f.channels.setRecoveryBotRunning
  // The token is refused exactly when a bot is to start. So the source's bot stops as it should,
  // and the start for the copy fails.
  const broken = vi.spyOn(f.channels, 'setRecoveryBotRunning').mockImplementation(async (channel, bot, running) => {
    phone.revoked = running
    await start(channel, bot, running)
  })
  await expect(handOver()).rejects.toThrow('Mutation response unknown')
  broken.mockRestore()
  const { handoverId } = (await f.listRecoveryCopies())[0]!
  await f.say(copy, '!say New words')
  await expect(f.rollbackRecoveryHandover(handoverId!)).rejects.toThrow('Target contains new user data')
  const [water] = await f.schedules.listSchedules(copy)
  await f.schedules.updateSchedule(water!.id, { prompt: 'Water the garden' })

  const journal = await f.resumeRecoveryHandover(handoverId!)
  // Active in spite of the blocker: a bot that won't start doesn't hold up the rest, and the text
  // tells the person to switch it on, as is done below.
  expect([journal.state, journal.blockers]).toEqual(['active', [expect.stringContaining('Switch them on there')]])
  expect(await f.dutiesOf(copy)).toMatchObject({ locked: false, schedules: ['Water active'], bots: ['Pocket off'] })
  expect(await f.dutiesOf(f.source)).toMatchObject({ locked: true, schedules: ['Water paused'], bots: [] })
  phone.revoked = false
  await f.ask.setChannelAccountRunning('telegram', bot, true, copy)
  phone.write(ana, answeredWith('telegram', 'Still here'))
  await soon(() => f.wordsIn(`main:${copy}`).then(String)).toContain('Still here')
})

test('a handover whose source was deleted holds no other back, whichever companion is selected', async () => {
  const f = await handoverFixture()
  const first = await f.makeCopy()
  await first.handOver()
  const { agents } = await f.live.connection.ensureClient()
  await agents.delete(f.source)
  // As restores leave them that are killed just before their copy: long ago, and on another computer just now.
  const { sourceAgentId, snapshotId } = (await f.listRecoveryCopies())[0]!
  // The first is dated back on the disk, the second stays as new as that of a restore under way.
  // Only the second may be left afterwards.
  const [killed, beginning] = [1, 2].map(() => f.store.pin(sourceAgentId, snapshotId, 'recovery'))
  editJson(join(f.root, 'pins', `${killed!.id}.json`), pin => (pin.at = '2026-01-01T00:00:00.000Z'))
  expect(await f.listRecoveryCopies()).toMatchObject([{ targetAgentId: first.copy, handoverId: null }])
  // The copy has taken over for good.
  expect(f.store.pins()).toEqual([beginning])

  const other = await f.newCompanion()
  await f.say(other, '!say Hello')
  await f.atRest(other)
  const { id } = await f.backupRuns.backUpNow(other)
  const { copy, receipt } = await f.restore({ agentId: other, id })
  // As when another companion's file is replaced while it is read.
  const capture = f.backupRuns.captureSourceSnapshot.bind(f.backupRuns)
  // Only the first snapshot lacks a chat. The preview takes a second one before it would refuse,
  // hence the two calls counted below.
  const raced = vi.spyOn(f.backupRuns, 'captureSourceSnapshot').mockImplementationOnce(async agentId => {
    const snapshot = await capture(agentId)
    return { ...snapshot, omissions: [...snapshot.omissions, { text: 'A chat was left out.' }] }
  })
  // Neither the source nor the copy of the second handover is selected now, nor again before its
  // rollback. Both ways have to select the right one themselves.
  f.settings.setAgentId(first.copy)
  const { token } = await f.previewRecoveryHandover(receipt.id)
  expect(raced).toHaveBeenCalledTimes(2)
  const journal = await f.confirmRecoveryHandover(token, ['manual'])
  expect(await f.dutiesOf(copy)).toMatchObject({ selected: true, locked: false })
  f.settings.setAgentId(first.copy)
  expect(await f.rollbackRecoveryHandover(journal.id)).toMatchObject({ state: 'rolled-back' })
  expect(await f.dutiesOf(other)).toMatchObject({ selected: true, locked: false })
})
