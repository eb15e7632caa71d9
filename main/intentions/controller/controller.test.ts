/*
 * Drives the controller against a fixture store and clock, with every way out replaced by a mock.
 * `controlled` builds that set, and the tests change a mock, the policy or the clock at a chosen
 * moment, then look at what the store holds and how often a hook was called. They cover reading
 * messages, scanning history, sending check-ins and what is left after an interruption. The last
 * test goes through `Intentions` instead, which brings its own timer and status.
 */
import { expect, test, vi } from 'vitest'
import type { FollowupPolicy } from '../../../bridge/records/followups.ts'
import { ALL_ON, SCOPE, storeFixture } from '../fixture/store.ts'
import { Intentions } from '../intentions.ts'
import type { CaptureHook } from '../noticing/capture-hook.ts'
import { HOUR_MS, iso } from '../wall-clock.ts'
import { IntentionsController } from './controller.ts'
import type { IntentionsControllerHooks as Hooks, ObservedMessage } from './hooks.ts'

const said = (id: string, text = `Message ${id}`, role: ObservedMessage['role'] = 'user'): ObservedMessage => ({
  id,
  text,
  role,
  at: '2026-03-10T11:00:00Z',
})

function controlled(policy: Partial<FollowupPolicy> = {}, history: ObservedMessage[] = []) {
  const fixture = storeFixture(policy)
  const capture = {
    available: vi.fn(() => ({ available: true, reason: 'On.' })),
    classify: vi.fn<CaptureHook['classify']>(async () => ({ operations: [] })),
  }
  // `readPage` pages by id: without `after` the search gives -1, so the slice starts at 0.
  // Searching from the end puts the cursor behind the last of several entries with the same id.
  const hooks = {
    assertScope: vi.fn<Hooks['assertScope']>(async () => {}),
    isBusy: vi.fn(async () => false),
    isElsewhere: vi.fn(async () => false),
    isFenced: () => false,
    isArchived: async () => false,
    readPage: vi.fn<Hooks['readPage']>(async (_scope, { after, limit }) => ({
      messages: history.slice(history.findLastIndex(({ id }) => id === after) + 1).slice(0, limit),
    })),
    invoke: vi.fn<Hooks['invoke']>(async () => ({ delivered: true, deliveryId: 'row' })),
    capture,
  }
  const controller = new IntentionsController(fixture.store, hooks, fixture.clock.now)
  // Lists the store anew on each call, so a mock can ask for the state at the moment it runs.
  const dispatches = () => fixture.store.list(SCOPE).map(item => item.dispatch)
  return { ...fixture, ...capture, hooks, controller, dispatches }
}

test('a model sees no excluded topic, and a reading that failed is not repeated', async () => {
  // In the history the message has id `1` and otid `sent`; below it is observed with `sent` as its
  // id. Both give the source id `sent`, which is how the scan knows it was already read.
  const history = [{ ...said('1', 'I have an exam today'), otid: 'sent' }]
  const { controller, classify, keep, store } = controlled({ topicExclusions: ['golf'] }, history)
  keep('Minigolf')
  keep('Exam')
  // Each of the three is turned away before the classifier: an excluded topic in other letter
  // case, a text one character over 4000, and a message the person didn't write.
  for (const unread of [said('2', 'GOLF today'), said('3', 'x'.repeat(4001)), said('4', 'Hi', 'assistant')]) {
    await controller.observe(SCOPE, unread)
  }
  classify.mockRejectedValueOnce(new Error('No credit.'))
  await controller.observe(SCOPE, { ...history[0]!, id: 'sent' })
  await controller.scan(SCOPE)
  // One call in all, and Minigolf was not among its open items, because the exclusion `golf` also
  // matches inside a word.
  expect(classify.mock.calls.map(([, { open }]) => open.map(item => item.summary))).toEqual([['Exam']])
  expect([controller.captureStatus(), store.list(SCOPE).length]).toEqual(['No credit.', 2])
})

test('what changed while the model read is not overwritten', async () => {
  const { controller, classify, keep, store, input, choose } = controlled()
  const { id } = keep('Exam')
  classify.mockImplementationOnce(async () => {
    // The edit moves Exam past revision 1 while the model is still reading, so the cancel for
    // revision 1 is refused. The new Dentist item in the same review is kept all the same.
    store.update(SCOPE, id, 1, { summary: 'Edited' })
    const stale = { kind: 'transition', id, revision: 1, action: 'cancel' } as const
    return { operations: [stale, { kind: 'create', input: input('Dentist') }] }
  })
  expect(await controller.observe(SCOPE, said('1'))).toBe(true)
  expect(controller.captureStatus()).toBe('Part of an observation could not be applied (STALE_REVISION).')
  classify.mockImplementationOnce(async () => {
    // Changing the policy during the reading discards the whole review, so Flight is never
    // created.
    choose({ timezone: 'Asia/Tokyo' })
    return { operations: [{ kind: 'create', input: input('Flight') }] }
  })
  expect(await controller.observe(SCOPE, said('2'))).toBe(false)
  expect(
    store
      .list(SCOPE)
      .map(item => item.summary)
      .sort(),
  ).toEqual(['Dentist', 'Edited'])
})

test('a scan asks about the newest three; without a model the simple reader proposes', async () => {
  const history = Array.from({ length: 130 }, (_, index) => said(`${index}`))
  const { controller, classify, available, store } = controlled({ autoActivate: false }, history)
  expect(await controller.scan(SCOPE)).toEqual({ scanned: 130, proposed: 0 })
  // All 130 messages are counted as scanned, but only the last three reach the classifier.
  expect(classify.mock.calls.map(([, { message }]) => message.sourceId)).toEqual(['127', '128', '129'])
  available.mockReturnValue({ available: false, reason: 'Used up.' })
  // Two neighbouring entries with the same id are accepted here and both counted; the second scan
  // starts after message 129, which makes three.
  history.push(said('reply', '', 'assistant'), said('reply', '', 'assistant'), said('new', 'I have an exam today'))
  expect(await controller.scan(SCOPE)).toEqual({ scanned: 3, proposed: 1 })
  expect(store.list(SCOPE)).toMatchObject([{ lifecycle: 'candidate', action: 'askhowitwent' }])
})

// The mock returns the same page to every call and claims there is more. The rows cover an id that
// comes round again, a time without an offset, which `validAt` rejects, and an empty page that
// promises more.
test.for<[string, ObservedMessage[]]>([
  ['HISTORY_CURSOR_CYCLE', [said('1'), said('1')]],
  ['HISTORY_CURSOR_CYCLE', ['1', '2', '1'].map(id => said(id, '', 'assistant'))],
  ['INVALID_SOURCE_TIMESTAMP', [{ ...said('1'), at: '2026-03-10T11:00:00' }]],
  ['HISTORY_NO_PROGRESS', []],
])('a history is refused with %s', async ([code, messages]) => {
  const { controller, hooks } = controlled()
  hooks.readPage.mockResolvedValue({ messages, hasMore: true })
  await expect(controller.scan(SCOPE)).rejects.toThrow(code)
})

test('a pass sends one check-in, none in quiet hours, and none that is a day late', async () => {
  const { controller, keep, choose, clock, store, dispatches } = controlled({ quietStart: '11:00', quietEnd: '13:00' })
  const other = { ...SCOPE, conversationId: 'chat-2' }
  choose({}, other)
  const late = keep('Late', { notBefore: iso(clock.now() - 25 * HOUR_MS) }, other)
  keep('Exam')
  // Quiet hours hold back Exam in the first chat, and the late item in the second is 25 hours old,
  // so nothing is sent; neither counts as an error.
  expect(await controller.tick([SCOPE, other])).toMatchObject({ dispatched: 0, errors: [] })
  expect(store.get(other, late.id)).toMatchObject({ lifecycle: 'deferred', notBefore: late.expiresAt })
  keep('Dentist', {}, other)
  clock.advance(HOUR_MS)
  const passes = await Promise.all([controller.tick([SCOPE, other]), controller.tick([SCOPE, other])])
  // The second call finds a pass running and returns zeros at once. The first sends Exam only, and
  // Dentist has to wait for the pass after it.
  expect([passes.map(pass => pass.dispatched), dispatches()]).toEqual([[1, 0], ['delivered']])
  expect(await controller.tick([SCOPE, other])).toMatchObject({ dispatched: 1, errors: [] })
})

type Fixture = ReturnType<typeof controlled>

// Each row gives the interruption, the dispatch state it leaves and the number of sends after two
// more passes. Only items left as `claimed` are sent later; `failed` and `unknown` are not tried
// again.
test.for<[string, (fixture: Fixture) => unknown, string, number]>([
  ['the chat is busy', ({ hooks }) => hooks.isBusy.mockResolvedValueOnce(true), 'claimed', 1],
  ['the chat goes elsewhere', ({ hooks }) => hooks.isElsewhere.mockResolvedValueOnce(true), 'claimed', 1],
  ['the pass grows stale', ({ clock }) => clock.advance(60_001), 'claimed', 1],
  ['check-ins are switched off', ({ choose }) => choose({ proactive: false }), 'failed', 0],
  ['the send fails', ({ hooks }) => hooks.invoke.mockRejectedValueOnce(new Error('Lost.')), 'unknown', 1],
  ['nothing is written', ({ hooks }) => hooks.invoke.mockResolvedValueOnce({ delivered: false }), 'unknown', 1],
])('when after the claim %s', async ([, happen, dispatch, sends]) => {
  const fixture = controlled()
  const { controller, hooks, dispatches } = fixture
  fixture.keep('Exam')
  // The interruption strikes at the first scope check that finds the item claimed, which is the
  // one at the start of `#send`.
  hooks.assertScope.mockImplementation(async () => void (dispatches()[0] === 'claimed' && happen(fixture)))
  await controller.tick([SCOPE])
  expect(dispatches()).toEqual([dispatch])
  hooks.assertScope.mockReset()
  fixture.choose({})
  // Exactly the length of the lease, which is enough because a lease ending now counts as passed.
  fixture.clock.advance(60_000)
  await controller.tick([SCOPE])
  // The second of these passes shows that a check-in sent by the first isn't sent twice.
  await controller.tick([SCOPE])
  expect(hooks.invoke).toHaveBeenCalledTimes(sends)
})

test('a pass runs every minute while connected; a slow or lost one leaves the status alone, a failed one warns', async () => {
  const { clock, hooks } = controlled()
  const intentions = new Intentions(':memory:', clock, () => SCOPE.connectionId)
  const validateConversation = vi.fn(async () => clock.sleep(60_001))
  const isConnected = vi.fn(() => true)
  intentions.configureIntentions({ ...hooks, capture: undefined, validateConversation, isConnected })
  for (const connectionId of ['here', 'elsewhere'])
    intentions.intentionsStore().setPolicy({ ...SCOPE, connectionId }, ALL_ON)
  await intentions.tickIntentions()
  expect(intentions.lastStatus).toMatch(/^Beta/)
  validateConversation.mockRejectedValue(new Error('Gone.'))
  isConnected.mockReturnValueOnce(false)
  await intentions.tickIntentions()
  const pass = intentions.tickIntentions()
  // The pass has begun while connected; this answer is for its next question, after the failure,
  // so the failure is put down to the lost connection and raises no warning.
  isConnected.mockReturnValueOnce(false)
  await expect.poll(() => clock.waits).toContain(500)
  clock.advance(500)
  await pass
  // The two calls come from the slow pass and the one that lost its connection; the pass begun
  // while disconnected asked nothing.
  expect([validateConversation.mock.calls.length, intentions.lastStatus]).toEqual([2, expect.stringMatching(/^Beta/)])
  clock.advance(60_000)
  await expect.poll(() => clock.waits).toContain(500)
  clock.advance(500)
  await expect.poll(() => intentions.lastStatus).toMatch(/^A background pass could not verify/)
  intentions.stopIntentions()
  expect(clock.waits).toEqual([])
})
