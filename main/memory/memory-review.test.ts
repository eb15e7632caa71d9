/*
 * Exercises MemoryReview and the status check on memory folders kept by a running runtime, judging
 * both the answers and the requests that went out. A save passes through three calls: inspecting
 * gives a first token, previewing trades it for a second, and applying takes that second one.
 * Edits go straight into the folder, past the runtime, so they lie there uncommitted. reviewed()
 * adds a hand-moved clock for expiry and a spy for the requests, while setFaults makes the runtime
 * refuse, drop or alter its replies.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { BACKENDS, memoryOn, note } from './memory.fixture.ts'
import { MemoryReview } from './memory-review.ts'

const UNAVAILABLE = 'Safe local memory status is unavailable. Try checking again.'
/**
 * The start that two refusals share: applyMemorySave goes on with "No new apply", #reviewRequest
 * with "Start a new". toThrow looks for a part of the message, so this matches both.
 */
const CHANGED = 'The memory account or review changed.'

/** A memory with one change that nobody has committed. */
async function reviewed() {
  const fixture = await memoryOn('local')
  const { agentId, control, put } = fixture
  const clock = new ManualClock()
  // Shares the fixture's connection but has its own clock, so advancing it is what makes these
  // tickets expire.
  const review = new MemoryReview(control, clock)
  // The spy only records; the requests still reach the runtime.
  const requests = vi.spyOn(control, 'requestAllowingFailureOn')
  async function propose(text = 'Black') {
    put('tea.md', note('tea', text))
    // The inventory's token is used up here for the preview. Callers get the proposal's token, the
    // one that can be applied.
    const { token } = await review.inspectMemoryChanges(agentId)
    return (await review.previewMemorySave(agentId, token, ['tea.md'])).token
  }
  // Both tallowmere_memory_status and tallowmere_memory_review_apply shrink to their last word,
  // "status" and "apply".
  const sent = () => requests.mock.calls.map(([, type]) => type.replace(/^tallowmere_memory_(review_)?/, ''))
  return { ...fixture, clock, review, propose, sent, forgetSent: () => requests.mockClear() }
}

test.each(BACKENDS)('%s: a paused memory is unlocked by saving what was read, or by being clean', async backend => {
  const { memory, memoryReview: review, checkMemoryStatus, agentId, put, git } = await memoryOn(backend)
  // An empty file is enough: its presence makes listMemory report syncPaused.
  put('.git/sync-paused', '')
  put('tea.md', note('tea', 'Black'))
  put('photo.png', 'x')
  expect(await checkMemoryStatus(agentId)).toEqual({ status: 'dirty' })
  const inventory = await review.inspectMemoryChanges(agentId)
  expect(inventory.changes).toContainEqual({ path: 'tea.md', status: 'modified' })
  // The marker is still in front, because a failed preview is thrown as it is and doesn't pass
  // through outcomeOfFailure.
  await expect(review.previewMemorySave(agentId, inventory.token, ['photo.png'])).rejects.toThrow(
    /^\[Memory review\] photo\.png can't be saved here/,
  )
  const { token, files } = await review.previewMemorySave(agentId, inventory.token, ['tea.md'])
  expect(files).toMatchObject([{ before: note('tea', 'Green'), after: note('tea', 'Black') }])
  expect((await memory.listMemory(agentId)).syncPaused).toBe(true)

  // Removes the untracked photo.png. Otherwise the save would leave something uncommitted, and
  // without a clean result there is no overview and no unlocking.
  git('clean', '-fq')
  // The overview is set apart because it's added to the reply of the apply; the outcome looked up
  // later comes without one.
  const { overview, ...outcome } = await review.applyMemorySave(agentId, token)
  const sync = backend === 'cloud' ? 'pending' : 'local_only'
  expect(outcome).toMatchObject({ state: 'local_saved', sync, commitSha: git('rev-parse', 'HEAD') })
  expect([overview?.localSnapshot, overview?.syncPaused]).toEqual([true, undefined])
  expect(await review.memorySaveOutcome(agentId, token)).toEqual(outcome)

  // Pauses it again with nothing left to commit, so this time the status check alone has to unlock
  // it.
  put('.git/sync-paused', '')
  expect(await checkMemoryStatus(agentId)).toEqual({ status: 'clean', overview })
  expect((await memory.listMemory(agentId)).syncPaused).toBeUndefined()
})

test('a status counts only when the runtime vouches for it, and a busy memory gets one try at recovery', async () => {
  const { checkMemoryStatus, agentId, put, git, setFaults, sent } = await reviewed()
  // git holds this file while it writes its index, so the memory counts as busy as long as it lies
  // there.
  put('.git/index.lock', '')
  const [first, second] = await Promise.all([checkMemoryStatus(agentId), checkMemoryStatus(agentId)])
  expect([first, second]).toEqual([{ status: 'busy' }, { status: 'busy' }])
  // Three requests for two callers: the second joined the check already running, and the second
  // busy answer led to no further recovery.
  expect(sent()).toEqual(['status', 'recover', 'status'])
  expect(git('status', '--porcelain')).toBe('')

  // A good answer in which a case spoils one field. JSON.stringify leaves out a field that is
  // undefined, so that case has no done at all.
  const status = (fields: object) =>
    `tallowmere_memory_status answer ${JSON.stringify({ done: true, local_inspection: true, local_status: 'clean', ...fields })}`
  // In the fourth case the status itself is good, but the overview lacks local_overview, and that
  // fails the whole check.
  for (const rules of [
    status({ done: undefined }),
    status({ local_inspection: false }),
    status({ local_status: 'fine' }),
    `${status({})}\ntallowmere_memory_local_overview answer {"done":true,"entries":[]}`,
    'tallowmere_memory_status refuse No disk',
  ]) {
    await setFaults(rules)
    await expect(checkMemoryStatus(agentId), rules).rejects.toThrow(UNAVAILABLE)
  }
})

test('a token is applied once, for its own companion, within five minutes', async () => {
  const { review, agentId, clock, propose, sent, forgetSent } = await reviewed()
  const token = await propose()
  // Drops the inventory and proposal from the record, so the list below also shows that the two
  // refused calls sent nothing.
  forgetSent()
  await expect(review.applyMemorySave('agent-other', token)).rejects.toThrow(`[Memory review] ${CHANGED} No new apply`)
  await expect(review.previewMemorySave('agent-other', token, ['tea.md'])).rejects.toThrow(`${CHANGED} Start a new`)
  const [first, second] = await Promise.all([1, 2].map(() => review.applyMemorySave(agentId, token)))
  // The same object, not just an equal one, as both calls waited for one pending promise.
  expect(second).toBe(first)
  // By now nothing is pending, so this asks for the outcome instead of applying again.
  await review.applyMemorySave(agentId, token)
  // Exactly the lifetime: a ticket must expire later than now, so it's already void at 300,000.
  clock.advance(300_000)
  await expect(review.applyMemorySave(agentId, token)).rejects.toThrow(CHANGED)
  expect(await review.memorySaveOutcome(agentId, token)).toMatchObject({ state: 'local_saved' })
  expect(sent()).toEqual(['apply', 'outcome', 'outcome'])

  // The first of these sweeps out the two expired tickets from above, so all 64 fit and the next
  // one is too many.
  for (let held = 0; held < 64; held++) await review.inspectMemoryChanges(agentId)
  await expect(review.inspectMemoryChanges(agentId)).rejects.toThrow(/^Too many outstanding reviews/)
  clock.advance(300_000)
  await review.inspectMemoryChanges(agentId)
})

test('an outcome claims no more than is known', async () => {
  const { review, agentId, propose, setFaults } = await reviewed()
  const lost = /^The save outcome could not be received\. Do not apply again/
  // The first two are clear refusals. The third has the right protocol but no result, and the
  // fourth no reply, so neither tells whether a commit was made. In the last the save is known and
  // just the overview fails.
  const cases: [rule: string, state: string, message: RegExp][] = [
    ['review_apply refuse Unknown command', 'not_saved', /^This runtime does not support safe human-reviewed saves\.$/],
    ['review_apply answer {"review_protocol":1,"success":false,"error":"No."}', 'not_saved', /^No\.$/],
    ['review_apply answer {"review_protocol":1}', 'uncertain', lost],
    ['review_apply drop', 'uncertain', lost],
    [
      'local_overview refuse No',
      'local_saved',
      /saved\. Fresh overview could not be verified; memory remains read-only/,
    ],
  ]
  for (const [rule, state, message] of cases) {
    const token = await propose()
    await setFaults(`tallowmere_memory_${rule}`)
    const outcome = await review.applyMemorySave(agentId, token)
    expect(outcome, rule).toMatchObject({ token, state, message: expect.stringMatching(message) })
    // Without an overview nothing unlocks the memory, in the last case too, although it was saved.
    expect(outcome.overview).toBeUndefined()
  }
})

test('another connection ends every review, and what was under way is uncertain', async () => {
  const { review, agentId, control, propose, setFaults, sent } = await reviewed()
  const [token, unused] = [await propose(), await propose()]
  // Leaves both requests unanswered, so they are still under way when the connection goes.
  await setFaults('tallowmere_memory_review_apply never\ntallowmere_memory_review_inventory never')
  const applied = review.applyMemorySave(agentId, token)
  // Caught at once, since it rejects while the test is still waiting for the other one.
  const inspected = review.inspectMemoryChanges(agentId).catch(error => error.message)
  // Both must have left first. A change before sending would be a refusal, and the apply would end
  // as not_saved instead of uncertain.
  await expect.poll(() => sent().slice(-2)).toEqual(['apply', 'inventory'])
  control.setControlTarget(null)
  expect(await applied).toMatchObject({ state: 'uncertain', sync: 'not_attempted' })
  expect(await inspected).toBe('The memory account changed. Recheck the save outcome before doing anything else.')
  // This ticket was neither used nor too old; it belongs to the former connection.
  await expect(review.applyMemorySave(agentId, unused)).rejects.toThrow(CHANGED)
})
