/*
 * Runs slash commands against a started server and checks the reply together with the frames that
 * reached the client meanwhile. Each test starts its own server and chat, so no chat or memory
 * carries over between them. Messages script the companion: a line with "!say" gives its words, a
 * line with "!call" a tool call with JSON arguments. The frames show whether a command left the
 * chat idle or began a turn; memory, mods and providers are then checked through further requests
 * or the files on disk.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startModelServer } from '../../model-server.fixture.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import type { Json, Scope } from '../protocol/frames.ts'
import { type TestClient, TestServer, textOf } from '../server.fixture.ts'

/**
 * Remembers how many frames there were before the request, so that `frames` holds just what came
 * from then until the reply was handled. What a turn sends later is not in it and has to be
 * awaited separately.
 */
async function run(client: TestClient, runtime: Scope, command_id: string, args?: string) {
  const from = client.frames.length
  // Without arguments, or with an empty string, the spread adds nothing and the request has no
  // `args` key; the server then takes them as ''.
  const reply = await client.ask('execute_command', { command_id, runtime, ...(args && { args }) })
  return { reply, frames: client.frames.slice(from) }
}

/**
 * True for a frame that shows a turn: its end, or a loop status other than waiting for input.
 * Frames without a loop status give undefined and don't count.
 */
const isBusy = (frame: Json) => {
  const status = (frame.loop_status as Json)?.status
  return frame.type === 'turn_finished' || (status !== undefined && status !== 'WAITING_ON_INPUT')
}

test('doctor has the companion answer, and is busy before its end is told', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const { reply, frames } = await run(client, chat, 'doctor', 'names')
  expect(reply).toMatchObject({ success: true, output: 'Running /doctor...' })
  const end = frames.findIndex(({ delta }) => (delta as Json)?.message_type === 'slash_command_end')
  // `input` is the command as it would be typed, id and arguments joined by a space, and `output`
  // is the same text as in the reply.
  expect(frames[end]!.delta).toMatchObject({
    command_id: 'doctor',
    input: '/doctor names',
    output: 'Running /doctor...',
    success: true,
  })
  expect(frames.findIndex(isBusy)).toBeLessThan(end)
  // The reply comes once the turn has been taken, not when it is over, so its end is awaited here.
  await client.frame(({ type }) => type === 'turn_finished')
})

test('compact makes one summary and leaves the chat idle; what was said can still be found', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  // An empty chat is no failure: the command ends with this sentence as its ordinary output.
  expect((await run(client, chat, 'compact')).reply.output).toBe('There is nothing to summarise yet.')
  await client.say(chat, `The kayak is blue. ${'x'.repeat(12_000)}\n!say Noted.`)
  const { reply, frames } = await run(client, chat, 'compact')
  expect(reply.success).toBe(true)
  // Compaction works on the chat without a turn, so no frame may show the loop as busy.
  expect(frames.filter(isBusy)).toEqual([])
  const listed = await client.history(chat)
  expect(listed.map(({ message_type }: Json) => message_type)).toEqual(['summary_message'])
  await client.say(chat, '!say Go on.')
  // What is said afterwards is listed behind the summary, which stays the first entry.
  expect((await client.history(chat)).map(({ message_type }: Json) => message_type)).toEqual([
    'summary_message',
    'user_message',
    'assistant_message',
  ])
})

test('of two changes to a memory file at once both stay', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const insert = (text: string) =>
    `!call memory_insert ${JSON.stringify({ path: 'boats.md', text, description: 'Boats' })}`
  // One message holds three calls that write to the same file. If each read the file before the
  // others had written it, the last would overwrite their lines; so all three boats are looked for
  // afterwards.
  await client.say(chat, [insert('- Early'), insert('- Late'), insert('- Night'), '!say Kept.'].join('\n'))
  const { content } = await client.request('read_memory_file', { agent_id: chat.agent_id, path: 'boats.md' })
  for (const boat of ['Early', 'Late', 'Night']) expect(content).toContain(boat)
})

test('a dream keeps what matters in the memory, beside an idle chat', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  expect((await run(client, chat, 'dream')).reply.output).toBe('There is nothing to reflect on yet.')
  await client.say(chat, 'I moved to Graz.\n!say Congratulations!')
  const kept = JSON.stringify({
    path: 'person.md',
    text: '- Lives in Graz',
    description: 'The person',
    reason: 'They moved',
  })
  // The instruction is itself a scripted call, so the dream makes exactly this memory entry. Its
  // `reason` comes back below as the end of the commit message.
  const { reply, frames } = await run(client, chat, 'dream', `--instruction !call memory_insert ${kept}`)
  expect(reply.success).toBe(true)
  expect(frames.filter(isBusy)).toEqual([])
  const { commits } = await client.request('memory_history', { agent_id: chat.agent_id, limit: 3 })
  expect(commits[0].message).toBe('merge(reflection): They moved')
})

test('mods bring commands and tools after a reload, and a broken one is reported', async () => {
  const home = temporaryFolder()
  const folder = join(home, '.letta', 'mods')
  const server = await TestServer.start({ home })
  const client = await server.connect()
  let log = ''
  // The mod's "tool.end" handler writes with console.error, which ends up in the server's stderr.
  // Collecting starts early so that nothing is missed.
  server.child.stderr!.on('data', data => {
    log += data
  })
  const chat = await client.newChat()
  mkdirSync(folder, { recursive: true })
  writeFileSync(
    join(folder, 'dice.tsx'),
    `export default (mod: any) => {
      mod.command({ id: 'roll', description: 'Rolls dice', args: '[sides]', run: ({ args }: { args: string }) => 'Rolled ' + args })
      mod.command({ id: 'tell', run: () => ({ prompt: '!say A story.' }) })
      mod.command({ id: 'sides', run: () => ({ sides: 6 }) })
      mod.tool({ name: 'double', description: 'Doubles', parameters: { type: 'object' }, run: (input: { n: number }) => String(input.n * 2) })
      mod.on('tool.end', (event: any) => console.error('told of ' + event.tool))
      mod.permission(({ tool }: { tool: string }) => (tool === 'double' ? 'allow' : tool === 'LS' ? 'deny' : undefined))
    }`,
  )
  // A default export that is not a function: this file is the one problem that the reload counts
  // and the diagnostics name.
  writeFileSync(join(folder, 'broken.js'), 'export default 3')
  // The files are there, but the server started before them, so /roll is unknown until the reload.
  expect((await run(client, chat, 'roll')).reply).toMatchObject({
    success: false,
    output: 'There is no command /roll.',
  })
  const reload = await run(client, chat, 'reload')
  // The three commands are roll, tell and sides, all from dice.tsx.
  expect(reload.reply.output).toBe('2 mods loaded, 3 commands. 1 problem: see the mods’ diagnostics.')
  expect(reload.frames.filter(isBusy)).toEqual([])

  await client.request('sync', { runtime: chat, recover_approvals: false, force_device_status: true })
  // Takes the latest status, since an earlier one may date from before the reload.
  const status = client.frames.findLast(({ type }) => type === 'update_device_status')!.device_status as Json
  const rolls = { id: 'roll', description: 'Rolls dice', args: '[sides]' }
  // A command that gives neither description nor arguments is listed by its id alone.
  expect(status.mod_commands).toEqual([rolls, { id: 'tell' }, { id: 'sides' }])
  expect(status.current_available_skills).toContainEqual(expect.objectContaining({ source: 'bundled' }))
  const { report } = JSON.parse(readFileSync(join(folder, 'diagnostics', 'latest.json'), 'utf8'))
  expect(report).toMatchObject({
    errorCount: 1,
    diagnostics: [{ mod: { id: 'broken', scope: 'machine' }, severity: 'error' }],
  })

  // The spaces around the 6 are trimmed before the mod gets it; otherwise the output would hold
  // them too.
  expect((await run(client, chat, 'roll', ' 6 ')).reply.output).toBe('Rolled 6')
  // An object without `prompt` is a finished result and is put into words as JSON, whereas the
  // `prompt` of /tell starts a turn.
  expect((await run(client, chat, 'sides')).reply.output).toBe('{"sides":6}')
  expect((await run(client, chat, 'tell')).reply.output).toBe('Running /tell...')
  await client.frame(({ type }) => type === 'turn_finished')
  // `double` is allowed by the mod's permission and returns 21 * 2 as "42"; `LS` is denied and
  // returns the refusal as its result.
  const frames = await client.say(chat, '!call double {"n":21}\n!call LS {}\n!say ok')
  const results = frames.flatMap(({ delta }) =>
    (delta as Json)?.message_type === 'tool_return_message' ? [(delta as Json).tool_return] : [],
  )
  // Sorted, so the test doesn't depend on which call returns first; "4" comes before "A".
  expect(results.sort()).toEqual(['42', 'A mod does not allow this call.'])
  // Stderr arrives through a pipe of its own, perhaps later than the frames, hence the polling.
  await expect.poll(() => log).toContain('told of double')
})

test('a mod of this computer brings a provider, whose models answer until it is gone', async () => {
  const { url } = await startModelServer(() => 'From the shed.')
  const home = temporaryFolder()
  const mod = join(home, '.letta', 'mods', 'shed.js')
  mkdirSync(join(mod, '..'), { recursive: true })
  // Written before the server starts, so the provider is there without a reload.
  writeFileSync(mod, `export default mod => mod.provider({ name: 'shed', baseUrl: '${url}/' })`)
  const client = await (await TestServer.start({ home })).connect()
  const handles = async () =>
    (await client.request('list_models', { force: true })).entries.map(({ handle }: Json) => handle)
  // The provider's name from the mod stands before each of its models.
  expect(await handles()).toEqual(['shed/small', 'shed/large', 'built-in/companion'])
  const chat = await client.newChat({ execution_settings: { model: 'shed/small' } })
  expect(textOf(await client.say(chat, 'Hello'))).toBe('From the shed.')
  // Deleting the file is not enough by itself; the reload makes the runtime look again, and the
  // provider's models leave the list.
  rmSync(mod)
  await run(client, chat, 'reload')
  expect(await handles()).toEqual(['built-in/companion'])
})
