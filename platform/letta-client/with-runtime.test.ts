// The library and the real runtime, which plays the script that stands in each message.

import { expect, onTestFinished, test, vi } from 'vitest'
import {
  type ClientTool,
  createAgentClient,
  createTranscript,
  type PermissionAnswer,
  type PermissionCallback,
  type Session,
  type StreamMessage,
} from '#letta-client'
import { startCloud } from '../cloud/index.ts'
import { eventually } from '../eventually.fixture.ts'
import { start as startProgram, TestServer } from '../letta-runtime/server.fixture.ts'
import { temporaryFolder } from '../temporary-folder.fixture.ts'

async function start() {
  // Whoever calls this gets a runtime, an agent and a chat of its own, so tests don't see each
  // other's messages. The client is closed even if the test fails.
  const runtime = await TestServer.start()
  const client = createAgentClient({ backend: 'remote', url: runtime.url, authToken: runtime.token })
  onTestFinished(() => client.close())
  const agentId = await client.createAgent({ name: 'Wren', model: 'built-in/companion' })
  const chat = await client.conversations.create(agentId, { summary: 'Tests' })
  return { client, agentId, chat: chat.id, runtime }
}

let messages = 0

/**
 * Sends the lines as one script and reads until the stream ends, so it returns only when the turn
 * is over or the connection is gone. The counter is shared by the whole file, which gives each
 * message sent here its own `otid`.
 */
async function say(session: Session, ...lines: string[]): Promise<StreamMessage[]> {
  await session.send(lines.join('\n'), { otid: `message-${++messages}` })
  return Array.fromAsync(session.stream())
}

const rowsOf = (stream: StreamMessage[]) => {
  const transcript = createTranscript()
  for (const message of stream) {
    if (message.type === 'retry') transcript.reset()
    transcript.apply(message)
  }
  return transcript.rows()
}

test('what was streamed is what is listed, also after a retry', async () => {
  const { client, chat } = await start()
  const canUseTool = vi.fn<PermissionCallback>(async () => ({ behavior: 'allow' }))
  const session = client.resumeSession(chat, { permissionMode: 'standard', canUseTool })
  const stream = await say(
    session,
    '!retry 2 Overloaded',
    '!think It may rain.',
    '!say I look.',
    '!ask WebSearch {"query":"rain"} => Three hits',
    '!call Read {"file_path":"a"} =! No such file',
    '!say It rains: $result',
    '!usage 5000 20',
    '!notice <skill_content name="pdf tools">\\nRead it.\\n</skill_content>',
  )
  expect(stream.at(-1)).toMatchObject({ type: 'result', success: true, runIds: [expect.any(String)] })
  expect(stream.filter(({ type }) => type === 'retry')).toMatchObject([
    { attempt: 1, maxAttempts: 3 },
    { attempt: 2, maxAttempts: 3 },
  ])
  // The script uses two tools, but only the one under `!ask` reaches the callback; `!call` runs
  // without a question.
  expect(canUseTool).toHaveBeenCalledTimes(1)
  expect(canUseTool.mock.calls[0]!.slice(0, 2)).toEqual(['WebSearch', { query: 'rain' }])
  // The last event with a count holds the sum of both numbers in `!usage`: 5000 + 20 = 5020.
  const usage = stream.flatMap(message => (message.type === 'stream_event' ? (message.event.context_tokens ?? []) : []))
  expect(usage.at(-1)).toBe(5020)

  const rows = rowsOf(stream)
  // The first user row is the script itself, the last one the notice. The failed Read has a row
  // like any other call.
  expect(rows.map(({ kind }) => kind)).toEqual([
    'user',
    'reasoning',
    'assistant',
    'tool_call',
    'tool_call',
    'assistant',
    'user',
  ])
  // The script has to stay on one line for each command, so the notice writes its line breaks as a
  // backslash and an n. They arrive as real ones.
  expect(rows.at(-1)).toMatchObject({ text: '<skill_content name="pdf tools">\nRead it.\n</skill_content>' })
  const listed = createTranscript()
  listed.load((await client.conversations.listMessages(chat, { limit: 100, order: 'desc' })).messages)
  // Compares whole rows, with keys, ids and results, so a key that differed between stream and
  // history would show here.
  expect(listed.rows()).toEqual(rows)
})

test('a reply goes on without its socket, and its approval is asked again', async () => {
  const { client, chat, agentId } = await start()
  // Collects the `resolve` of each question, so that the test decides when and in which order they
  // are answered.
  const answers: ((answer: PermissionAnswer) => void)[] = []
  const canUseTool: PermissionCallback = () => new Promise(resolve => answers.push(resolve))
  const first = client.resumeSession(chat, { permissionMode: 'standard', canUseTool })
  const cutOff = await say(
    first,
    '!say One.',
    '!drop',
    '!pause 100',
    '!ask WebSearch {"query":"a"} => A',
    '!ask WebSearch {"query":"b"} => B',
    '!say Two: $results',
    '!ask WebSearch {"query":"c"} => C',
    '!say Three.',
  )
  // The stream ended because the socket was dropped, not because the reply was done; a result
  // would mean that the turn had finished.
  expect(cutOff.some(({ type }) => type === 'result')).toBe(false)
  await first.close()

  const second = client.resumeSession(chat, { permissionMode: 'standard', canUseTool })
  // The reply reaches its questions only after a pause, so recovering is tried until there is
  // something to recover.
  await eventually(async () => expect((await second.recoverPendingApprovals()).recovered).toBe(true))
  await eventually(() => expect(answers).toHaveLength(2))
  // Not awaited yet: the earlier reply still waits for its answers, and this stream can't end
  // before they are given below.
  const reply = say(second, '!say Next.')
  // The second question is answered first, which is why the text below has B before A.
  answers[1]!({ behavior: 'allow' })
  answers[0]!({ behavior: 'allow' })
  // The third question comes only after the text that needs both results, so it can't be answered
  // together with them.
  await eventually(() => expect(answers).toHaveLength(3))
  answers[2]!({ behavior: 'deny', message: 'Not this one.' })
  const stream = await reply
  // The earlier reply ends within this stream too, but its result is left out: only that of the
  // session's own message counts.
  expect(stream.filter(({ type }) => type === 'result')).toHaveLength(1)
  const texts = rowsOf(stream).flatMap(row => (row.kind === 'assistant' ? [row.text.replace('\n', ' ')] : []))
  // "One." is missing because it went to the first session before the drop. "Three." shows that a
  // refused tool doesn't end the reply.
  expect(texts).toEqual(['Two: B A', 'Three.', 'Next.'])
  expect(await client.agents.retrieve(agentId)).toMatchObject({ name: 'Wren' })
})

test('a stopped reply ends, and what is refused is told in words', async () => {
  const { client, agentId } = await start()
  const session = client.resumeSession(agentId, { permissionMode: 'strict' })
  // Sent without `say`, which would read to the end: this reply has to be stopped while it is
  // still running.
  await session.send('!say Wait.\n!silent', { otid: 'wait' })
  const stream = session.stream()
  // Each try takes one message from the stream, so whatever comes before the first piece of the
  // reply is skipped.
  await eventually(async () => expect((await stream.next()).value).toMatchObject({ type: 'assistant' }))
  await session.abort()
  const rest = await Array.fromAsync(stream)
  expect(rest.at(-1)).toMatchObject({ type: 'result', success: false })
  expect((await session.deviceStatus()).current_connection_id).toMatch(/^app-server-/)
  // The same session takes another message after the stop. Its failure is told twice, as an error
  // on the way and in the result at the end.
  const failed = await say(session, '!fail No credit left')
  expect(failed).toContainEqual(expect.objectContaining({ type: 'error', message: 'No credit left' }))
  expect(failed.at(-1)).toMatchObject({ type: 'result', success: false, error: 'No credit left' })

  await expect(client.createAgent({ name: 'X', model: 'no/model' })).rejects.toThrow('unknown model: no/model')
  await client.agents.delete(agentId)
  await expect(client.agents.retrieve(agentId)).rejects.toThrow('not found')
})

test('a tool of the application reports after its turn', async () => {
  const { client, chat } = await start()
  // Stays open until the turn is over, so the tool can't have finished before.
  const drawing = Promise.withResolvers<string>()
  const draw: ClientTool = {
    name: 'generate_image',
    label: 'Image',
    description: 'Draws',
    parameters: { type: 'object', properties: { prompt: { type: 'string' } } },
    execute: async (_id, args) => ({ content: [{ type: 'text', text: `${args?.prompt}: ${await drawing.promise}` }] }),
  }
  // The answer replaces the input that the model gave: the tool is called with "Cat", though the
  // script says "Dog".
  const canUseTool: PermissionCallback = async () => ({
    behavior: 'allow',
    updatedInput: { prompt: 'Cat', run_in_background: true },
  })
  const session = client.resumeSession(chat, { permissionMode: 'standard', tools: [draw], canUseTool })
  // Returns while `execute` still waits for the drawing, because the call runs in the background.
  // If it held up the turn, this line would never be passed.
  await say(session, '!call generate_image {"prompt":"Dog","run_in_background":true}', '!say On its way.')
  drawing.resolve('Image saved as: /cat.png')
  await eventually(async () => {
    // The result comes as a message of its own after the turn, so it is looked for in the newest
    // one. Until then the expectation fails and is tried again.
    const { messages } = await client.conversations.listMessages(chat, { limit: 1, order: 'desc' })
    expect(messages[0]!.content).toContain('<result>Cat: Image saved as: /cat.png</result>')
  })
  await session.close()
})

test('a query gives its answer as data, in a conversation that no list shows', async () => {
  const { client, agentId, chat } = await start()
  const outputSchema = { type: 'object', properties: { decisions: { type: 'array' } }, required: ['decisions'] }
  const run = async (prompt: string) => {
    const about = { name: 'Check', parentAgentId: agentId, systemPrompt: 'Decide.', model: 'built-in/companion' }
    const query = client.query({ ...about, prompt, outputSchema })
    // There is no conversation yet right after the call; its id is read below, once the stream has
    // been read to the end.
    expect(query.conversationId()).toBeUndefined()
    const messages = await Array.fromAsync(query.stream)
    await query.close()
    const { summary, agent_id } = await client.conversations.retrieve(query.conversationId()!)
    expect([summary, agent_id]).toEqual(['Check', agentId])
    return messages.at(-1)
  }
  const answered = { type: 'result', success: true, structuredOutput: { decisions: [] } }
  // The answer stands in a code fence and is still read as JSON. `toEqual` also makes sure that
  // the result carries nothing else.
  expect(await run('!say ```json\\n{"decisions": []}\\n```')).toEqual(answered)
  const refused = { type: 'result', success: false }
  // Valid JSON, but without the required `decisions`, so it is refused by the schema and not by
  // the parser.
  expect(await run('!say {"decided": []}')).toMatchObject({ ...refused, errorCode: 'invalid_output' })
  expect(await run('!fail No credit left')).toMatchObject({ ...refused, error: 'No credit left' })
  // Three queries have run by now, each in a conversation that could be retrieved by its id, and
  // yet the list has only the chat from the start, even with archived ones included.
  expect((await client.conversations.list({ agentId, archiveStatus: 'all' })).map(({ id }) => id)).toEqual([chat])
})

test("a session's limits hold for its own turns, and leave the chat as it was", async () => {
  const { client, agentId, chat, runtime } = await start()
  const limited = client.resumeSession(chat, { permissionMode: 'strict', allowedTools: [], tools: [] })
  const script = '!call Memory {}\n!say Done.'
  // Row 0 is the script as the user's message, row 1 the call.
  expect(rowsOf(await say(limited, script))[1]).toMatchObject({ toolName: 'Memory', result: { isError: true } })
  // The session is strict, but the chat itself still reports the standard mode.
  expect(await limited.deviceStatus()).toMatchObject({ current_permission_mode: 'standard' })
  await limited.close()

  // Due at once through `scheduled_for`; the cron line alone would mean midnight on the first of
  // January.
  const schedule = {
    name: 'Look',
    description: '',
    cron: '0 0 1 1 *',
    timezone: 'UTC',
    recurring: false,
    scheduled_for: new Date().toISOString(),
  }
  const other = await runtime.connect()
  // The same script in the same chat, but begun by the schedule and not by the limited session.
  await other.request('cron_add', { ...schedule, agent_id: agentId, conversation_id: chat, prompt: script })
  const results = async () => {
    const { messages } = await client.conversations.listMessages(chat, { limit: 100, order: 'asc' })
    return messages.filter(message => message.message_type === 'tool_return_message').map(({ status }) => status)
  }
  // Oldest first: the limited session's call failed, the scheduled one went through. Polled, since
  // nothing here waits for the scheduled turn.
  await expect.poll(results).toEqual(['error', 'success'])
})

test('a turn runs on a computer of the account while another session watches', async () => {
  const cloud = await startCloud()
  onTestFinished(() => cloud.close())
  const apiKey = cloud.createApiKey()
  const client = createAgentClient({ backend: 'cloud', apiKey, baseUrl: cloud.apiUrl })
  onTestFinished(() => client.close())
  const env = { LETTA_API_KEY: apiKey, LETTA_BASE_URL: cloud.apiUrl, LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID: 'desk-0001' }
  startProgram(temporaryFolder(), ['server', '--computer-name', 'Desk', '--lifecycle-output', 'jsonl'], env)
  // The program was only just started; its computer can be resolved once it has registered with
  // the cloud.
  const connectionId = await eventually(() => client.computers.resolve('desk-0001'))
  expect((await client.computers.list({ limit: 100, onlineOnly: false })).connections).toMatchObject([
    { deviceId: 'desk-0001', name: 'Desk', status: 'online', connectionId },
  ])

  const agentId = await client.createAgent({ name: 'Wren', model: 'built-in/companion' })
  const computer = { connectionId }
  const observer = client.resumeSession(agentId, { computer, canUseTool: async () => ({ behavior: 'allow' }) })
  // Has to be ready before the owner sends, or it could miss the beginning and its rows would
  // differ from the owner's.
  await observer.ready()
  const statuses: unknown[] = []
  observer.onDeviceStatus(({ current_connection_id }) => statuses.push(current_connection_id))
  // The owner leaves the question to whoever watches.
  const owner = client.resumeSession(agentId, { computer, tools: [], canUseTool: async () => undefined })
  const stream = await say(owner, '!think Hm.', '!ask WebSearch {"query":"a"} => A', '!say Found $result')
  expect(stream.at(-1)).toMatchObject({ type: 'result', success: true })
  const watched: StreamMessage[] = []
  for await (const message of observer.stream()) {
    watched.push(message)
    // The observer sent nothing, so no result ends its stream by itself. Without the break the
    // loop would wait for more.
    if (message.type === 'result') break
  }
  // Rows are compared and not messages: what matters is that both see the same chat, not that each
  // got the same events.
  expect(rowsOf(watched)).toEqual(rowsOf(stream))
  expect(statuses).toContain(connectionId)
  await Promise.all([observer.close(), owner.close()])

  // Full permissions are for what their session began: a change of the mode doesn't reach the computer afterwards.
  const asked = vi.fn<PermissionCallback>(async () => ({ behavior: 'deny', message: 'No.' }))
  const run = async (from: typeof client, mode?: 'unrestricted') => {
    const session = from.resumeSession(agentId, { computer, tools: [], canUseTool: asked })
    // Set before the message leaves, so that it holds for the turn that follows.
    if (mode) await session.setPermissionMode(mode)
    await say(session, '!call Bash {"command":"true"}', '!say Done.')
    await session.close()
  }
  await run(client, 'unrestricted')
  expect(asked).not.toHaveBeenCalled()
  // A second client with the same key and agent. It sets no mode, so it would go unasked only if
  // the first one's full permissions had stayed behind.
  const website = createAgentClient({ backend: 'cloud', apiKey, baseUrl: cloud.apiUrl })
  onTestFinished(() => website.close())
  await run(website)
  // The first run added no call, so this one question comes from the second client.
  expect(asked).toHaveBeenCalledOnce()
})
