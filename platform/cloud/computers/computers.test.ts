/*
 * Tests computers, sessions, watchers, deliveries, moves and sandboxes, nearly all through the
 * public HTTP and WebSocket interface. Each test gets a new cloud with one agent, and
 * `connectComputer` plays the computer on the other end. `run` stands in for the status reports
 * that say which connection holds the main chat and whether it is busy, and moves depend on that.
 * What happens through sockets is awaited with `eventually` or `once`. The last test builds
 * `Sandboxes` directly, because it has to control the clock.
 */
import { once } from 'node:events'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { eventually } from '../../eventually.fixture.ts'
import { type callerOf, startWithAgent } from '../fixture/caller.ts'
import { connectComputer } from '../fixture/computer.ts'
import type { Cloud } from '../index.ts'
import { Sandboxes } from './sandboxes.ts'

let cloud: Cloud
let call: ReturnType<typeof callerOf>
let agent: string
beforeEach(async () => {
  ;({ cloud, call, agent } = await startWithAgent())
})
afterEach(() => cloud.close())

/**
 * Replacing the first `http` turns `https` into `wss` as well. Each socket gets a newly created
 * key.
 */
const socketTo = (path: string) =>
  new WebSocket(`${cloud.apiUrl.replace('http', 'ws')}/v1/environments/${path}`, {
    headers: { authorization: `Bearer ${cloud.createApiKey()}` },
  })
const status = async () =>
  (await call(`GET /v1/agents/${agent}/runtime-status?conversation_ids=default`)).body.statuses[0]
/**
 * Only the state and the connection id matter to these tests; the `x` values merely fill the
 * required shape.
 */
const run = (connectionId: string, busy: boolean) =>
  cloud.setRuntimeStatus(agent, 'default', {
    state: busy ? 'RUNNING' : 'IDLE',
    active_harness: { connection_id: connectionId, device_id: 'x', connection_name: 'x', managed_sandbox: false },
  })

test('a computer is listed while it is online and after, and has a new connection each time', async () => {
  expect((await call('GET /v1/environments?limit=100')).body).toEqual({ connections: [], has_next_page: false })
  const first = await connectComputer(cloud, call, 'desk')
  const device = async () => (await call('GET /v1/environments/devices/desk')).body
  expect(await device()).toMatchObject({
    name: 'The desk',
    connectionName: 'The desk',
    status: 'online',
    connectionId: first.connectionId,
    metadata: { workingDirectory: '/home', lettaCodeVersion: '0.34.36' },
  })
  // Makes the desk the holder of the conversation, so that the null further down proves that its
  // leaving cleared the holder.
  run(first.connectionId, true)
  first.end()
  // The service learns of the lost socket a little later, so the check is repeated until it holds.
  await eventually(async () => expect(await device()).toMatchObject({ status: 'offline', connectionId: null }))
  expect((await status()).active_harness).toBeNull()
  const second = await connectComputer(cloud, call, 'desk')
  expect(second.connectionId).not.toBe(first.connectionId)
  // The device came back under a new connection id, yet it is still one entry and not an offline
  // one beside an online one.
  expect((await call('GET /v1/environments')).body.connections).toHaveLength(1)
  expect((await call('GET /v1/environments/devices/other')).status).toBe(404)
})

test('a session reaches its computer and ends with it', async () => {
  const desk = await connectComputer(cloud, call, 'desk')
  const socket = socketTo(`${desk.connectionId}/session`)
  await once(socket, 'open')
  // The unknown field and the letter outside ASCII show that the relay passes on what it does not
  // understand, with its encoding intact.
  socket.send('{"type":"sync","request_id":"1","odd":"ü"}')
  expect(JSON.parse(String((await once(socket, 'message'))[0]))).toEqual({
    type: 'sync_response',
    request_id: '1',
    success: true,
  })
  expect(desk.seen).toEqual([{ type: 'sync', request_id: '1', odd: 'ü' }])
  // The listener is set before the computer leaves, or the close event could be missed.
  const closed = once(socket, 'close')
  desk.end()
  await closed
  // With the computer gone the upgrade is refused, which `ws` reports as an error that carries the
  // HTTP status.
  const [refusal] = await once(socketTo(`${desk.connectionId}/session`), 'error')
  expect(refusal.message).toContain('404')
})

test('watchers hear of subagents on two channels with one count', async () => {
  const desk = await connectComputer(cloud, call, 'desk')
  const heard: Record<string, object[]> = { control: [], stream: [] }
  for (const channel of ['control', 'stream']) {
    const query = new URLSearchParams({ agentId: agent, conversationId: 'default', channel })
    const socket = socketTo(`${desk.connectionId}/status/ws?${query}`)
    socket.on('message', data => heard[channel]!.push(JSON.parse(String(data))))
  }
  const runtime = { agent_id: agent, conversation_id: 'default' }
  // Goes on as soon as either channel has received something; the loops then check what has
  // arrived by that time.
  await eventually(() => expect(heard.stream!.length + heard.control!.length).toBeGreaterThan(0))
  // Both channels expect `event_seq` 1, since they tell of the same event under one count. `seq`
  // is checked on the control channel alone, and only for being a number.
  const state = { type: 'update_subagent_state', runtime, event_seq: 1, seq: expect.any(Number) }
  for (const frame of heard.control!) expect(frame).toMatchObject(state)
  for (const frame of heard.stream!) expect(frame).toMatchObject({ runtime, event_seq: 1 })
})

test('a message goes to whoever has the conversation, once, and its end is told', async () => {
  const desk = await connectComputer(cloud, call, 'desk')
  // Idle, but held by the desk: this is what makes the desk the one that receives the message.
  run(desk.connectionId, false)
  const message = { role: 'user', content: [{ type: 'text', text: 'Hello' }], client_message_id: 'mine' }
  const enqueue = () =>
    call('POST /v1/conversations/default/messages/enqueue', {
      agent_id: agent,
      client_message_id: 'mine',
      messages: [message],
    })
  // The first call loses its reply, so the client sees a failure and sends again with the same
  // `client_message_id`.
  cloud.fail('POST /v1/conversations/default/messages/enqueue', 'drop reply')
  await expect(enqueue()).rejects.toThrow()
  const { super_run_id } = (await enqueue()).body
  const superRun = async () => (await call(`GET /v1/agents/${agent}/super-runs/${super_run_id}`)).body
  // The run goes on after the enqueue has answered, so its end has to be polled for.
  await eventually(async () => expect(await superRun()).toMatchObject({ status: 'COM', errored_at: null }))
  const [id] = (await superRun()).run_ids
  expect((await call(`GET /v1/runs/${id}`)).body).toMatchObject({ id, status: 'completed', stop_reason: null })
  expect((await call(`GET /v1/runs/${id}/messages?limit=100`)).body).toMatchObject([{ content: 'Done: Hello' }])
  const listed = (await call(`GET /v1/agents/${agent}/messages?order=asc`)).body
  // Matching an array also compares its length. Two entries therefore prove that the repeated call
  // did not deliver the message twice.
  expect(listed).toMatchObject([{ otid: 'mine', content: 'Hello' }, { content: 'Done: Hello' }])
  // Content without a single part breaks the schema's minimum of one, so the body is refused with
  // 422.
  const empty = { agent_id: agent, client_message_id: 'x', messages: [{ role: 'user', content: [] }] }
  expect((await call('POST /v1/conversations/default/messages/enqueue', empty)).status).toBe(422)
})

test('a move waits for its source, happens once a key, and fails when its target goes', async () => {
  const [desk, laptop] = [await connectComputer(cloud, call, 'desk'), await connectComputer(cloud, call, 'laptop')]
  // A busy source is what holds the move back; with an idle one the waiting state could not be
  // observed.
  run(desk.connectionId, true)
  const path = `/v1/environments/runtimes/${agent}/default/teleport`
  const move = (idempotencyKey: string) =>
    call(`POST ${path}`, { targetConnectionId: laptop.connectionId, idempotencyKey })
  const read = async (id: string) => (await call(`GET ${path}s/${id}`)).body
  const { id } = (await move('one')).body
  expect(await read(id)).toMatchObject({
    status: 'waiting_for_source',
    error: null,
    targetConnectionName: 'The laptop',
  })
  // Reporting the desk as idle releases the move. The next read already finds it completed,
  // without polling.
  run(desk.connectionId, false)
  expect(await read(id)).toMatchObject({ status: 'completed', sourceConnectionId: desk.connectionId })
  // The key still leads to the same move after it has completed, so a late repeat starts nothing
  // new.
  expect((await move('one')).body.id).toBe(id)
  expect((await status()).active_harness).toMatchObject({ connection_id: laptop.connectionId, device_id: 'laptop' })

  // Puts the conversation back on a busy desk, so that the second move is still waiting when its
  // target disappears.
  run(desk.connectionId, true)
  const second = (await move('two')).body.id
  laptop.end()
  await eventually(async () => expect(await read(second)).toMatchObject({ status: 'failed', error: /offline/ }))
  // A new key for a target that has left is refused at once instead of creating a move that fails
  // later.
  expect((await move('three')).status).toBe(404)
})

test('a sandbox takes its time, serves its conversation and keeps its lease', async () => {
  const chat = (await call('POST /v1/conversations', { agent_id: agent })).body.id
  const made = (await call(`POST /v1/agents/${agent}/sandboxes`, { conversationId: chat })).body
  expect(made).toMatchObject({ conversationId: chat, connectionName: expect.any(String) })
  // The sandbox has been promised, but no computer has connected under its device id yet, so the
  // lookup finds nothing.
  expect((await call(`GET /v1/environments/devices/${made.deviceId}`)).body.detail).toContain('not found')
  const refreshed = (await call(`POST /v1/sandboxes/${made.sandboxId}/refresh`, { ttlMinutes: 5 })).body
  expect(refreshed).toEqual({ success: true, sandboxId: made.sandboxId })
  const main = (await call(`POST /v1/agents/${agent}/sandboxes`, {})).body
  // The answer names a conversation only if the request did.
  expect(main.conversationId).toBeUndefined()

  // A session that names no computer waits for the sandbox.
  const socket = socketTo('session')
  await once(socket, 'open')
  socket.send(JSON.stringify({ type: 'runtime_start', request_id: '1', agent_id: agent, conversation_id: chat }))
  // Listening starts before the computer connects, because the held frame is passed on and
  // answered as soon as it does.
  const answered = once(socket, 'message')
  // Connecting under the device id of the sandbox ends the wait of the session above.
  await connectComputer(cloud, call, made.deviceId)
  expect(JSON.parse(String((await answered)[0]))).toMatchObject({ type: 'runtime_start_response' })
})

test('a sandbox outlasts its lease while its conversation is busy', () => {
  vi.useFakeTimers()
  // Registered right away, so that the real clock returns even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers())
  const busy = new Set(['agent-1 default'])
  // The callback answers whether a chat is busy. Its arguments are joined with a space to match
  // the entry `agent-1 default`.
  const sandboxes = new Sandboxes('', undefined, (...chat) => busy.has(chat.join(' ')))
  const { deviceId } = sandboxes.for('agent-1', 'default')
  // An hour passes without any refresh, and the busy conversation alone keeps the sandbox.
  vi.advanceTimersByTime(3_600_000)
  expect(sandboxes.isSandbox(deviceId)).toBe(true)
  busy.clear()
  // Once the conversation is idle, one more minute is enough for the sandbox to go.
  vi.advanceTimersByTime(60_000)
  expect(sandboxes.isSandbox(deviceId)).toBe(false)
})
