/*
 * Checks the handling of model answers and of misbehaving conversations without any model. One
 * table feeds decisions straight to validateDecisions and compares the operations that come out.
 * Another runs captureHook on a fixture store with handles that fail, hang or have no
 * conversation, and looks at the error, the usage count and the archive failures. A last case
 * covers a start that throws, which must cost nothing.
 */
import { expect, test, vi } from 'vitest'
import { HurriedClock } from '../../../bridge/hurried-clock.fixture.ts'
import { SCOPE, storeFixture } from '../fixture/store.ts'
import { captureHook } from './capture-hook.ts'
import type { CaptureRequest } from './capture-prompt.ts'
import type { ClassifierHandle } from './classifier.ts'
import { validateDecisions } from './decisions.ts'

const open = { id: 'a', revision: 2, summary: 'Exam', action: 'Ask', eventAt: null, notBefore: null }
/**
 * The person speaks at 09:00 Berlin time on 10 March, and the one open item is at revision 2.
 */
const request: CaptureRequest = {
  capturedAt: '2026-03-10T08:00:00Z',
  timezone: 'Europe/Berlin',
  message: { sourceId: 'm', text: 'Words' },
  open: [{ ...open, expiresAt: '2026-03-17T08:00:00Z', lifecycle: 'pending' }],
}
const on = (month: number, day: number, hour: number) => ({
  eventDate: { year: 2026, month, day },
  eventTime: { hour, minute: 30 },
})
/**
 * The spaces around the summary show that it is trimmed.
 */
const notice = { kind: 'notice', summary: ' Dentist ', action: 'Ask' }
const about = { itemId: 'a', itemRevision: 2, relatesTo: 'a', reason: 'It says so.' }
const update = { ...about, kind: 'update', summary: 'Moved' }
/**
 * Without an event, an item is kept for seven days from the message, here from 10 to 17 March.
 */
const unscheduled = { eventAt: null, notBefore: null, expiresAt: '2026-03-17T08:00:00.000Z' }

// Berlin's clocks jump from 02:00 to 03:00 on 29 March 2026, so 02:30 doesn't exist and the notice
// stays unscheduled. On 10 March, 08:30 is half an hour before the message, so both decisions go.
// On 20 April, 09:30 is 07:30 UTC; an offset of 200 hours is over the maximum, so the default of
// two hours gives 09:30 UTC, and the expiry is capped 30 days after the message.
test.for<[string, object[], object[]]>([
  ['five decisions', Array(5).fill(notice), []],
  ['a skipped time', [{ ...notice, ...on(3, 29, 2) }], [{ input: { summary: 'Dentist', ...unscheduled } }]],
  ['past events', [notice, update].map(decision => ({ ...decision, ...on(3, 10, 8) })), []],
  [
    'a far event with a wild offset',
    [{ ...notice, ...on(4, 20, 9), followupOffsetHours: 200 }],
    [{ input: { notBefore: '2026-04-20T09:30:00.000Z', expiresAt: '2026-04-09T08:00:00.000Z' } }],
  ],
  ['an unclear new time', [{ ...update, timeAmbiguous: true }], [{ patch: unscheduled }]],
  [
    'an old revision, another item',
    [
      { ...update, itemRevision: 1 },
      { ...update, relatesTo: 'b' },
    ],
    [],
  ],
  ['no reason, then two', [{ ...update, reason: '' }, { ...about, kind: 'cancel' }, update], [{ action: 'cancel' }]],
  ['foreign evidence', [{ ...about, kind: 'resolve', evidenceSourceId: 'x' }], []],
  ['its own evidence', [{ ...about, kind: 'resolve', evidenceSourceId: 'm' }], [{ action: 'resolve', revision: 2 }]],
])('an answer with %s', ([, decisions, operations]) => {
  // The list must have the same length, so an empty one proves that nothing got through; within an
  // operation only the named fields are compared.
  expect(validateDecisions(request, { decisions })).toMatchObject({ operations })
})

const never = () => new Promise<never>(() => {})
/**
 * An async generator awaits what it yields, so a promise that stays open makes a stream that
 * delivers nothing and doesn't end.
 */
async function* streamOf(...events: unknown[]) {
  yield* events
}

// The last value is the number of archive failures left behind. The row whose close() hangs still
// gets archived, as closing isn't waited for.
test.for<[string, Partial<ClassifierHandle>, number]>([
  ['ended without a result', { stream: streamOf({ type: 'assistant' }) }, 0],
  ['failed (busy)', { stream: streamOf({ type: 'result', errorCode: 'busy' }), close: never }, 0],
  ['no structured result', { stream: streamOf({ type: 'result', success: true }), archive: never }, 1],
  ['was stopped', { archive: () => Promise.reject(new Error('Refused.')) }, 1],
  ['A stop was requested but not confirmed', { interrupt: never }, 0],
  ['was stopped', { conversationId: () => undefined }, 1],
])('a classification that says "%s" is counted, and what it leaves is known', async ([text, habits, left]) => {
  const { store } = storeFixture({ semanticModel: 'some/model' })
  // Left as it is, this handle runs into the deadline, is interrupted and then archived. Each row
  // overrides the part that misbehaves.
  const handle = {
    stream: streamOf(never()),
    conversationId: () => 'c',
    interrupt: vi.fn(),
    close: vi.fn(),
    archive: vi.fn(),
  }
  const { classify } = captureHook(store, { start: () => ({ ...handle, ...habits }) }, new HurriedClock(), () => {})
  await expect(classify(SCOPE, request)).rejects.toThrow(text)
  // A check counts from the moment start() has returned, however it ends.
  expect(store.classifierUsage(SCOPE)).toMatchObject({ usedToday: 1, archiveFailures: left })
  // A row with its own archive(), or without a conversation id, leaves this mock uncalled. Those
  // are the rows that leave a failure behind.
  expect(handle.archive).toHaveBeenCalledTimes(1 - left)
})

test('one that never started costs no check', async () => {
  const { store, clock } = storeFixture({ semanticModel: 'some/model' })
  const start = () => {
    throw new Error('Not connected.')
  }
  // The transport's explanation replaces the raw error, and the reservation is given back.
  const { classify } = captureHook(store, { start, unsupported: () => 'Connect first.' }, clock, () => {})
  await expect(classify(SCOPE, request)).rejects.toThrow('Connect first.')
  expect(store.classifierUsage(SCOPE).usedToday).toBe(0)
})
