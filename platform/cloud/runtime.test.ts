// The real runtime program on an account: its agents live here, and it runs their turns.

import { join } from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { eventually } from '../eventually.fixture.ts'
import { type TestClient, TestServer, textOf } from '../letta-runtime/server.fixture.ts'
import { callerOf } from './fixture/caller.ts'
import { type Cloud, startCloud } from './index.ts'

let cloud: Cloud
let call: ReturnType<typeof callerOf>
let server: TestServer
let client: TestClient

/**
 * Makes a new API key of the current cloud at each call, so a second runtime can join the same
 * cloud. `home` is passed on only when a test brings a stopped runtime back in its old folder.
 */
const start = (home?: string) => {
  const env = { LETTA_BASE_URL: cloud.apiUrl, LETTA_API_KEY: cloud.createApiKey() }
  return TestServer.start({ backend: 'api', env, ...(home && { home }) })
}

// The cloud comes first, since `start` reads its address and key. Its closing is registered at
// once, so it is closed even when the runtime fails to start.
beforeEach(async () => {
  cloud = await startCloud()
  onTestFinished(() => cloud.close())
  call = callerOf(cloud)
  server = await start()
  client = await server.connect()
})

test('a companion of the account chats in this runtime, and the account has every word', async () => {
  const chat = await client.newChat()
  const status = async () =>
    (await call(`GET /v1/agents/${chat.agent_id}/runtime-status?conversation_ids=default`)).body.statuses[0]
  // The forced device status carries this connection's id, which the account must later name as
  // the one that runs the chat.
  client.send('sync', { runtime: chat, recover_approvals: false, force_device_status: true })
  const { device_status } = await client.frame(frame => frame.type === 'update_device_status')
  const { current_connection_id } = device_status as { current_connection_id: string }

  // Not awaited yet: the lines script the reply, and the pause holds the turn open so that the
  // account can be asked while it still runs.
  const busy = client.say(chat, '!think Hm.\n!say Hello there.\n!pause 300', 'otid-1')
  await client.frame(frame => frame.type === 'input_response')
  expect(await status()).toMatchObject({
    state: 'RUNNING',
    active_run_ids: [expect.any(String)],
    active_harness: { connection_id: current_connection_id },
  })
  // Only now is the turn awaited to its end, after which the account must show the conversation as
  // idle.
  const frames = await busy
  expect(textOf(frames)).toBe('Hello there.')
  expect(await status()).toMatchObject({ state: 'IDLE', active_run_ids: [] })

  const listed = (await call(`GET /v1/agents/${chat.agent_id}/messages?order=asc`)).body
  expect(listed).toMatchObject([
    { message_type: 'system_message' },
    { message_type: 'user_message', otid: 'otid-1' },
    { message_type: 'reasoning_message', reasoning: 'Hm.' },
    { message_type: 'assistant_message', content: 'Hello there.' },
  ])
  const deltas = frames.flatMap(({ delta }) => (delta ? [delta as { id: string; message_type: string }] : []))
  const streamed = deltas.filter(delta => delta.message_type !== 'usage_statistics').map(delta => delta.id)
  // The ids streamed are just those of the user message and the reasoning, so the spoken text must
  // have come under the same id as the reasoning. That is why the list has four entries but the
  // agent has three `message_ids`: system, user and one reply shown in two parts.
  expect(new Set(streamed)).toEqual(new Set([listed[1].id, listed[2].id]))
  expect(await client.history(chat)).toEqual(listed)
  expect((await call(`GET /v1/agents/${chat.agent_id}`)).body.message_ids).toHaveLength(3)
})

test('a chat whose runtime was killed is free as soon as that is back, with what was said', async () => {
  const chat = await client.newChat()
  const status = async () =>
    (await call(`GET /v1/agents/${chat.agent_id}/runtime-status?conversation_ids=default`)).body.statuses[0]
  // The reply says one word and then falls silent, so the turn is still open when the process is
  // killed.
  client.send('input', { runtime: chat, payload: { kind: 'message', content: '!say Half\n!silent', otid: 'cut off' } })
  await client.frame(({ delta }) => (delta as { content?: string })?.content === 'Half')
  // SIGKILL leaves the runtime no chance to report its end, so the account goes on showing RUNNING
  // until the lease of 60 seconds lapses or somebody reports anew.
  await server.end('SIGKILL')
  expect(await status()).toMatchObject({ state: 'RUNNING' })
  // The same home folder is used again, so this is the killed runtime coming back and not a
  // stranger to the chat.
  const next = await (await start(server.home)).connect()
  await eventually(async () => expect(await status()).toMatchObject({ state: 'IDLE', active_run_ids: [] }))
  // The half reply is there too when the runtime had the time to note it.
  const said = (await next.history(chat)).filter(
    ({ content }: { content?: unknown }) => !`${content}`.startsWith('Half'),
  )
  // With a possible half reply filtered out, the user's message must be the last thing said.
  expect(said.at(-1)).toMatchObject({ message_type: 'user_message', otid: 'cut off' })
})

test('a reply is kept although the account was out of reach when it ended', async () => {
  const chat = await client.newChat()
  const reply = client.say(chat, '!say Hello.\n!pause 200')
  await client.frame(({ delta }) => (delta as { content?: string })?.content === 'Hello.')
  // The failure is planned once the text has streamed but before the turn ends; the pause in the
  // script leaves time for that. The turn must still report success, and the history must hold the
  // reply.
  cloud.fail('POST /v1/conversations/*/messages', { status: 503 }, 4)
  expect((await reply).at(-1)).toMatchObject({ success: true })
  expect((await client.history(chat)).at(-1)).toMatchObject({ content: 'Hello.' })
})

test('what a companion learns on one computer it knows on another', async () => {
  const chat = await client.newChat({ mode: 'unrestricted' })
  await client.say(chat, 'Remember that my sister is called Ana')
  // The first runtime is ended before the second starts. The second gets no home folder from the
  // first, so what it knows of Ana has to come through the account.
  await server.end()
  const other = await (await start()).connect()
  await other.open(chat, { mode: 'unrestricted' })
  expect(textOf(await other.say(chat, 'What is my sister called?'))).toContain('Ana')
  expect((await other.history(chat))[1]).toMatchObject({ content: 'Remember that my sister is called Ana' })
})

test('a message to a chat that nobody runs gets its answer from a sandbox', async () => {
  const command = [process.execPath, join(import.meta.dirname, '../letta-runtime/main.ts')]
  // A cloud of its own, with a command for starting sandboxes. The runtime from `beforeEach` is
  // connected to the other cloud and so can't be the one that answers.
  const lending = await startCloud({ sandboxCommand: command })
  onTestFinished(() => lending.close())
  const ask = callerOf(lending)
  const agent_id = (await ask('POST /v1/agents', { name: 'Fern', model: 'built-in/companion' })).body.id
  const messages = [{ role: 'user', content: [{ type: 'text', text: 'Remember that tea is at five' }] }]
  const delivery = { agent_id, client_message_id: 'mine', messages }
  const { super_run_id } = (await ask('POST /v1/conversations/default/messages/enqueue', delivery)).body
  const superRun = async () => (await ask(`GET /v1/agents/${agent_id}/super-runs/${super_run_id}`)).body
  // Polls until the run has left RUN, whatever comes next, and checks the outcome afterwards. A
  // failed run thus shows its real status at once instead of using up the waiting time.
  await eventually(async () => expect((await superRun()).status).not.toBe('RUN'))
  expect(await superRun()).toMatchObject({ status: 'COM' })
  const listed = (await ask(`GET /v1/agents/${agent_id}/messages?order=asc`)).body
  // The sender's `client_message_id` comes back as the `otid` of the stored message.
  expect(listed[1]).toMatchObject({ message_type: 'user_message', otid: 'mine' })
  expect(listed.at(-1)).toMatchObject({ message_type: 'assistant_message' })
})
