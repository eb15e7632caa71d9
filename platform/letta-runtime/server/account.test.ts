// Agents of an account: this runtime runs their turns, asked directly or as a listening computer.
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { callerOf } from '../../cloud/fixture/caller.ts'
import { startCloud } from '../../cloud/index.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { listOf, playProvider } from '../models/fixture/played-provider.ts'
import { says } from '../models/fixture/wire-formats.ts'
import type { Json } from '../protocol/frames.ts'
import { start, TestClient, TestServer, textOf } from '../server.fixture.ts'

/**
 * Closes the account once, whether a test does so midway or leaves it to the finish: `open` turns
 * a later call into nothing. This `close` stands after the spread and so replaces the cloud's own.
 */
async function account(options: Parameters<typeof startCloud>[0] = {}) {
  const cloud = await startCloud(options)
  let open = true
  const close = async () => {
    if (open) await cloud.close()
    open = false
  }
  onTestFinished(close)
  return { ...cloud, close }
}

test('turns of an account’s agent run here, with the sign-in handed over', async () => {
  const cloud = await account()
  // No API key is given here, so the token can only come over the message channel that `start`
  // opens with 'ipc'.
  const env = { LETTA_BASE_URL: cloud.apiUrl, LETTA_DESKTOP_CREDENTIALS_IPC: '1' }
  const token = cloud.createApiKey()
  const server = await TestServer.start({
    backend: 'api',
    env,
    // Has to listen before the address is printed, since the program asks for its token as it
    // starts. It may ask more than once, and gets the same key each time.
    spawned: child =>
      child.on('message', message => {
        if ((message as Json).type === 'desktop_credentials_ready')
          child.send({ type: 'desktop_credentials', accessToken: token })
      }),
  })
  const client = await server.connect()
  expect((await client.request('server_info')).backend).toBe('api')
  const chat = await client.newChat()
  // The second line of the message streams back what the tool returned, so the expected text shows
  // that the call ran. 'sent' is the otid, which the history must still carry below.
  expect(
    textOf(
      await client.say(
        chat,
        '!call memory_insert {"path":"facts.md","text":"- Tea","description":"Facts"}\n!say $result',
        'sent',
      ),
    ),
  ).toBe('Saved facts.md.')
  const listed = await client.history(chat)
  expect(listed.map(({ message_type }: Json) => message_type)).toContain('tool_return_message')
  expect(listed.find(({ message_type }: Json) => message_type === 'user_message').otid).toBe('sent')
  const { entries } = await client.request('list_memory', { agent_id: chat.agent_id, include_references: true })
  expect(entries).toContainEqual(expect.objectContaining({ relative_path: 'facts.md' }))
})

test('a chat goes on at a computer that was just started with the model chosen at another one, and knows that files may lie there', async () => {
  const cloud = await account()
  const call = callerOf(cloud)
  const { url, chats } = await playProvider({ '/models': listOf('large'), '/chat/completions': () => says('Hello.') })
  await call('POST /v1/providers', { name: 'own', provider_type: 'openai', api_key: 'key', base_url: url })
  const agent_id = (await call('POST /v1/agents', { name: 'Wren', model: 'built-in/companion' })).body.id
  const env = { LETTA_BASE_URL: cloud.apiUrl, LETTA_API_KEY: cloud.createApiKey() }
  const client = await (await TestServer.start({ backend: 'api', env })).connect()
  const chat = { agent_id, conversation_id: 'default' }
  // `own` is the provider registered above and `large` the model it lists. The choice is then read
  // back from the account, not from this server, because another computer would find it there.
  await client.open(chat, { execution_settings: { model: 'own/large' } })
  expect((await call(`GET /v1/agents/${agent_id}`)).body.model).toBe('own/large')
  await client.say(chat, 'Add tea to my list')
  expect(chats()[0]!.text).toContain('isn’t here, it may lie there')
})

test('a listening computer is online, serves a session through the account, and comes back after a cut', async () => {
  const folder = temporaryFolder()
  // The folder is named so that the second account, started after the cut, takes up the same data.
  const cloud = await account({ folder })
  const env = {
    LETTA_BASE_URL: cloud.apiUrl,
    LETTA_API_KEY: cloud.createApiKey(),
    LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID: 'device-of-wren',
  }
  const listener = start(
    temporaryFolder(),
    ['server', '--computer-name', 'The desk', '--lifecycle-output', 'jsonl'],
    env,
  )
  const states: string[] = []
  createInterface({ input: listener.stdout! }).on('line', line => states.push(JSON.parse(line).state))
  await expect.poll(() => states).toEqual(['connected'])

  const headers = { Authorization: `Bearer ${env.LETTA_API_KEY}` }
  const computer = async () =>
    await (await fetch(`${cloud.apiUrl}/v1/environments/devices/device-of-wren`, { headers })).json()
  const { status, connectionId } = await computer()
  expect(status).toBe('online')
  const socket = new WebSocket(`${cloud.apiUrl.replace('http', 'ws')}/v1/environments/${connectionId}/session`, {
    headers,
  })
  await new Promise(open => socket.on('open', open))
  const client = new TestClient(socket)
  const chat = await client.newChat()
  await client.request('sync', { runtime: chat, recover_approvals: false, force_device_status: true })
  // Several of these frames may have come by now; the last one holds the present state.
  const device = client.frames.findLast(({ type }) => type === 'update_device_status')!.device_status
  expect(device).toMatchObject({ current_connection_id: connectionId })
  expect(textOf(await client.say(chat, '!say From the desk.'))).toBe('From the desk.')
  // The listener prints a state only when it changes, so a whole turn adds just `working` and
  // `idle`.
  await expect.poll(() => states).toEqual(['connected', 'working', 'idle'])

  // Not awaited, because the turn must still be running when the connection is cut. Its end won't
  // reach this client, so `say` fails at last, and the empty catch keeps that from being an
  // unhandled rejection.
  client.say(chat, '!silent').catch(() => {})
  await expect.poll(() => states.at(-1)).toBe('working')
  await cloud.close()
  await expect.poll(() => states.at(-1)).toBe('reconnecting')
  // The listener keeps calling the address in its environment, so the port must be the same. It
  // tries after 1 second, then 2, then 4, up to 30.
  await account({ folder, port: Number(new URL(cloud.apiUrl).port) })
  // `working` rather than `connected`: the turn outlived the cut, and on registering again the
  // listener tells whether work is going on.
  await expect.poll(() => states.at(-1)).toBe('working')
})
