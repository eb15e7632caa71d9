/*
 * Plays out how a restored copy stays locked, with real MarkedCopies and RecoveryFences working
 * together. The first test lets two computers share one live fixture, and so the same agent tags,
 * while receipts and fence files differ. It then goes through fencing, opening by hand, unfencing
 * and a first message, in that order, and reads both locks again as it goes. The second test does
 * without a live agent and looks only at the reason given for a lock.
 */
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { withRoad } from '../../chat/road.fixture.ts'
import { listAgents } from '../../companions/list-agents.ts'
import { liveFixture } from '../../live/live.fixture.ts'
import type { Live } from '../../live/live.ts'
import { RecoveryFences } from '../recovery-fences.ts'
import { MarkedCopies } from './marked-copies.ts'
import type { ReceiptStore } from './receipts.ts'

test('a copy is locked on every computer until the one that restored it has put it to use', async () => {
  const { live, folder, say } = withRoad(await liveFixture())
  const client = await live.connection.ensureClient()
  // Taken before the agent is made, so that whatever is said there later is newer than the
  // restore.
  const createdAt = new Date().toISOString()
  // Only the middle tag matches the mark. The last expectation shows that the other two survive
  // its removal.
  const tags = ['tallowmere-recovery', 'recovery-inactive', 'operation-1']
  const id = await client.createAgent({ name: 'Copy', model: 'built-in/companion', tags })
  /** Each computer has receipts and fences of its own. */
  const computer = (name: string, restored: boolean) => {
    const receipt = { source: { agentId: 'source' }, target: { agentId: id }, createdAt }
    // Receipts are read only for listed ids, so an empty list is enough to make a computer
    // ignorant of the restore.
    const receipts = { ids: () => (restored ? ['r'] : []), get: () => receipt }
    const copies = new MarkedCopies(live, receipts as unknown as ReceiptStore)
    // Through isForeign, a marked agent without a receipt counts as fenced even where the fence
    // file says nothing of it.
    return { copies, fences: new RecoveryFences(`${folder}/${name}.json`, copies.isForeign) }
  }
  const [here, elsewhere] = [computer('here', true), computer('elsewhere', false)]
  here.fences.fenceAgentForRecovery(id)
  const locked = async () => {
    await listAgents(live)
    // Both computers look at the same live tags, so a mark taken off here is gone for the other
    // one too.
    await here.copies.unmarkFreed(here.fences)
    await elsewhere.copies.unmarkFreed(elsewhere.fences)
    return [here, elsewhere].map(({ fences }) => fences.isAgentRecoveryFenced(id))
  }
  expect(await locked()).toEqual([true, true])
  const reasons = () => [here, elsewhere].map(({ copies, fences }) => copies.whyLocked(id, fences))
  expect(reasons()).toEqual(['copy', 'unfinished'])
  const local = live.settings.getConnectionConfig()
  // One answer is enough: the computer with the receipt returns 'copy' before it looks at the
  // backend, so the other one gets the cloud answer.
  vi.spyOn(live.settings, 'getConnectionConfig').mockReturnValueOnce({ ...local, backend: 'cloud' })
  expect(reasons()).toEqual(['copy', 'elsewhere'])
  expect(() => elsewhere.fences.assertRecoveryAdmission(id)).toThrow('restored on another computer')
  expect(() => elsewhere.fences.assertRecoveryAutomationAdmission(id)).toThrow('Automatic turns are disabled')
  here.fences.allowManualRecovery(id)
  expect(await locked()).toEqual([false, true])
  here.fences.unfenceAgentForRecovery(id)
  // Until it has spoken, its handover may still be taken back.
  expect(await locked()).toEqual([false, true])
  await say(id, '!say Here I am.')
  expect(await locked()).toEqual([false, false])
  expect((await client.agents.retrieve(id)).tags).toEqual(['tallowmere-recovery', 'operation-1'])
})

test('a copy that was opened by hand and has handed over to its own copy is at rest, not waiting to be opened', () => {
  // A chain of two restores: wren became copy, and copy became next.
  const ends: Record<string, [string, string]> = { first: ['wren', 'copy'], second: ['copy', 'next'] }
  const receipts = {
    ids: () => Object.keys(ends),
    get: (id: string) => ({ source: { agentId: ends[id]![0] }, target: { agentId: ends[id]![1] }, createdAt: '' }),
  }
  const copies = new MarkedCopies({ agentTags: new Map() } as unknown as Live, receipts as unknown as ReceiptStore)
  const fences = new RecoveryFences(join(temporaryFolder(), 'fences.json'))
  for (const id of ['copy', 'next']) fences.fenceAgentForRecovery(id)
  // The successor is still fenced, so it does not count yet, and the receipt that names this agent
  // as a target decides.
  expect(copies.whyLocked('copy', fences)).toBe('copy')
  fences.unfenceAgentForRecovery('next')
  expect(copies.whyLocked('copy', fences)).toBe('handed-over')
})
