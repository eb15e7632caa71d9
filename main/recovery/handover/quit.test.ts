/*
 * Interrupts handovers and their rollbacks at chosen writes to the live system, then checks that a
 * further rollback restores the source's duties. Wrapped methods share one countdown, which
 * triggers the quit, and look into the operation logs before each counted write. All rounds use
 * the same copy and the same logs, so whatever one round leaves behind would show in the next.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { passingWork } from '../passing-work.ts'
import { EVERYTHING, handoverFixture } from './handover.fixture.ts'
import type { HandoverOperation } from './mutations/app-adapter.ts'

vi.setConfig({ testTimeout: 300_000 })

/**
 * With a schedule and a bot that has one chat, a handover makes twelve changes and its rollback eight at least. The copy of
 * the schedule, which is the fourth, is made only once.
 */
const QUITS = [3, ...Array.from({ length: 11 }, (_, change) => change)].map((forward, index) => [forward, index % 8])

test('a rollback leads out of a quit at any change of the handover, and at any of the rollback itself', async () => {
  const f = await handoverFixture()
  const { source, channels, schedules, fences, settings, live } = f
  await f.addPhone()
  await f.addSchedule('Water')
  const before = await f.dutiesOf(source)
  const logs = join(f.folder, 'recovery-handover-operations')
  const intents = () =>
    readdirSync(logs)
      .filter(name => name.endsWith('.operation.json'))
      .flatMap(name => (JSON.parse(readFileSync(join(logs, name), 'utf8')) as HandoverOperation).entries)
      .filter(({ outcome }) => outcome === 'intent')

  // The quit comes right after so many writes to the live system, each of which has its intent on the disk.
  let left = -1
  const withoutIntent: string[] = []
  // `left` is the number of writes still let through: at 3, the fourth triggers the quit. That
  // brings it to -1, which turns the counting off until a round sets it again.
  function count<Room extends object>(room: Room, name: keyof Room & string, isWrite = (_first: unknown) => true) {
    const write = (room[name] as (...args: unknown[]) => unknown).bind(room)
    const counted = (...args: unknown[]) => {
      if (left < 0 || !isWrite(args[0])) return write(...args)
      // Exactly one open intent is allowed over all logs, so a rollback has to settle the one that
      // the quit left before its own first write.
      if (intents().length !== 1) withoutIntent.push(name)
      // The cancellation comes first and the write is still sent, so the change can happen while
      // its log entry stays an intent.
      if (left-- === 0) passingWork.atQuit.cancel![0]!()
      return write(...args)
    }
    Object.assign(room, { [name]: counted })
  }
  count(fences, 'fenceAgentForRecovery')
  count(fences, 'unfenceAgentForRecovery')
  count(settings, 'setAgentId')
  count(schedules, 'setSchedulePaused')
  count(channels, 'setRecoveryBotRunning')
  // The gateway also takes other requests through this method; only these two types count as
  // changes.
  count(channels, 'gatewayRequest', type => type === 'channel_account_bind' || type === 'channel_route_update')
  count(live.control, 'request', type => type === 'cron_add' || type === 'cron_update')
  const reopen = () => passingWork.atQuit.reopen![0]!()
  onTestFinished(reopen)

  const { copy, preview } = await f.makeCopy()
  // Counting starts at 0, so the first pair, [3, 0], quits at the fourth change, the making of the
  // schedule's copy. Eleven changes remain for the later rounds, 0 to 10, while the second number
  // runs through 0 to 7.
  for (const [forward, back] of QUITS) {
    const at = `at change ${forward} forward and ${back} back`
    const { id, token } = await preview()
    left = forward!
    await expect(f.confirmRecoveryHandover(token, EVERYTHING), at).rejects.toThrow('Tallowmere was closing')
    reopen()
    const { state, steps } = f.getRecoveryHandover(id)
    expect([state, steps.at(-1)!.outcome], at).toEqual(['running', 'intent'])
    left = back!
    await expect(f.rollbackRecoveryHandover(id), at).rejects.toThrow('Tallowmere was closing')
    reopen()
    await live.connection.reconnect()
    expect(await f.rollbackRecoveryHandover(id), at).toMatchObject({ state: 'rolled-back' })
    expect(await f.dutiesOf(source), at).toEqual(before)
    expect(await f.dutiesOf(copy), at).toMatchObject({ locked: true, bots: [], routes: [] })
    expect(withoutIntent, at).toEqual([])
  }
})
