/*
 * Pins down the words and decisions for chats that move, wait or are to be stopped. The functions
 * under test take plain records and return text, flags or small objects, so no screen or bridge is
 * needed. Small builders supply a quiet default record and each case changes only the fields that
 * matter. Many cases set two conditions at once, because the order in which the rules are checked
 * decides what the person reads.
 */
import { expect, test } from 'vitest'
import type { ExecutionView, MoveState } from '../../bridge/records/execution.ts'
import type { SettingsView } from '../../bridge/records/settings.ts'
import { isRetryOfSamePlace } from '../store/move-phases.ts'
import { EMPTY_CHAT } from '../store/state.ts'
import { executionDestinationNotice, executionHoldNotice, localFolderAvailable } from './hold-notices.ts'
import { moveNotice } from './move-notice.ts'
import { queueStatusLabel } from './queue-status.ts'
import { stopControl } from './stop-control.ts'

/**
 * The phase is a plain string, so a test can also pass one that the notices have no case for.
 */
const move = (phase: string, change: Partial<MoveState> = {}): MoveState => ({
  conversationId: 'c1',
  moveId: 'm',
  place: { id: 'pc', name: 'Laptop' },
  phase,
  location: 'unknown',
  revision: 1,
  ...change,
})
/**
 * The default is confirmed and asks for no destination, so it yields neither a hold notice nor a
 * destination notice.
 */
const execution = (change: Partial<ExecutionView> = {}): ExecutionView => ({
  conversationId: 'c1',
  selected: { kind: 'default' },
  observed: null,
  status: 'confirmed',
  revision: 1,
  ...change,
})
/**
 * Has no `superRunId`, which makes it a submission not yet known to be accepted. Adding that id
 * turns it into an accepted one.
 */
const delivery = { agentId: 'a', conversationId: 'c1', clientMessageId: 'm1' }

// The two 'unobserved' rows differ only in location, and that changes the line but not the tone.
// 'something new' shows that an unknown phase is told as a failed move that has settled.
test.each([
  ['starting', {}, 'Moving to Laptop — starting up there', 'progress', false],
  ['attached', {}, 'Running on Laptop', 'progress', true],
  ['unconfirmed', {}, 'Moving to Laptop — not confirmed', 'warning', false],
  ['unobserved', { location: 'destination' }, "Moved to Laptop — can't follow it", 'warning', true],
  ['unobserved', { location: 'source' }, "Can't follow this conversation", 'warning', true],
  ['something new', {}, "Couldn't move to Laptop", 'error', true],
] as const)('a move that is %s is told of', (phase, change, line, tone, settled) => {
  expect(moveNotice(move(phase, change))).toMatchObject({ line, tone, settled })
})

test('why a move failed is said in its own words', () => {
  // 'failed' has no case of its own either. The detail is put together from the location sentence,
  // the error and the fixed ending, in that order.
  expect(moveNotice(move('failed', { location: 'source', error: 'No room.' }))?.detail).toBe(
    'It did not move: it stays wherever it already was. No room. Nothing was resent, and anything you had typed is still here.',
  )
  expect(moveNotice(undefined)).toBeUndefined()
  // Asking again for the same place counts as a retry only while the move is unconfirmed, not once
  // it is starting.
  expect(['unconfirmed', 'starting'].map(phase => isRetryOfSamePlace(move(phase), 'pc'))).toEqual([true, false])
})

test('a held chat says why its messages wait', () => {
  // Needing a destination is not a hold by itself; only the blocked status gives a hold notice.
  expect(executionHoldNotice(execution({ requiresDestination: true }))).toBeUndefined()
  expect(executionHoldNotice(execution({ status: 'blocked' }))).toMatch(/^Execution ownership is unresolved\. New/)
  // The pending delivery outranks the detail, so 'Taken.' must not appear.
  expect(executionHoldNotice(execution({ status: 'blocked', detail: 'Taken.', pendingDelivery: delivery }))).toMatch(
    /^Delivery of the submitted message is not yet confirmed/,
  )
  // With no word on Stop the chat counts as out of reach and gets the extra sentence about the
  // current destination. With Stop available that sentence is left out.
  const accepted = { status: 'blocked', pendingDelivery: { ...delivery, superRunId: 's' } } as const
  expect(executionHoldNotice(execution(accepted))).toMatch(/Use the current destination for approvals or Stop\.$/)
  expect(executionHoldNotice(execution({ ...accepted, controls: { stop: 'available' } }))).toMatch(/will wait\.$/)
  expect(executionDestinationNotice(execution(), false)).toBeUndefined()
  // `canMoveExecution` gets the record past the branch that asks for verification, so only the
  // running flag decides between the two notices.
  const open = execution({ requiresDestination: true, canMoveExecution: true })
  expect(executionDestinationNotice(open, true)).toMatch(/^A reply is already in progress/)
  expect(executionDestinationNotice(open, false)).toMatch(/^No established execution destination/)
})

const settings = (backend: SettingsView['backend'], deviceId?: string) => ({
  backend,
  executionComputer: deviceId ? { deviceId, name: deviceId } : null,
})
// The cloud row has settings that would allow a folder by themselves, so its false comes from
// where the chat was last seen. The row sent to this app shows the reverse: the chat's own
// selection beats a remote backend.
test.each([
  ['a new chat here', settings('local'), undefined, null, true],
  ['a new chat on another computer', settings('cloud', 'pc'), undefined, null, false],
  ['a chat that is not known yet', settings('local'), undefined, 'c1', false],
  ['a blocked chat', settings('local'), execution({ status: 'blocked' }), 'c1', false],
  ['a chat sent to this app', settings('remote'), execution({ selected: { kind: 'desktop' } }), 'c1', true],
  [
    'a chat last seen in the cloud',
    settings('cloud'),
    execution({ observed: { kind: 'cloud', connectionId: 'x', observedAt: 1 } }),
    'c1',
    false,
  ],
] as const)('a local folder for %s', (_, having, view, id, available) => {
  expect(localFolderAvailable(having, view, id)).toBe(available)
})

// Most entries set a weaker reason beside the expected one. The first is offline and paused as
// well, yet the unconfirmed delivery is named; the third is paused too, yet Stop is named.
test('the line over a queue names the strongest hold', () => {
  const message = { id: 'm1', text: '', attachments: [], cwd: '', deliveryUnconfirmed: true }
  const paused = { ...EMPTY_CHAT, queuePauseReason: 'failed-send' as const }
  // The second argument is false for the offline entries. A needed destination asks for a choice
  // only if the chat can be moved; otherwise the label promises another try.
  expect([
    queueStatusLabel({ ...paused, queue: [message] }, false),
    queueStatusLabel(paused, false),
    queueStatusLabel({ ...paused, stopRequested: true }, true),
    queueStatusLabel(paused, true),
    queueStatusLabel({ ...EMPTY_CHAT, queue: [{ ...message, deliveryUnconfirmed: false, refusal: 'Not now.' }] }, true),
    queueStatusLabel({ ...EMPTY_CHAT, execution: execution({ requiresDestination: true }) }, true),
    queueStatusLabel(
      { ...EMPTY_CHAT, execution: execution({ requiresDestination: true, canMoveExecution: true }) },
      true,
    ),
    queueStatusLabel(EMPTY_CHAT, true, true),
    queueStatusLabel(EMPTY_CHAT, true),
  ]).toEqual([
    'Delivery unconfirmed — queued messages are held.',
    'Offline — queued messages are held.',
    'Waiting for Stop to finish.',
    'Not submitted. Ready to retry.',
    'Not sent yet. Tallowmere tries again by itself.',
    'Not sent yet. Tallowmere tries again by itself.',
    'Choose where to run before this can send.',
    'Sends when the recovery has finished',
    'Sends when the agent finishes',
  ])
})

// The second value tells whether Stop was already asked for. That gives 'pending' even during a
// move, and an available Stop stays available during one. When Stop is unavailable, the words
// about the move replace the reason 'Own.'.
test.each([
  [{ controls: { stop: 'available' }, move: move('starting') }, true, 'pending', /^Stop has been asked for/],
  [{ controls: { stop: 'available' }, move: move('starting') }, false, 'available', /^$/],
  [{ controls: { stop: 'unavailable', reason: 'Own.' }, move: move('starting') }, false, 'blocked', /is moving/],
  [{ controls: { stop: 'unavailable', reason: 'Own.' } }, false, 'blocked', /^Own\.$/],
  [{ controls: { stop: 'at-destination' } }, false, 'blocked', /^This turn is running on another computer/],
  [{}, false, 'blocked', /hasn't been told/],
] as const)('Stop says whether it reaches the turn: %#', (input, asked, state, reason) => {
  const control = stopControl(input, asked)
  expect(control.state).toBe(state)
  // A missing reason is read as empty text, so the pattern for the available case proves that none
  // is given.
  expect(control.reason ?? '').toMatch(reason)
})
