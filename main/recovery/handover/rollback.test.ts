/*
 * Runs whole handovers and takes them back while something gets in the way: messages that arrive
 * in between, a copy that has been used or deleted, a bot that fails, a gateway held by another
 * process. Each test notes or knows the source's duties, makes a copy, hands over and compares the
 * duties after the rollback. Spies place an event at one exact moment and mostly pass the call on
 * to the real method, so the timing doesn't depend on luck. Failed rollbacks are repeated with the
 * same handover id, since they have to be resumable.
 */
import { spawnSync } from 'node:child_process'
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { ana, answeredWith, bo } from '../../../platform/messengers/fixture/messengers.ts'
import { soon } from '../../channels/channels.fixture.ts'
import { gatewayLeasePath } from '../../channels/gateway/lease.ts'
import { sent } from '../../chat/road.fixture.ts'
import { handoverFixture } from './handover.fixture.ts'

vi.setConfig({ testTimeout: 300_000 })

test('a message that comes just then takes the handover back, and leaves the way free for a newer copy', async () => {
  const f = await handoverFixture()
  const { phone } = await f.addPhone()
  const before = await f.dutiesOf(f.source)
  // Only the bots are compared with the earlier duties, not the routes, because a message from
  // somebody new adds a route to the source.
  async function endsWithout(copy: Awaited<ReturnType<typeof f.makeCopy>>) {
    await expect(copy.handOver()).rejects.toMatchObject({ reason: 'source-changed' })
    // A null `handoverId` shows that the failed handover no longer holds the copy.
    const { handoverId } = (await f.listRecoveryCopies()).find(({ receiptId }) => receiptId === copy.receipt.id)!
    expect(handoverId).toBe(null)
    expect(await f.dutiesOf(f.source)).toMatchObject({ selected: true, locked: false, bots: before.bots })
  }

  const capture = f.backupRuns.captureSourceSnapshot.bind(f.backupRuns)
  let looks = 0
  /** Right after the last look before the bot's stop, which would cut the answer off. */
  const looking = vi.spyOn(f.backupRuns, 'captureSourceSnapshot').mockImplementation(async agentId => {
    const look = await capture(agentId)
    // The message is written after the fourth capture is complete but before its result is
    // returned. So that look can't contain the message, and the handover has to notice it in some
    // other way.
    if (++looks === 4) {
      phone.write(ana, `!pause 2000${answeredWith('telegram', 'Hello again')}`)
      await soon(() => f.live.running.isAtWork(agentId)).toBe(true)
    }
    return look
  })
  await endsWithout(await f.makeCopy())
  looking.mockRestore()
  // The second text proves that the answer was finished and not cut off by the bot's stop.
  await soon(() => phone.textsIn(ana.id)).toEqual(['Hello Ana', 'Hello again'])

  const start = f.channels.setRecoveryBotRunning
  // Only the first call is caught, which is the stop of the source's bot. The message gets there
  // first, and the stop is passed on while the source is already at work.
  vi.spyOn(f.channels, 'setRecoveryBotRunning').mockImplementationOnce(async (...args) => {
    phone.write(bo, `!pause 2000${answeredWith('telegram', 'Hello Bo')}`)
    await soon(() => f.live.running.isAtWork(f.source)).toBe(true)
    await start(...args)
  })
  const late = await f.makeCopy()
  await endsWithout(late)
  // This is checked without `soon`: the reply must already be there when the handover has failed.
  expect(phone.textsIn(bo.id)).toEqual(['Hello Bo'])
  // Bo's message has added a second route beside Ana's, and taking the handover back keeps it.
  expect((await f.dutiesOf(f.source)).routes).toHaveLength(2)

  // A backup would wait for that reply, with everybody's messages held meanwhile.
  f.patience.waitMs = 600_000
  sent(await f.send(f.source, '!silent'))
  // The patience of 600 seconds is longer than the test's limit of 300, so a preview that waited
  // for the reply would fail the test. It has to refuse at once.
  await expect(late.preview()).rejects.toMatchObject({ reason: 'source-changed' })
})

test('a locked copy that has answered and fired gives way, and what it began is put in order', async () => {
  const f = await handoverFixture()
  const { source, ask } = f
  const phone = f.telegram.newBot()
  const bot = await f.addBot('telegram', 'Pocket', phone.token, 'pairing')
  const forum = f.telegram.newBot()
  await f.addBot('telegram', 'Forum', forum.token)
  const gone = await f.addBot('telegram', 'Gone', f.telegram.newBot().token)
  // The far date keeps the schedule from firing by itself; only the spy below sets it off.
  await f.addSchedule('!say Once', { recurring: false, scheduledFor: '2999-01-01T00:00:00.000Z' })
  const { copy, handOver } = await f.makeCopy()

  // As an overdue one does: it fires the moment it is resumed.
  const pause = f.schedules.setSchedulePaused.bind(f.schedules)
  // Pausing passes through unchanged. Only a resume goes on to fire the schedule and to leave a
  // message for the bot that is still off.
  vi.spyOn(f.schedules, 'setSchedulePaused').mockImplementation(async (id, paused) => {
    await pause(id, paused)
    if (paused) return
    await f.schedules.runScheduleNow(id)
    // And this waits for the bot, which is still off.
    forum.write(bo, answeredWith('telegram', 'You waited'))
  })
  const { id } = await handOver(['schedules', 'channels'])
  await soon(() => forum.textsIn(bo.id)).toEqual(['You waited'])

  // From here on the copy gets things the source never had: an approved pairing, a removed bot, a
  // changed access rule and chats in two topics. The rollback has to cope with all of them.
  phone.write(bo, 'May I?')
  await soon(() => ask.listPairings('telegram', copy)).toHaveLength(1)
  const { code } = (await ask.listPairings('telegram', copy))[0]!
  await ask.approvePairing({ channelId: 'telegram', accountId: bot, code, agentId: copy })
  await ask.removeChannelAccount('telegram', gone, copy)
  const forumId = (await ask.listChannelAccounts('telegram', copy)).find(bot => bot.name === 'Forum')!.accountId
  await ask.setChannelAccess('telegram', forumId, 'open', [`${ana.id}`], copy)
  for (const topic of [1, 2]) {
    forum.write(ana, `@${forum.username} Hi${answeredWith('telegram', 'Yes')}`, { group: -5, topic })
    // Waiting for one text after topic 1 and two after topic 2 makes sure that each topic was
    // answered before the next message.
    await soon(() => forum.textsIn(-5)).toHaveLength(topic)
  }
  // The copy must be idle first, or the check for work below could be met by an earlier answer.
  await f.atRest(copy)

  // The rollback is asked for in the middle of this answer. The text has to be there as soon as
  // the rollback returns, so it must have waited for it.
  phone.write(bo, `!pause 2000${answeredWith('telegram', 'Just in time')}`)
  await soon(() => f.live.running.isAtWork(copy)).toBe(true)
  await f.rollbackRecoveryHandover(id)
  expect(phone.textsIn(bo.id)).toContain('Just in time')
  // The one-time schedule has already fired on the copy, so it comes back paused and doesn't run a
  // second time. The bot that was removed from the copy is missing here too.
  expect(await f.dutiesOf(source)).toEqual({
    ...{ selected: true, locked: false, schedules: ['!say Once paused'] },
    ...{ bots: ['Pocket running', 'Forum off'], routes: [] },
  })
  expect((await f.dutiesOf(copy)).routes).toHaveLength(2)
  // The approval was given for the copy, so on the source the same person has to ask again.
  phone.write(bo, 'Again?')
  await soon(() => ask.listPairings('telegram', source)).toHaveLength(1)
})

test('a copy in use keeps its new words; once it is deleted the source comes back, even with a bot that fails', async () => {
  const f = await handoverFixture()
  const { source } = f
  const { phone } = await f.addPhone()
  await f.addSchedule('Water')
  const before = await f.dutiesOf(source)
  const { copy, handOver } = await f.makeCopy()
  const { id } = await handOver()
  // They come as late as they can: between the rollback's first look and its first change.
  const isAtWork = f.live.running.isAtWork.bind(f.live.running)
  let hasCome = false
  // The last logged step tells when the rollback has begun to lock the copy. `hasCome` is set
  // before the message is sent, so calls of `isAtWork` made meanwhile don't send another.
  vi.spyOn(f.live.running, 'isAtWork').mockImplementation(async agentId => {
    if (!hasCome && f.getRecoveryHandover(id).steps.at(-1)!.action === 'fence-target') {
      hasCome = true
      await f.say(copy, '!say New words')
    }
    return isAtWork(agentId)
  })
  // A refused rollback must leave the handover as it was: active, directed forward, and with the
  // copy still holding all the duties.
  await expect(f.rollbackRecoveryHandover(id)).rejects.toThrow('Target contains new user data')
  expect(f.getRecoveryHandover(id)).toMatchObject({ state: 'active', direction: 'forward' })
  expect(await f.dutiesOf(copy)).toEqual(before)

  // With the copy deleted there are no new words left to protect, so the same rollback may now go
  // ahead.
  await (await f.live.connection.ensureClient()).agents.delete(copy)
  f.settings.setAgentId(null)
  await f.freeBackupOfDeleted(copy)
  // The way back needs both.
  expect([await f.listRecoveryCopies(), f.store.pins()]).toMatchObject([[{ handoverId: id }], [{}]])
  // The revoked token makes the bot's start fail. All other duties must be back by then, and a
  // second call with the same id finishes the rest once the token works.
  phone.revoked = true
  await expect(f.rollbackRecoveryHandover(id)).rejects.toThrow('Mutation response unknown')
  expect(await f.dutiesOf(source)).toEqual({ ...before, bots: ['Pocket off'] })
  phone.revoked = false
  expect(await f.rollbackRecoveryHandover(id)).toMatchObject({ state: 'rolled-back' })
  expect(await f.dutiesOf(source)).toEqual(before)
  // Only a finished rollback releases both the copy's entry and the pin on its backup.
  expect([await f.listRecoveryCopies(), f.store.pins()]).toEqual([[], []])
})

test('schedules that the copy has got since are named, and a source only opened by hand comes back without tools', async () => {
  const f = await handoverFixture()
  await f.addSchedule('Water')
  // Locked first and then opened by hand, the source starts in a state between locked and free.
  // The rollback has to restore just that state and not simply unlock it.
  f.fences.fenceAgentForRecovery(f.source)
  f.fences.allowManualRecovery(f.source)
  const { copy, handOver } = await f.makeCopy()
  const { id } = await handOver()
  expect(f.fences.isAgentRecoveryFenced(f.source)).toBe(true)
  const [water] = await f.schedules.listSchedules(copy)
  // One schedule is changed and another is added, and the error has to name both at once, so that
  // the person can deal with them in one go.
  await f.schedules.updateSchedule(water!.id, { prompt: 'Water the garden' })
  await f.addSchedule('Weed', { agentId: copy })
  await expect(f.rollbackRecoveryHandover(id)).rejects.toThrow(
    /diverged: "Water" .*unowned or changed schedule: "Weed" /,
  )
  for (const schedule of await f.schedules.listSchedules(copy)) await f.schedules.deleteSchedule(schedule.id)
  await f.rollbackRecoveryHandover(id)
  expect(await f.dutiesOf(f.source)).toMatchObject({ schedules: ['Water active'] })
  expect(f.fences.isManualOnlyRecovery(f.source)).toBe(true)
})

test("a rollback doesn't wait for the next try of a gateway that was blocked", async () => {
  const f = await handoverFixture()
  const { bot } = await f.addPhone()
  const before = await f.dutiesOf(f.source)
  const { handOver, receipt } = await f.makeCopy()
  // A stop that the gateway never heard of.
  const { records } = f.channels.bots
  // The record says that the bot isn't wanted, but no request reaches the gateway. The handover
  // therefore can't confirm the stop and reports an unknown response.
  vi.spyOn(f.channels, 'setRecoveryBotRunning').mockImplementationOnce(async () =>
    records.change(bot, { wanted: false }),
  )
  await expect(handOver()).rejects.toThrow('Mutation response unknown')
  const { handoverId } = (await f.listRecoveryCopies()).find(({ receiptId }) => receiptId === receipt.id)!
  await f.rollbackRecoveryHandover(handoverId!)
  expect([await f.dutiesOf(f.source), records.get(bot)?.wanted]).toEqual([before, true])

  // The same copy can be handed over again after the rollback, this time with no duties chosen.
  const { id } = await handOver([])
  // Another Tallowmere has taken the lease, and then ends without giving it back.
  const lease = join(gatewayLeasePath(f.program.effectiveRuntimeHome()), 'owner.json')
  const heldBy = (pid: number) =>
    writeFileSync(lease, JSON.stringify({ startNonce: 'n', ownerPid: pid, childPid: pid }))
  // This test's own process is alive, so the lease counts as held. The rollback is refused and the
  // handover stays active.
  heldBy(process.pid)
  await f.live.connection.reconnect()
  await expect(f.rollbackRecoveryHandover(id)).rejects.toThrow('Another Tallowmere is running the channel service')
  expect(f.getRecoveryHandover(id).state).toBe('active')
  // `spawnSync` returns only after the child has ended, so its id belongs to a process that is
  // gone and the lease no longer blocks.
  heldBy(spawnSync(process.execPath, ['-e', '']).pid)
  // The drive with the backups is gone, too.
  renameSync(f.root, join(f.folder, 'away'))
  // The backup folder has been moved away by now, so the rollback has to manage with what was kept
  // outside it.
  expect(await f.rollbackRecoveryHandover(id)).toMatchObject({ state: 'rolled-back' })
  expect(await f.dutiesOf(f.source)).toEqual(before)
})
