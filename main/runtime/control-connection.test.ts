/*
 * Drives the control connection and its probes against a played server, so that requests,
 * refusals, dropped links and changes of target pass through a real client. Every test but the
 * first gets its server, connection and hand-moved clock from one helper, and may give the server
 * a function that answers what it hears. The servers gather in a shared list that is emptied after
 * each test. The manual clock moves only when a test moves it, so a test waits until the server
 * has heard the request before it lets a limit pass.
 */
import { afterEach, expect, test } from 'vitest'
import { openAppServerClient } from '#letta-client'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { ControlConnection } from './control-connection.ts'
import { deviceStatus, runtimeIdle, subagentSnapshot } from './control-probes.ts'
import { type PlayedFrame, type PlayedServer, playServer } from './server.fixture.ts'

const servers: PlayedServer[] = []
afterEach(() => {
  // Splicing empties the shared list while closing, so no server is closed a second time after a
  // later test.
  for (const server of servers.splice(0)) server.close()
})

async function connected(answer?: Parameters<typeof playServer>[0]) {
  const server = await playServer(answer)
  servers.push(server)
  const clock = new ManualClock()
  const control = new ControlConnection(openAppServerClient, clock)
  // This first target makes the generation 1. Nothing is opened yet: without keepOpen the client
  // is opened by the first call that needs it.
  control.setControlTarget({ url: server.url })
  return { server, control, clock }
}

/**
 * A reply is accepted only when both the type with its suffix and the request_id fit the question,
 * so both are taken from the frame that was heard.
 */
const replyTo = ({ type, request_id }: PlayedFrame, fields: object) => ({
  type: `${type}_response`,
  request_id,
  ...fields,
})
const scope = { agent_id: 'agent-1', conversation_id: 'default' }

test('without a target nothing is asked', async () => {
  // With no target, connect rejects before the opener is used. A plain request passes that error
  // on, while serverBackend and the two probes turn it into null or false.
  const control = new ControlConnection()
  await expect(control.request('read_file', {})).rejects.toThrow('Not connected to Letta.')
  expect(await control.serverBackend()).toBeNull()
  expect(await runtimeIdle(control, scope)).toBe(false)
  expect(await subagentSnapshot(control, scope)).toBeNull()
})

test('replies find their request, and a refusal is told in the runtime’s words', async () => {
  const replies: Record<string, object> = {
    a: { success: false, error: 'No such file.' },
    b: { success: false, output: 'It broke.' },
    c: { success: false, output: '' },
    d: { success: true, content: 'x' },
  }
  const { control, server } = await connected((frame, send) => {
    // Out of order, with a stranger's reply first.
    send(replyTo({ ...frame, request_id: 'another' }, { success: true }))
    // The reply to a leaves 50 ms after its question and the others at once, so the order of
    // arrival differs from the order of asking.
    setTimeout(() => send(replyTo(frame, replies[frame.type]!)), frame.type === 'a' ? 50 : 0)
  })
  const asked = Object.keys(replies).map(type => control.request(type, { path: '/p' }))
  const told = (await Promise.allSettled(asked)).map(r =>
    r.status === 'rejected' ? r.reason.message : r.value.content,
  )
  // The error text comes first, then the output. For c the output is empty, which counts as no
  // words at all, so the message is made from the type.
  expect(told).toEqual(['No such file.', 'It broke.', 'c failed.', 'x'])
  expect(server.heard[0]).toEqual({ type: 'a', request_id: expect.any(String), path: '/p' })
  expect(await control.requestAllowingFailure('a', {})).toMatchObject({ success: false })
})

test('a changed target refuses what was prepared for the old one', async () => {
  const { control, server } = await connected()
  // The generation is noted as 1 before the client is awaited. The next line raises it to 2 in the
  // same turn, so the check after the wait fails and the work is never called.
  const opening = control.withControlClient(() => expect.fail('nothing may be sent'))
  control.setControlTarget({ url: server.url })
  await expect(opening).rejects.toThrow(/reconnected while it was opening the connection, so nothing was sent/)

  const lease = await control.withControlClient(lease => lease)
  // This runs up to its first await at once, so the question is already sent when the target
  // changes below. Closing the former client then rejects it, and because the generation has moved
  // on, the message speaks of a change and not of a lost connection.
  const chunks = control.requestChunksOn(lease, 'list_memory', {})
  const observed: string[] = []
  control.observeControlFrames(frame => observed.push(frame.type))
  control.setControlTarget({ url: server.url })
  await expect(chunks).rejects.toThrow('The memory connection changed. Refresh again.')
  await expect(control.requestChunksOn(lease, 'list_memory', {})).rejects.toThrow('The memory connection changed.')
  await expect(control.requestAllowingFailureOn(lease, 'a', {})).rejects.toThrow(/on the connection this was prepared/)
  // The two later calls on the old lease were refused before sending, so the server heard only the
  // first.
  expect(server.heard.map(frame => frame.type)).toEqual(['list_memory'])

  const fresh = await control.connect()
  const seen = new Promise(resolve => fresh.onMessage(resolve))
  server.push({ type: 'update_queue' })
  await seen
  // The observer was registered under generation 2 and dropped with that target. Waiting for the
  // frame to reach the new client first is what gives the empty list its meaning.
  expect(observed).toEqual([])
  expect(control.controlGeneration()).toBe(3)
})

test('a reply in parts is gathered in order, within one limit for the whole', async () => {
  // Only done being exactly true ends the gathering. The middle part has no such field and is
  // simply added. The server's function reads this variable at each question, so assigning it anew
  // changes the next answer.
  let parts: object[] = [{ entries: [1], done: false }, { entries: [2] }, { entries: [3], done: true }]
  const { control, server, clock } = await connected((frame, send) => {
    for (const part of parts) send(replyTo(frame, part))
  })
  const gathered = await control.requestChunks('list_memory', {})
  expect(gathered.map(part => part.entries)).toEqual([[1], [2], [3]])

  // A refusal after a good part fails the whole request, and the part already gathered is not
  // handed out.
  parts = [{ entries: [1] }, { success: false }]
  await expect(control.requestChunks('list_memory', {})).rejects.toThrow('list_memory failed.')

  parts = [{ entries: [1] }]
  const late = control.requestChunks('list_memory', {}, 1000)
  // Third question of this test. The timer is set before the question is sent, so once the server
  // has heard it, moving the clock is sure to reach the limit.
  await expect.poll(() => server.heard.length).toBe(3)
  clock.advance(1000)
  await expect(late).rejects.toThrow('list_memory timed out.')

  // The default limit of 30 seconds stands still on the manual clock, so only the dropped link can
  // end this one.
  const cut = control.requestChunks('list_memory', {})
  await expect.poll(() => server.heard.length).toBe(4)
  server.dropAll()
  await expect(cut).rejects.toThrow('Lost the connection to Letta.')
  // The next one opens a new client of the same generation.
  parts = [{ done: true }]
  await expect(control.requestChunks('list_memory', {})).resolves.toHaveLength(1)
  // Success, refusal, timeout and disconnect all pass through the same finally, which takes the
  // timer back.
  expect(clock.waits).toEqual([])
})

test.each([
  [{ success: true, protocol_version: 1, letta_code_version: '1.2.3', backend: 'local' }, 'local'],
  [{ success: false, error: 'Not now.' }, null],
])('the server’s information %j means %s', async (info, expected) => {
  const { control } = await connected((frame, send) => send(replyTo(frame, info)))
  expect(await control.serverBackend()).toBe(expected)
})

test('a runtime of another protocol is refused', async () => {
  const info = { success: true, protocol_version: 2, letta_code_version: '9.0.0', backend: 'local' }
  const { control } = await connected((frame, send) => send(replyTo(frame, info)))
  // Another protocol throws instead of giving null, so a caller can tell it from a runtime that
  // couldn't be asked.
  await expect(control.serverBackend()).rejects.toThrow(
    'This Letta runtime (letta-code 9.0.0) speaks protocol 2, which this version of Tallowmere does not support. Update Tallowmere.',
  )
})

test('pushed frames go to the push listener and then to every observer, whoever fails', async () => {
  const { control, server } = await connected()
  const told: string[] = []
  control.onControlPush(({ affected_paths }) => told.push(`memory ${affected_paths}`))
  control.observeControlFrames(() => {
    throw new Error('broken')
  })
  // It removes itself during its first frame, so memory_updated reaches only the push listener.
  // The listeners are copied before each round, so removal in the middle of one is harmless to the
  // rest.
  const remove = control.observeControlFrames(frame => {
    told.push(frame.type)
    remove()
  })
  await control.connect()
  server.push({ type: 'update_queue' })
  server.push({ type: 'memory_updated', affected_paths: ['a.md'] })
  await expect.poll(() => told).toEqual(['update_queue', 'memory a.md'])
})

test.each([
  ['idle and nothing waits', 'WAITING_ON_INPUT', [], [], true],
  ['a run is active', 'WAITING_ON_INPUT', ['run'], [], false],
  ['it answers', 'PROCESSING_API_RESPONSE', [], [], false],
  ['a message waits', 'WAITING_ON_INPUT', [], [{}], false],
  ['no word of the queue', 'WAITING_ON_INPUT', [], undefined, false],
])('a chat is idle only when it shows it: %s', async (_, status, active_run_ids, queue, expected) => {
  // The state goes out before the reply, because the probe stops listening once its sync is
  // answered. The other chat's queue shows the opposite of the expected result: counting it would
  // turn the first case and the last two around.
  const { control } = await connected((frame, send) => {
    const loop_status = { status, active_run_ids, executing_tool_call_ids: [] }
    send({ type: 'update_loop_status', runtime: scope, loop_status })
    if (queue) send({ type: 'update_queue', runtime: scope, queue })
    // Another chat's frames don't count.
    send({ type: 'update_queue', runtime: { ...scope, agent_id: 'agent-2' }, queue: expected ? [{}] : [] })
    send(replyTo(frame, { success: true }))
  })
  expect(await runtimeIdle(control, scope)).toBe(expected)
})

test('helpers and device status are those of the chat', async () => {
  const { control, server } = await connected((frame, send) => {
    const other = { ...scope, conversation_id: 'conv-1' }
    send({ type: 'update_subagent_state', runtime: scope, subagents: [{ subagent_id: 'h' }] })
    send({ type: 'update_subagent_state', runtime: other, subagents: [] })
    // Only deviceStatus asks with this flag. The other chat's status goes first, so it would win
    // if the scope were not compared.
    if (frame.force_device_status) {
      send({ type: 'update_device_status', runtime: other, device_status: { memory_directory: '/other' } })
      send({ type: 'update_device_status', runtime: scope, device_status: { memory_directory: '/m' } })
    }
    send(replyTo(frame, { success: true }))
  })
  expect(await subagentSnapshot(control, scope)).toEqual([{ subagent_id: 'h' }])
  expect(await deviceStatus(control, scope)).toEqual({ memory_directory: '/m' })

  const clock = new ManualClock()
  const silent = deviceStatus(control, { ...scope, agent_id: 'agent-2' }, 15_000, clock)
  // Third sync heard, after the two probes above. The server still reports on agent-1 only, so
  // nothing fits agent-2 and the limit decides.
  await expect.poll(() => server.heard.length).toBe(3)
  clock.advance(15_000)
  await expect(silent).rejects.toThrow("The runtime didn't report its status.")
})
