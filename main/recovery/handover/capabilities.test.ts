/*
 * Hands one companion's duties to its copy with each of seven partial approvals in turn, and
 * checks every time that only the approved duties run and that the rollback gives the source back
 * exactly what it had.
 */
import { expect, test, vi } from 'vitest'
import type { RecoveryCapability } from '../../../bridge/records/recovery.ts'
import { EVERYTHING, handoverFixture } from './handover.fixture.ts'

vi.setConfig({ testTimeout: 300_000 })

/**
 * The numbers 0 to 6 as bits, so never all three capabilities: 0 approves none, and 5, binary 101,
 * gives `manual` and `channels`.
 */
const SUBSETS = Array.from({ length: 7 }, (_, bits) => EVERYTHING.filter((_, index) => bits & (1 << index)))

test('only what was approved starts, however often the copy takes over and gives back', async () => {
  const f = await handoverFixture()
  await f.addPhone()
  await f.addSchedule('Water')
  const before = await f.dutiesOf(f.source)
  const { copy, handOver } = await f.makeCopy()
  // The same copy serves each round, so anything that a rollback left behind would show in the
  // next.
  for (const approved of SUBSETS) {
    const has = (capability: RecoveryCapability) => approved.includes(capability)
    const { id } = await handOver(approved)
    expect(await f.dutiesOf(copy), `${approved}`).toEqual({
      selected: true,
      locked: !has('manual'),
      schedules: [has('schedules') ? 'Water active' : 'Water paused'],
      bots: [has('channels') ? 'Pocket running' : 'Pocket off'],
      routes: before.routes,
    })
    await f.rollbackRecoveryHandover(id)
    expect(await f.dutiesOf(f.source), `after ${approved}`).toEqual(before)
  }
})
