/*
 * Runs the client's sessions against a scripted runtime over a real local WebSocket and checks
 * both directions: the frames that the runtime received and the messages that the session streams.
 * The runtime and client are made anew for each test, so connection counts and recorded frames
 * start from nothing. A test pushes its frames first and mostly reads the stream afterwards, which
 * works because the session keeps what arrived until it is read. Where order matters, the tests
 * wait for a frame at the runtime or for a callback instead of a fixed time.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  type AgentClient,
  createAgentClient,
  neverLeft,
  type PermissionAnswer,
  type PermissionCallback,
  type Session,
  type SessionOptions,
  type StreamMessage,
  UNANSWERED,
} from '#letta-client'
import { eventually } from '../eventually.fixture.ts'
import { chat, TestRuntime } from './runtime.fixture.ts'

let runtime: TestRuntime
let client: AgentClient

beforeEach(async () => {
  runtime = await TestRuntime.start()
  client = createAgentClient({ backend: 'remote', url: runtime.url })
})

afterEach(async () => {
  // The client ends its own connection first; `stop` then cuts whatever sockets remain.
  await client.close()
  await runtime.stop()
})

/**
 * The session comes back at once while its start goes on behind it, so a test that pushes frames
 * has to await `ready` or `send` first.
 */
const open = (options: SessionOptions = {}) => client.resumeSession('conv-1', options)

async function read(session: Session): Promise<StreamMessage[]> {
  // Collects until the stream ends, which takes a turn's result, a lost socket or a close. A turn
  // that is never finished would leave the test hanging here.
  return Array.fromAsync(session.stream())
}

const text = (type: 'assistant' | 'reasoning', id: string, piece: string) => ({ type, id, text: piece })
const result = { type: 'result', success: true, runIds: ['run-1'] }

test('a turn is streamed up to its own result, and a second one after it', async () => {
  const session = open({ cwd: '/home/me', permissionMode: 'strict' })
  await session.send('Hello', { otid: 'm1' })
  // Matching an array also fixes its length, so exactly these two frames were sent, the start
  // before the message. `agent_id` is empty because the id doesn't begin with `agent-`.
  expect(runtime.received).toMatchObject([
    { type: 'runtime_start', agent_id: '', conversation_id: 'conv-1', cwd: '/home/me', mode: 'strict' },
    { type: 'input', runtime: chat, payload: { kind: 'message', content: 'Hello', otid: 'm1' } },
  ])
  const asked = { id: 'u1', content: 'Hello', otid: 'm1' }
  runtime.stream('user_message', asked)
  runtime.push('update_loop_status', { loop_status: { status: 'PROCESSING_API_RESPONSE' } })
  runtime.stream('reasoning_message', { id: 'a1', reasoning: 'Hm' })
  runtime.stream('assistant_message', { id: 'a1:1', content: 'Hi' })
  // This frame and the next two must leave no trace in the stream: one belongs to a subagent, one
  // to another conversation, and one has a type that the session doesn't handle.
  runtime.push('stream_delta', { subagent_id: 's1', delta: { message_type: 'assistant_message', content: 'not mine' } })
  runtime.push('stream_delta', { runtime: { ...chat, conversation_id: 'conv-2' }, delta: { message_type: 'ping' } })
  runtime.push('tallowmere_subagent_delta', { subagent_id: 's1', delta: { message_type: 'ping' } })
  // An error message is passed on but doesn't end the turn; the `turn_finished` after it does.
  runtime.stream('error_message', { message: 'Busy', error_detail: 'Overloaded' })
  runtime.finish('m1')
  expect(await read(session)).toEqual([
    { type: 'stream_event', event: { message_type: 'user_message', ...asked } },
    { type: 'loop_status', status: 'PROCESSING_API_RESPONSE' },
    text('reasoning', 'a1', 'Hm'),
    text('assistant', 'a1:1', 'Hi'),
    { type: 'error', message: 'Busy', errorDetail: 'Overloaded' },
    result,
  ])

  runtime.stream('assistant_message', { id: 'other', content: 'between the turns' })
  // The reply to this call follows the stray text on the socket, so that text has been handled
  // before the next turn begins. The second read must not contain it.
  await client.agents.delete('agent-2')
  await session.send('Again', { otid: 'm2' })
  // These fields replace the defaults of `finish`, so the result reports a failure, with its
  // detail passed on as the unparsed string.
  runtime.finish('m2', { success: false, error: 'No money', error_detail: '{"detail":"Pay"}' })
  expect(await read(session)).toEqual([
    { ...result, success: false, error: 'No money', errorDetail: '{"detail":"Pay"}' },
  ])
})

test('a failed send is told apart: never left, or perhaps taken', async () => {
  // Turns a rejection into a value so that the errors can be compared together. A send that
  // succeeded would yield undefined and fail the test where the messages are read.
  const send = (session: Session) => session.send('Hello', { otid: 'm1' }).catch(error => error)
  const closed = open()
  await closed.close()
  const certain = [await send(closed)]

  const lost = open()
  await lost.ready()
  // Reading starts before the socket is cut. Once it has ended, the client has noticed the loss,
  // so the next send meets a connection known to be closed.
  const ended = read(lost)
  runtime.drop()
  expect(await ended).toEqual([])
  certain.push(await send(lost))

  // A refusal by the runtime reaches the caller in its own words, unlike a lost connection, which
  // gets a fixed text.
  runtime.answer('runtime_start', () => ({ success: false, error: 'unknown model: a/b' }))
  certain.push(await send(open({ model: 'a/b' })))
  expect(certain.map(error => error.message)).toEqual([
    'Session is closed',
    'Session transport disconnected before the turn was sent',
    'unknown model: a/b',
  ])
  expect(certain.every(neverLeft)).toBe(true)
  // The runtime's own record confirms what `neverLeft` claims: none of the three messages arrived.
  expect(runtime.received.filter(({ type }) => type === 'input')).toEqual([])

  runtime.answer('runtime_start', () => ({ runtime: chat }))
  // The socket is cut on receipt of the message, with no response. The client can't tell whether
  // the message was taken, so `neverLeft` has to be false.
  runtime.answer('input', () => runtime.drop() as undefined)
  const unknown = await send(open())
  expect(unknown.message).toBe('The connection to Letta was lost.')
  expect(neverLeft(unknown)).toBe(false)

  // The client connects again for the next question, and does not repeat the message.
  runtime.answer('agent_list', () => ({ agents: [] }))
  expect(await client.agents.list()).toEqual([])
  expect(runtime.received.filter(({ type }) => type === 'input')).toHaveLength(1)
  // Counts sockets ever accepted: the first lasted until the first drop, the second served the
  // refused start and the lost message, and the third was opened for the agent list.
  expect(runtime.connections).toBe(3)
})

test('approvals are answered in any order, changed or not at all', async () => {
  const answers = new Map<string, (answer: PermissionAnswer | undefined) => void>()
  const canUseTool = vi.fn<PermissionCallback>((_tool, _input, { requestId }) => {
    return new Promise(resolve => answers.set(requestId, resolve))
  })
  // Both sessions listen to the same conversation. The later one has to be asked, and this one's
  // denial must not turn up among the inputs compared at the end.
  const earlier = open({ canUseTool: async () => ({ behavior: 'deny', message: 'The turn ended.' }) })
  await earlier.ready()
  const session = open({ canUseTool })
  await session.ready()
  const ask = (request_id: string) => {
    const request = { subtype: 'can_use_tool', tool_name: 'Bash', tool_call_id: 'c1', input: { command: 'ls' } }
    const permission_suggestions = [{ id: 's1', text: 'Always' }]
    runtime.push('control_request', { request_id, request: { ...request, permission_suggestions } })
  }
  // `r2` comes twice while it still waits for its answer, and the repeat must not ask again: four
  // frames, three calls.
  for (const id of ['r1', 'r2', 'r3', 'r2']) ask(id)
  await eventually(() => expect(answers.size).toBe(3))
  expect(canUseTool).toHaveBeenCalledTimes(3)
  const context = {
    requestId: 'r1',
    toolCallId: 'c1',
    suggestions: [{ id: 's1', text: 'Always' }],
    settled: expect.any(AbortSignal),
  }
  expect(canUseTool).toHaveBeenNthCalledWith(1, 'Bash', { command: 'ls' }, context)

  answers.get('r3')!({ behavior: 'allow', updatedInput: { command: 'pwd' }, updatedPermissions: ['s1'] })
  // Undefined means that this side gives no answer, so three questions lead to two inputs.
  answers.get('r2')!(undefined)
  answers.get('r1')!({ behavior: 'deny', message: 'No', interrupt: true })
  await runtime.next('input', 2)
  // The inputs stand in the order of the answers, `r3` before `r1`, not in the order of the
  // questions.
  expect(runtime.received.filter(({ type }) => type === 'input').map(({ payload }) => payload)).toEqual([
    {
      kind: 'approval_response',
      request_id: 'r3',
      decision: {
        behavior: 'allow',
        updated_input: { command: 'pwd' },
        selected_permission_suggestion_ids: ['s1'],
      },
    },
    {
      kind: 'approval_response',
      request_id: 'r1',
      decision: { behavior: 'deny', message: 'No', interrupt: true },
    },
  ])
})

test('an approval outlives a lost socket and is asked again, then the stream runs to the end of the new message', async () => {
  const answers: ((answer: PermissionAnswer) => void)[] = []
  const canUseTool = () => new Promise<PermissionAnswer>(resolve => answers.push(resolve))
  const request = { tool_name: 'Bash', tool_call_id: 'c1', input: {} }
  const first = open({ canUseTool })
  await first.ready()
  runtime.push('control_request', { request_id: 'r1', request })
  await eventually(() => expect(answers).toHaveLength(1))
  runtime.drop()
  // The stream ends once the session has noticed the loss, so the denial below is given to a
  // session whose connection is already closed.
  await read(first)
  // What the application says when it clears up after a lost reply must not reach the reply that goes on.
  answers[0]!({ behavior: 'deny', message: 'The turn ended.', interrupt: true })

  runtime.answer('recover_approvals', () => {
    // The request is pushed before the response to `recover_approvals` goes out, so it arrives
    // while the session is still watching for it and can be named as `pendingApproval`.
    runtime.push('control_request', { request_id: 'r1', request })
    return { recovered: 1 }
  })
  const second = open({ canUseTool })
  expect(await second.recoverPendingApprovals()).toEqual({
    recovered: true,
    unsupported: false,
    pendingApproval: { requestId: 'r1', toolName: 'Bash', toolCallId: 'c1' },
  })
  await second.send('Next', { otid: 'm2' })
  // The second entry belongs to the second session, which was asked anew about the same `r1`.
  answers[1]!({ behavior: 'allow' })
  await runtime.next('input', 2)
  // The two inputs are the new message and the approval; a third would be the first session's late
  // denial.
  expect(runtime.received.filter(({ type }) => type === 'input')).toHaveLength(2)

  runtime.stream('assistant_message', { id: 'a1', content: 'Done.' })
  // The end of the earlier turn must not end the stream, because the session waits for `m2`. No
  // result for `m1` is expected below.
  runtime.finish('m1')
  const asked = { message_type: 'user_message', id: 'u2', content: 'Next', otid: 'm2' }
  runtime.stream('user_message', asked)
  runtime.stream('assistant_message', { id: 'a2', content: 'We' })
  runtime.stream('retry', { attempt: 1, max_attempts: 3 })
  // After a retry the runtime repeats the question and starts its reply over, so the same
  // `user_message` comes a second time and `a3` takes the place of `a2`.
  runtime.stream('user_message', asked)
  runtime.stream('assistant_message', { id: 'a3', content: 'Well' })
  runtime.finish('m2')
  const event = { type: 'stream_event', event: asked }
  expect(await read(second)).toEqual([
    text('assistant', 'a1', 'Done.'),
    event,
    text('assistant', 'a2', 'We'),
    { type: 'retry', attempt: 1, maxAttempts: 3 },
    // The earlier reply isn't part of what the runtime tries again.
    text('assistant', 'a1', 'Done.'),
    event,
    text('assistant', 'a3', 'Well'),
    result,
  ])
})

test('an abort that nobody confirms ends with the session', async () => {
  runtime.answer('abort', () => undefined)
  const session = open()
  await session.send('Hello', { otid: 'm1' })
  const stream = read(session)
  const stopped = session.abort()
  // Waits until the question has reached the runtime, so that the close meets an abort that is
  // really pending.
  await runtime.next('abort')
  await session.close()
  await expect(stopped).rejects.toThrow('closed')
  expect(await stream).toEqual([])
})

test('client-side tools run side by side and report after the turn, until the session closes', async () => {
  const calls = new Map<string, { finish(text: string): void; fail(error: Error): void; signal?: AbortSignal }>()
  const tool = {
    name: 'draw',
    label: 'Draw',
    description: 'Draws',
    parameters: { type: 'object' },
    // The promise stays open until the test settles it through `calls`, which lets it decide the
    // order in which the tools end.
    execute: (toolCallId: string, _args?: object, signal?: AbortSignal) =>
      new Promise<{ content: { type: 'text'; text: string }[] }>((resolve, reject) => {
        const finish = (text: string) => resolve({ content: [{ type: 'text', text }] })
        calls.set(toolCallId, { finish, fail: reject, signal })
      }),
  }
  const session = open({ tools: [tool, { ...tool, name: 'ask', leaves: 'question' }] })
  await session.send('Draw', { otid: 'm1' })
  const { execute, ...description } = tool
  // The tools are announced between the start and the message, and without `execute`, which stays
  // on this side. The empty object stands for the second tool and matches whatever it holds.
  expect(runtime.received[1]).toMatchObject({ type: 'runtime_external_tools_update', tools: [description, {}] })
  const call = (id: string, tool_name = 'draw') =>
    runtime.push('external_tool_call', { request_id: `r-${id}`, tool_call_id: id, tool_name, input: {} })
  for (const id of ['1', '2', '3', '4']) call(id)
  call('asked', 'ask')
  // The turn ends while all five calls are still running; the stream doesn't wait for them.
  runtime.finish('m1')
  await read(session)
  await eventually(() => expect(calls.size).toBe(5))
  calls.get('2')!.fail(new Error('No ink'))
  // Waiting after each outcome fixes the order of the reports, `2` before `1`.
  await runtime.next('external_tool_result')
  calls.get('1')!.finish('Image saved as: /a.png')
  await runtime.next('external_tool_result', 2)
  runtime.push('external_tool_cancel', { request_id: 'r-3', tool_call_id: '3' })
  await eventually(() => expect(calls.get('3')!.signal!.aborted).toBe(true))
  // A call that ends because it was cancelled is not news for the companion.
  calls.get('3')!.fail(new Error('Aborted'))
  await session.close()
  // Closing aborts what still runs. Call `4` is then reported as unfinished, while the tool that
  // leaves a question gets `UNANSWERED`.
  expect(calls.get('4')!.signal!.aborted).toBe(true)
  // The second update withdraws the tools, so call `5` comes when nobody offers them and still has
  // to get an answer.
  await runtime.next('runtime_external_tools_update', 2)
  call('5')
  // Five results come from six calls: `3` was cancelled and is missing from the list.
  await runtime.next('external_tool_result', 5)
  const results = runtime.received.filter(({ type }) => type === 'external_tool_result')
  expect(results.map(({ tool_call_id, content, is_error }) => [tool_call_id, content, is_error])).toEqual([
    ['2', [{ type: 'text', text: 'No ink' }], true],
    ['1', [{ type: 'text', text: 'Image saved as: /a.png' }], false],
    ['4', [{ type: 'text', text: 'The session was closed before this tool had finished.' }], true],
    ['asked', [{ type: 'text', text: UNANSWERED }], true],
    ['5', [{ type: 'text', text: "The tool draw isn't available now. Nothing was done." }], true],
  ])
})

test('an observer changes nothing, hears every turn and keeps hearing', async () => {
  // Neither `canUseTool` nor `computer` makes a session more than an observer.
  const session = open({ canUseTool: async () => undefined, computer: { connectionId: 'conn-1' } })
  await session.ready()
  const allowed = 'type request_id agent_id conversation_id recover_approvals preserve_skill_sources'.split(' ')
  // Comparing the complete list of keys shows that no setting, not even an empty one, goes out
  // with an observer's start.
  expect(Object.keys(runtime.received[0]!).sort()).toEqual(allowed.sort())
  runtime.answer('sync', ({ force_device_status }) => {
    if (force_device_status)
      runtime.push('update_device_status', { device_status: { current_connection_id: 'conn-1' } })
    return {}
  })
  const statuses: unknown[] = []
  // Adding a listener is enough to send a `sync`; the test asks for no status itself.
  session.onDeviceStatus(({ current_connection_id }) => statuses.push(current_connection_id))
  await eventually(() => expect(statuses).toEqual(['conn-1']))
  expect(Object.keys(await runtime.next('sync')).sort()).toEqual([
    'force_device_status',
    'recover_approvals',
    'request_id',
    'runtime',
    'type',
  ])
  // This session sent neither turn. With no message of its own to wait for, it takes the end of
  // any turn as a result, and the same iterator goes on after the first.
  runtime.finish('theirs')
  runtime.finish('theirs too')
  const stream = session.stream()
  expect([(await stream.next()).value, (await stream.next()).value]).toEqual([result, result])
})
