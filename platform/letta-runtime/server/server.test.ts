/*
 * Checks the runtime from outside, through frames on its socket, the output and exit codes of its
 * commands, and the files in its home folder. Most tests start a server in a home folder and drive
 * it with a client; some run a second command on the same folder, to show that separate processes
 * see the same data. Replies are scripted by the message itself, through lines that begin with
 * `!think` or `!say`. The last test works with bare process ids instead, because what it starts
 * must outlive its starter.
 */
import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { type AddressInfo, createServer } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../eventually.fixture.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { program, start, TestServer, textOf } from '../server.fixture.ts'
import { answered, openStore, said } from '../store/store.fixture.ts'

test('a chat is answered, and everything is there again after a restart', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  expect(await client.request('server_info')).toMatchObject({
    protocol_version: 1,
    letta_code_version: '0.34.36',
    backend: 'local',
  })
  const chat = await client.newChat()
  // The `!think` line comes back as reasoning and the `!say` line as the answer. The last argument
  // returns as the `otid` of the stored user message, which is checked below.
  const frames = await client.say(chat, 'Hello!\n!think Somebody greets me.\n!say Good morning, Ana.', 'first')
  expect(textOf(frames)).toBe('Good morning, Ana.')
  expect(textOf(frames, 'reasoning_message')).toBe('Somebody greets me.')
  const statuses = frames
    .filter(({ type }) => type === 'update_loop_status')
    .map(frame => (frame.loop_status as { status: string }).status)
  expect(statuses.at(0)).toBe('SENDING_API_REQUEST')
  expect(statuses.at(-1)).toBe('WAITING_ON_INPUT')
  // While it thinks, nothing is written yet.
  const writes = frames.findIndex(
    frame => (frame.loop_status as { status?: string })?.status === 'PROCESSING_API_RESPONSE',
  )
  // Cuts the frames at the first sign of writing: the whole thought must have arrived before it.
  expect(textOf(frames.slice(0, writes), 'reasoning_message')).toBe('Somebody greets me.')

  const listed = await client.history(chat)
  expect(listed.map(({ message_type }: { message_type: string }) => message_type)).toEqual([
    'user_message',
    'reasoning_message',
    'assistant_message',
  ])
  expect(listed[0].otid).toBe('first')
  // Frames without a delta add nothing. The ids in the stored history must be among those
  // streamed, so that a client can match the two.
  const streamed = frames.flatMap(({ delta }) => (delta ? [(delta as { id: string }).id] : []))
  for (const { id } of listed) expect(streamed).toContain(id)

  const began = Date.now()
  await server.end()
  expect(Date.now() - began).toBeLessThan(2_000)
  // The same home folder with a new server: the history has to come from what was stored, and be
  // equal in full.
  const again = await TestServer.start({ home: server.home })
  expect(await (await again.connect()).history(chat)).toEqual(listed)
})

test('a socket without the token is refused; an unknown request is answered', async () => {
  const server = await TestServer.start()
  // The refusal comes at the upgrade, before there is a WebSocket, so connecting itself fails.
  await expect(server.connect('wrong')).rejects.toThrow('401')
  const client = await server.connect()
  expect(await client.ask('make_coffee')).toMatchObject({
    success: false,
    error: expect.stringContaining('make_coffee'),
  })
})

test('a chat that nobody has opened is idle, and asking writes nothing', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  // No agent with this id was created in the fresh home. The answer must still begin with an idle
  // status and an empty queue, in that order.
  const runtime = { agent_id: 'agent-local-none', conversation_id: 'default' }
  await client.request('sync', { runtime, recover_approvals: false, resume_interrupted_turn: false })
  expect(client.frames.slice(0, 2)).toEqual([
    {
      type: 'update_loop_status',
      runtime,
      loop_status: { status: 'WAITING_ON_INPUT', active_run_ids: [], executing_tool_call_ids: [] },
    },
    { type: 'update_queue', runtime, queue: [] },
  ])
  // The missing folder shows that the question alone created no conversation on disk.
  expect(existsSync(join(server.home, '.letta', 'lc-local-backend', 'conversations'))).toBe(false)
})

/** What the search prints. */
async function searched(home: string, agentId: string, query: string): Promise<string> {
  const options = ['--query', query, '--agent', agentId, '--limit', '30']
  const search = start(home, ['--backend', 'local', 'messages', 'search', ...options])
  let output = ''
  search.stdout!.on('data', data => {
    output += data
  })
  // Code 0 and no signal: the command ended by itself and without an error.
  expect(await once(search, 'exit')).toEqual([0, null])
  return output
}

test('the search finds what was said, from a process of its own', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'iVBORw0KGgo=' } }
  await client.say(chat, [{ type: 'text', text: 'Is this the boathouse?\n!say In the boathouse.' }, picture])
  // The server is still running here, so the search has to find what is already on disk, without
  // waiting for a clean end.
  const output = await searched(server.home, chat.agent_id, 'boathouse')
  expect(JSON.parse(output)).toContainEqual(
    expect.objectContaining({ message_type: 'assistant_message', content: 'In the boathouse.' }),
  )
  // Whoever reads this takes no more than 20 MB.
  expect(output).toContain('Is this the boathouse?')
  // The beginning of the picture's data stands for all of it: the text beside a picture is
  // printed, the picture is not.
  expect(output).not.toContain('iVBOR')
})

test('what was said is found also where only the thoughts about it have the very word', async () => {
  const home = temporaryFolder()
  const store = openStore(join(home, '.letta'))
  const { id } = await store.createAgent({ name: 'Ana' })
  // Forty thoughts contain "sailing", while the message only has "sailed". As `searched` asks for
  // at most 30 results, the thoughts alone could fill them; the message must come first all the
  // same.
  const thoughts = Array.from({ length: 40 }, (_, index) =>
    answered(`t${index}`, [{ type: 'thinking', thinking: 'They went sailing.' }]),
  )
  await store.appendMessages({ agent_id: id, conversation_id: 'default' }, [said('m', 'We sailed'), ...thoughts])
  expect(JSON.parse(await searched(home, id, 'sailing'))[0]).toMatchObject({ content: 'We sailed' })
})

test('a sign-in shows a link and a code, and its connection is there for the running server', async () => {
  const home = temporaryFolder()
  const server = await TestServer.start({ home })
  const client = await server.connect()
  const signIn = start(home, ['--backend', 'local', 'connect', 'codex', '--method', 'device-code'], {
    SIGN_IN_PLAY: 'endless',
  })
  let output = ''
  // Output comes in pieces of any size, so both patterns are tried on all that has been gathered
  // so far. Nothing is posted until the link and the code are both there.
  signIn.stdout!.on('data', async data => {
    output += data
    const link = /https?:\/\/\S+/.exec(output)?.[0]
    const code = /enter code: (\S+)/.exec(output)?.[1]
    if (link && code) await fetch(link, { method: 'POST', body: new URLSearchParams({ code }) }).catch(() => {})
  })
  expect(await once(signIn, 'exit')).toEqual([0, null])
  // This server started before the sign-in, so it has to notice a connection that another process
  // saved.
  const { providers } = await client.request('list_connect_providers', { target: 'local' })
  expect(providers.find(({ id }: { id: string }) => id === 'openai-codex-oauth').connected_providers).toEqual([
    { is_connected: true, provider_name: 'chatgpt-plus-pro', auth_type: 'oauth' },
  ])
  // Goes one step further than the listing: `planOf` must find the new connection by its `oauth`
  // type and get figures for it.
  const { usage } = await client.request('chatgpt_usage_read', { target: 'local', force_refresh: true })
  expect(usage).toMatchObject({ providerName: 'chatgpt-plus-pro', limitReached: false })
})

test('what was started by a killed program ends by itself, but for a server on an address of its own', async () => {
  // Runs a short-lived starter that launches the program and then kills itself with SIGKILL, so it
  // can't tidy up. `detached` gives the child a process group of its own, and the pid is written
  // synchronously so that it is out before the kill. `spawnSync` returns that pid as the starter's
  // only output.
  const startAndDie = (...args: string[]) => {
    const home = JSON.stringify(temporaryFolder())
    // The starter tells what it started, and is killed once that has said all it had to say.
    const starter = `
      const { spawn } = require('node:child_process')
      const child = spawn(process.execPath, ${JSON.stringify([program, ...args])}, {
        env: { PATH: process.env.PATH, HOME: ${home}, BUILT_IN_SCRIPTS: '1' },
        stdio: 'pipe',
        detached: true,
      })
      require('node:fs').writeSync(1, String(child.pid))
      child.stdout.on('data', data => /Listening|enter code/.test(data) && process.kill(process.pid, 'SIGKILL'))`
    return Number(spawnSync(process.execPath, ['-e', starter], { encoding: 'utf8' }).stdout)
  }
  // Nobody may have taken note of an end yet.
  const runs = (pid: number) =>
    /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`], { encoding: 'utf8' }).stdout)
  // Listening on port 0 makes the system pick a free port, which is released at once for the
  // server below. It needs a number other than 0, since `runServer` calls `endWhenLeftAlone` just
  // for port 0.
  const taken = createServer().listen(0, '127.0.0.1')
  await once(taken, 'listening')
  const { port } = taken.address() as AddressInfo
  taken.close()
  const known = startAndDie('server', '--listen', `ws://127.0.0.1:${port}`)
  const left = [startAndDie('server', '--listen', 'ws://127.0.0.1:0'), startAndDie('connect', 'codex')]
  // Runs after a failed check as well, so no process is left behind. Filtering first matters
  // because `process.kill` throws for a pid that is gone.
  onTestFinished(() => void [known, ...left].filter(runs).map(pid => process.kill(pid, 'SIGKILL')))
  await eventually(() => expect(left.filter(runs)).toEqual([]))
  // Checked only after the other two have ended, so this server had at least as long to end and
  // did not.
  expect(runs(known)).toBe(true)
})
