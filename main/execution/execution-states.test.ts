/*
 * Checks how the record of where a chat runs is judged, aged, stored and loaded again. Runtime
 * statuses built by reply() go into ExecutionStates over fixture settings, and the tests look at
 * the state that comes back or at what was written. The tests share one manual clock, which is
 * advanced and never set back, so times are taken relative to clock.now().
 */
import { expect, test } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { settingsFixture } from '../settings/fixture/settings.ts'
import { ExecutionStates } from './execution-states.ts'
import { IDLE } from './owner/owner-evidence.ts'

const clock = new ManualClock()
const harness = {
  connection_id: 'conn-1',
  device_id: 'nas',
  connection_name: 'NAS',
  name: 'old',
  managed_sandbox: false,
}
const busy = { conversation_id: 'chat', state: 'RUNNING', active_run_ids: ['run'], active_harness: harness }
/**
 * The changes come last, so a row can replace a field of the busy status, even its time of
 * activity.
 */
const reply = (changes: object = {}) => ({
  agent_id: 'wren',
  statuses: [{ ...busy, last_activity_at: clock.now(), ...changes }],
})
const free = { state: 'IDLE', active_run_ids: [], active_harness: null }
/**
 * One running command and no harness still counts as idle; the row that adds a subagent to this
 * gets "No active harness." instead.
 */
const background = {
  state: 'ACTIVE_UNATTRIBUTED',
  active_run_ids: [],
  active_harness: null,
  loop_state: null,
  queue: [],
  has_conflicting_listeners: false,
  has_active_background_subagents: false,
  pending_task_notification_count: 0,
  active_subagent_count: 0,
  active_workflow_count: 0,
  active_bash_count: 1,
  active_monitor_count: 0,
}
const STALE = 'Runtime ownership evidence is stale or has no valid activity timestamp.'

test.each([
  ['a computer', reply(), { status: 'confirmed', observed: { kind: 'computer', connectionId: 'conn-1', name: 'NAS' } }],
  ['a sandbox', reply({ active_harness: { ...harness, type: 'managed_sandbox' } }), { observed: { kind: 'cloud' } }],
  ['nobody', reply(free), { status: 'unknown', detail: IDLE }],
  ['only commands in the background', reply(background), { status: 'unknown', detail: IDLE }],
  ['helpers too', reply({ ...background, active_subagent_count: 1 }), { detail: 'No active harness.' }],
  ['two at once', reply({ has_conflicting_listeners: true }), { detail: 'Conflicting listeners.' }],
  ['somebody long ago', reply({ last_activity_at: clock.now() - 120_001 }), { detail: STALE }],
  ['somebody in the future', reply({ last_activity_at: clock.now() + 5001 }), { detail: STALE }],
  ['somebody without a name', reply({ active_harness: {} }), { detail: 'No listener connection identity.' }],
  ['another chat', reply({ conversation_id: 'other' }), { detail: 'No unambiguous status for this conversation.' }],
  ['nonsense', { statuses: {} }, { status: 'blocked', detail: 'Malformed runtime status.' }],
  ['a nonsensical revision', reply({ revision: -1 }), { status: 'blocked', detail: 'Malformed runtime revision.' }],
  ['a nonsensical owner', reply({ active_harness: 'x' }), { status: 'blocked', detail: 'Malformed active harness.' }],
])('a chat run by %s', (_, evidence, state) => {
  // A new instance has taken no status yet, so no row can be outdated by the one before it.
  const states = new ExecutionStates(settingsFixture().settings, clock)
  expect(states.observeExecution('chat', evidence, 'chat')).toMatchObject(state)
})

// The second reading at 10 s renews the confirmation although its revision is again 7. At 40 s it
// is therefore exactly 30,000 ms old and still holds; counted from the first reading it would have
// lapsed.
test('a confirmation holds for 30 s, and older evidence never replaces newer', () => {
  const { settings, written } = settingsFixture()
  const states = new ExecutionStates(settings, clock)
  states.observeExecution('chat', reply({ revision: 7 }), 'chat')
  const before = written()
  clock.advance(10_000)
  // The same owner again costs no write.
  states.observeExecution('chat', reply({ revision: 7 }), 'chat')
  // The time of the sighting and the state's own revision are left out when deciding on a write,
  // so just these two differ here.
  expect(written()).toEqual(before)
  clock.advance(30_000)
  // Revision 6 is below the 7 already taken, so this idle status is dropped; otherwise the chat
  // would read as unknown here.
  states.observeExecution('chat', reply({ revision: 6, ...free }), 'chat')
  expect(states.getExecutionState('chat').status).toBe('confirmed')
  clock.advance(1)
  expect(states.getExecutionState('chat')).toMatchObject({
    status: 'unknown',
    detail: 'Last known location; fresh ownership evidence is required.',
  })
})

test('after a restart a hold stands and a confirmation has to be made again; what is damaged is left out', () => {
  const { settings, open, written } = settingsFixture()
  const states = new ExecutionStates(settings, clock)
  states.observeExecution('seen', reply({ conversation_id: 'seen' }), 'seen')
  // The third argument is an unsettled message, which is what later keeps the chat's place from
  // being changed.
  states.blockExecution('held', 'Held.', { agentId: 'wren', conversationId: 'held', clientMessageId: 'mine' })
  states.selectExecution('placed', { kind: 'computer', deviceId: 'nas', name: 'NAS' })

  const stored = written()
  const { placed, seen } = stored.conversationExecution.states
  stored.conversationExecution.states = {
    ...stored.conversationExecution.states,
    nameless: { ...placed, selected: { kind: 'computer', deviceId: 'nas' } },
    unseen: { ...seen, observed: undefined },
  }
  // Puts two damaged records beside the good ones: a chosen computer without a name, and a
  // confirmation without anybody observed.
  settings.saveConversationExecution(stored.conversationExecution.scope, stored.conversationExecution.states)

  const again = new ExecutionStates(open(), clock)
  const loaded = again.getExecutionState('seen')
  expect(loaded).toMatchObject({ status: 'unknown', observed: { connectionId: 'conn-1' } })
  // The stale-confirmation detail is given just to a state stored as confirmed, and loading has
  // already turned this one into unknown.
  expect(loaded.detail).toBeUndefined()
  expect(again.getExecutionState('held')).toMatchObject({ status: 'blocked', detail: 'Held.' })
  // The order matters from here: the choice and the doubt must both bounce off the hold before
  // completing the delivery lifts it.
  expect(again.selectExecution('held', { kind: 'desktop' }).selected.kind).toBe('default')
  expect(again.markExecutionUnknown('held', 'Perhaps.').detail).toBe('Held.')
  expect(again.completeExecutionDelivery('held')).toMatchObject({ status: 'unknown' })
  expect(again.conversationTarget('placed')).toEqual({ kind: 'computer', deviceId: 'nas', name: 'NAS' })
  // The two damaged records read just like a chat that was never stored: each starts anew with the
  // default place.
  for (const chatId of ['nameless', 'unseen', 'new']) {
    expect(again.getExecutionState(chatId)).toMatchObject({ selected: { kind: 'default' }, observed: null })
  }
})

test('a state that cannot be written has not changed', () => {
  const { settings, fillDisk } = settingsFixture()
  const states = new ExecutionStates(settings, clock)
  states.recordDesktopExecution('chat', 'app-server-1')
  const before = states.getExecutionState('chat')
  const makeRoom = fillDisk()
  // A block changes what is worth writing, so a save is attempted; it throws before the new map
  // replaces the old one.
  expect(() => states.blockExecution('chat', 'Held.')).toThrow()
  makeRoom()
  expect(states.getExecutionState('chat')).toEqual(before)
})

test('each account has its own states', () => {
  const { settings } = settingsFixture({ backend: 'cloud' })
  const states = new ExecutionStates(settings, clock)
  settings.updateSettings({ apiKey: 'one' })
  // A hold is used because it survives loading, whereas a confirmation would come back as unknown
  // and prove nothing.
  states.blockExecution('chat', 'Held.')
  settings.updateSettings({ backend: 'local' })
  expect(states.getExecutionState('chat').status).toBe('unknown')
  settings.updateSettings({ backend: 'cloud' })
  // The switch to local replaced the states in memory, so this hold has been loaded from the
  // settings again.
  expect(states.getExecutionState('chat').status).toBe('blocked')
  settings.updateSettings({ apiKey: 'two' })
  expect(states.getExecutionState('chat').status).toBe('unknown')
})
