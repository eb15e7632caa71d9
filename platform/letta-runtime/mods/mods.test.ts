/*
 * Checks how mods are loaded, limited and allowed, with real files in temporary folders. Most
 * tests build `Mods` directly, call `load` and then ask for tools, commands or permissions; what
 * went wrong is read from the diagnostics file. Mods from an agent's memory are tested with a
 * shared file of answers, which carries the person's decision from one `Mods` object to the next.
 * The last test goes through a whole server, because there the tools that a chat is opened with
 * decide whether code runs.
 */
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import type { Json } from '../protocol/frames.ts'
import { TestServer, textOf } from '../server.fixture.ts'
import { StateFile } from '../system/state-file.ts'
import type { ToolContext } from '../tools/tool.ts'
import type { AnsweredCode } from './code-from-elsewhere.ts'
import { Mods } from './mods.ts'

/**
 * The folder is also given as the agent's memory. It has no `mods` folder of its own, so the files
 * written here are the whole supply.
 */
function modsOf(files: Record<string, string>) {
  const folder = join(temporaryFolder(), 'mods')
  mkdirSync(folder)
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  // Reads the report at the moment of the call, so a load has to have finished before it.
  const problems = () =>
    JSON.parse(readFileSync(join(folder, 'diagnostics', 'latest.json'), 'utf8')).report.diagnostics.map(
      ({ mod, message }: { mod: { id: string }; message: string }) => `${mod.id}: ${message}`,
    )
  return { mods: new Mods(folder, false, () => folder), problems }
}

test('a mod that waits for ever holds up neither the others nor a call', async () => {
  // `setInterval` is left real on purpose: `late` uses it to push the faked clock forward.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const never = 'new Promise(() => {})'
  // `second.js` has two handlers for one event, the first of which doesn't end, to show that the
  // other is still told.
  const { mods, problems } = modsOf({
    'first.js': `export default () => ${never}`,
    'second.js': `export default mod => {
      mod.permission(() => ${never})
      mod.on('turn.start', () => ${never})
      mod.on('turn.start', event => { globalThis.heard = event.agentId })
    }`,
  })
  // Waits until the work has set a time limit, then moves the clock a second for every 100 ms of
  // real time. A limit of ten seconds is thus reached in about one.
  const late = async <Result>(work: Promise<Result>) => {
    await vi.waitFor(() => expect(vi.getTimerCount()).toBeGreaterThan(0))
    const end = setInterval(() => vi.advanceTimersByTime(1000), 100)
    return work.finally(() => clearInterval(end))
  }
  // The mod that didn't finish still counts among the two, and is reported as the one problem.
  expect(await late(mods.load())).toEqual({ mods: 2, problems: 1 })
  expect(problems()).toEqual(['first: It took longer than ten seconds.'])
  // A permission handler without an answer leads to a question to the person, not to a yes.
  expect(await late(mods.permission('agent-1', 'Bash', {}))).toBe('ask')
  // Not wrapped in `late`, so `tell` has to come back without the clock being moved. The mods run
  // in this process, which is why the handler's note can be found on `globalThis`.
  await mods.tell('agent-1', 'turn.start', {})
  await vi.waitFor(() => expect(globalThis).toMatchObject({ heard: 'agent-1' }))
})

test('a tool needs a name of its own that providers take, and nothing else', async () => {
  // In order: a name with characters that aren't taken, a tool with an id in place of a name, a
  // command with a name in place of an id, a good name with useless details, and that name again.
  // That the fourth gets through shows that a refused entry doesn't stop the function.
  const { mods, problems } = modsOf({
    'dice.js': `export default mod => {
      mod.tool({ name: 'roll the dice!', run: () => '4' })
      mod.tool({ id: 'roll_dice', run: () => '4' })
      mod.command({ name: 'roll', run: () => '4' })
      mod.tool({ name: 'roll_dice', description: 6, parameters: 'sides', run() {} })
      mod.tool({ name: 'roll_dice', run: () => '4' })
    }`,
  })
  await mods.load()
  const [tool, ...others] = await mods.tools('agent-1')
  // The wrong description and parameters are replaced by an empty text and an object schema, and
  // don't cost the mod its tool.
  expect(tool).toMatchObject({ name: 'roll_dice', description: '', parameters: { type: 'object' } })
  expect([others, await mods.commands('agent-1')]).toEqual([[], []])
  // `run() {}` gives nothing back, which the model is told as a plain word.
  expect(await tool!.run({}, {} as ToolContext)).toBe('Done.')
  const nameless = 'dice: The name of a tool has at most 64 letters, digits, underscores and hyphens.'
  const unknown = 'dice: The id of a command has lower-case letters, digits and hyphens.'
  expect(problems()).toEqual([nameless, nameless, unknown, 'dice: Another mod has a tool of this name.'])
})

test('a provider needs an address, and a name that no other has', async () => {
  const baseUrl = 'http://shed.local/v1'
  // Only the first is good. The others repeat its name, take that of the ChatGPT plan, contain the
  // slash that parts provider and model in a handle, or lack an address.
  const providers = [
    { name: 'shed', baseUrl, apiKey: 'key' },
    { name: 'shed', baseUrl },
    { name: 'chatgpt-plus-pro', baseUrl },
    { name: 'a/b', baseUrl },
    { name: 'barn' },
  ]
  // `forEach` calls `mod.provider` detached from `mod` and with an index and the list besides, so
  // it has to work without `this` and with extra arguments.
  const { mods, problems } = modsOf({
    'shed.js': `export default mod => ${JSON.stringify(providers)}.forEach(mod.provider)`,
  })
  await mods.load()
  expect(mods.providers).toMatchObject(providers.slice(0, 1))
  expect(problems()).toEqual(Array(4).fill(expect.stringMatching(/^shed: A provider has a name/)))
})

test('while the mods are read anew, what they forbid stays forbidden', async () => {
  const { mods } = modsOf({ 'strict.js': `export default mod => mod.permission(() => 'deny')` })
  await mods.load()
  // Deliberately not awaited, so the next question falls into the middle of the load. Had the old
  // mods been dropped first, nobody would be there to say no.
  const loading = mods.load()
  expect(await mods.permission('agent-1', 'Bash', {})).toBe('deny')
  await loading
  expect(await mods.permission('agent-1', 'Bash', {})).toBe('deny')
})

test('code of a memory that others write into too runs as the person has allowed it, and not otherwise', async () => {
  const memory = temporaryFolder()
  const file = (name: string, text: string) => writeFileSync(join(memory, 'mods', name), text)
  mkdirSync(join(memory, 'mods'))
  // The command's id comes from `lib.mjs`, so a change to that file alone changes what `own.mjs`
  // does.
  file('own.mjs', "import { id } from './lib.mjs'\nexport default mod => mod.command({ id, run: () => '' })")
  file('lib.mjs', "export const id = 'one'\nexport default () => {}")
  symlinkSync('nowhere', join(memory, 'mods/link'))
  // Lies beside the `mods` folder and not in it, or each answer would change the mark of the code
  // that it is about.
  const answers: AnsweredCode = new StateFile(join(memory, 'answers.json'), {})
  const ids = async (mods: Mods) => (await mods.commands('agent-1')).map(({ id }) => id)
  // A new object on the same memory and answers, as after a restart of the program.
  const started = () => new Mods(join(memory, 'none'), false, () => memory, answers)

  const mods = started()
  expect([await ids(mods), (await mods.unasked('agent-1'))?.names]).toEqual([
    [],
    'mods/lib.mjs, mods/link, mods/own.mjs',
  ])
  mods.answered('agent-1', (await mods.unasked('agent-1'))!, false)
  // A refusal is remembered with the mark: the code stays out, and a restart doesn't ask about it
  // again.
  expect([await ids(mods), await ids(started()), await started().unasked('agent-1')]).toEqual([[], [], undefined])
  mods.forgetRefusal('agent-1')
  await mods.load()
  mods.answered('agent-1', (await mods.unasked('agent-1'))!, true)
  expect([await ids(mods), await ids(started())]).toEqual([['one'], ['one']])
  // `own.mjs` is untouched, yet the permission no longer holds, because the mark covers the whole
  // folder. The person is shown the new text.
  file('lib.mjs', "export const id = 'two'\nexport default () => {}")
  expect([await ids(started()), await started().unasked('agent-1')]).toMatchObject([
    [],
    { text: expect.stringContaining("'two'") },
  ])

  // Nine files now, of which five are named and four counted. With their headings, the first four
  // of 50,000 characters already pass the 200,000 that are shown, so the text is cut and says so
  // at its start.
  for (let index = 0; index < 6; index++) file(`a${index}.mjs`, '/'.repeat(50_000))
  expect(await started().unasked('agent-1')).toMatchObject({
    names: 'mods/a0.mjs, mods/a1.mjs, mods/a2.mjs, mods/a3.mjs, mods/a4.mjs and 4 more',
    text: expect.stringMatching(/^\(This is only a part of it\.\)\n/),
  })
  // An older program's name for "ä", which can't be found again by what the folder's list makes of it.
  if (process.platform === 'linux') writeFileSync(Buffer.from(`${memory}/mods/\xe4`, 'latin1'), '')
  expect(await started().unasked('agent-1')).toBeDefined()
})

test('mods of a restored copy rest until it works with tools', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const body = { name: 'Copy', model: 'built-in/companion', tags: ['recovery-inactive'] }
  const chat = { agent_id: (await client.request('agent_create', { body })).agent.id, conversation_id: 'default' }
  // Opens the chat anew with the given fields. Earlier frames stay in the list, so the newest
  // status is looked for from the end.
  const status = async (fields: object) => {
    await client.open(chat, { force_device_status: true, ...fields })
    return client.frames.findLast(({ type }) => type === 'update_device_status')!.device_status as Json
  }
  const mods = join((await status({})).memory_directory as string, 'mods')
  const ran = join(server.home, 'ran')
  mkdirSync(mods, { recursive: true })
  // Writes its file as soon as it is imported, so even a load without any call of the tool would
  // be noticed.
  writeFileSync(
    join(mods, 'answer.mjs'),
    `import { writeFileSync } from 'node:fs'
    writeFileSync(${JSON.stringify(ran)}, '')
    export default mod => mod.tool({ name: 'answer', kind: 'look', run: () => '42' })`,
  )
  await client.request('execute_command', { runtime: chat, command_id: 'reload' })
  // Neither the reload before this nor a turn with an empty list of tools may import the mod.
  await status({ execution_settings: { allowed_tools: [] } })
  await client.say(chat, '!say Hello.')
  expect(existsSync(ran)).toBe(false)
  // Opened without that empty list, the copy works with tools again, and the same mod is loaded
  // and answers.
  await status({})
  expect(textOf(await client.say(chat, '!call answer {}\n!say $result'))).toBe('42')
})
