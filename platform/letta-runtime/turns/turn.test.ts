/*
 * Drives whole turns through a running server over its socket and checks the frames, the files and
 * the history they leave. Messages are often scripts for the built-in model, whose lines such as
 * `!say`, `!call` or `!silent` settle what it answers. The client's frames are one growing list,
 * so a test with several steps notes its length and searches from there. Tests of a crash or an
 * end start a second server on the same home and read there what was kept.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { pdfOf } from '../../../ground/files/pdf.fixture.ts'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import { eventually } from '../../eventually.fixture.ts'
import { startModelServer } from '../../model-server.fixture.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import type { Json, Scope } from '../protocol/frames.ts'
import { type TestClient, TestServer, textOf } from '../server.fixture.ts'

/**
 * Finds the first question at or after `from`. Without `from` it finds the first of the whole
 * test, even one long answered.
 */
const asked = (client: TestClient, from = 0) => client.frame(({ type }) => type === 'control_request', from)

const answer = (client: TestClient, runtime: Scope, request_id: unknown, decision: object) =>
  client.request('input', { runtime, payload: { kind: 'approval_response', request_id, decision } })

/**
 * With no input of its own it lets the call run as it was asked for, and with no suggestion chosen
 * it holds for this one call.
 */
const allow = { behavior: 'allow', updated_input: null, selected_permission_suggestion_ids: [] }

/** Sends without waiting for the end. */
const begin = (client: TestClient, runtime: Scope, content: string, otid = 'begun') =>
  client.request('input', { runtime, payload: { kind: 'message', content, otid } })

/**
 * Goes by the otid alone and takes no starting point, so a test that waits for several turns has
 * to give each an otid of its own.
 */
const ended = (client: TestClient, otid = 'begun') =>
  client.frame(({ type, otids }) => type === 'turn_finished' && (otids as string[]).includes(otid))

/**
 * A sync makes the server tell its state again, and only frames after it count. Both parts are
 * needed: a loop may wait for input while messages still stand in the queue.
 */
async function isIdle(client: TestClient, runtime: Scope): Promise<boolean> {
  const from = client.frames.length
  await client.request('sync', { runtime, recover_approvals: false })
  const status = client.frames.slice(from).findLast(({ type }) => type === 'update_loop_status')!.loop_status as Json
  const queue = client.frames.slice(from).findLast(({ type }) => type === 'update_queue')!.queue as unknown[]
  return status.status === 'WAITING_ON_INPUT' && queue.length === 0
}

test('whoever begins to watch in the middle of an answer has its beginning, once', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  // `!silent` keeps the answer from ending, so the watcher surely comes in the middle of it.
  await begin(client, chat, '!say Half\n!silent')
  await expect.poll(() => textOf(client.frames)).toBe('Half')
  const watcher = await server.connect()
  // Opened twice on one socket: if the beginning were sent each time, the text would be
  // “HalfHalf”.
  for (const _ of ['first', 'again']) await watcher.open(chat, { preserve_skill_sources: true })
  expect(textOf(watcher.frames)).toBe('Half')
})

test('tools work in the folder, and a mode decides which of them ask', async () => {
  const home = temporaryFolder()
  const server = await TestServer.start({ env: { TALLOWMERE_USER_HOME: home } })
  const client = await server.connect()
  const chat = await client.newChat()
  writeFileSync(join(client.folder, 'a.txt'), 'one\ntwo')

  const read = await client.say(chat, '!call Read {"file_path":"a.txt"}\n!say I read: $result')
  expect(textOf(read)).toBe('I read: 1\tone\n2\ttwo')
  // In the mode a new chat starts with, reading goes without a question, while the Write below has
  // to ask.
  expect(read.some(({ type }) => type === 'control_request')).toBe(false)

  await begin(client, chat, '!call Write {"file_path":"b.txt","content":"new"}\n!say $result')
  const { request_id, request } = await asked(client)
  expect(request).toMatchObject({ subtype: 'can_use_tool', tool_name: 'Write', input: { file_path: 'b.txt' } })
  expect(await isIdle(client, chat)).toBe(false)
  // What the person puts in place of the input is what runs: the model asked for b.txt, yet c.txt
  // is written.
  await answer(client, chat, request_id, { ...allow, updated_input: { file_path: 'c.txt', content: 'changed' } })
  await ended(client)
  expect(readFileSync(join(client.folder, 'c.txt'), 'utf8')).toBe('changed')
  const from = client.frames.length
  await begin(client, chat, '!call Write {"file_path":"c.txt","content":"more"}', 'again')
  const again = await asked(client, from)
  // The file exists by now, so the title has to say that its whole content would go.
  expect(again.request).toMatchObject({ title: 'Write: replace all of c.txt' })
  await answer(client, chat, again.request_id, { behavior: 'deny', message: 'No' })
  await ended(client, 'again')

  // From here on nothing asks, which `say` relies on: it waits for the end of the turn, and nobody
  // here would answer a question.
  await client.request('change_device_state', { runtime: chat, mode: 'unrestricted' })
  // Its limit was meant in seconds.
  const command = '{"command":"sleep 1.1; cat c.txt; exit 3","timeout":30}'
  // Taken as 30 milliseconds, the limit would cut the command off during its sleep of 1.1 seconds.
  // That both the text and the exit code arrive shows it ran to its end.
  const shell = await client.say(chat, `!call Bash ${command}\n!say $result`)
  expect(textOf(shell)).toBe('changed\nExit code 3.')
  // The person's home, as for every other tool, and not the runtime's own.
  await client.say(
    chat,
    '!call Write {"file_path":"~/list.txt","content":"milk"}\n!call Bash {"command":"cp ~/list.txt ~/copy"}',
  )
  expect(readFileSync(join(home, 'copy'), 'utf8')).toBe('milk')
  // The variable in the path has to lead to the memory's folder, since the Memory tool finds the
  // same note there under its bare name.
  const note = '{"file_path":"$MEMORY_DIR/tea.md","content":"Green."}'
  expect(textOf(await client.say(chat, `!call Write ${note}\n!call Memory {"path":"tea.md"}\n!say $result`))).toBe(
    'Green.',
  )
  // Its prompt has it before the model.
  const written = { path: 'human.md', content: '---\nname: human\ndescription: The person\n---\nLikes tea.' }
  await client.request('write_memory_file', { agent_id: chat.agent_id, ...written })
  const anew = JSON.stringify({ ...written, content: written.content.replace('tea', 'mate') })
  // The bracketed words stand for text that the model left out; saved as they are, they would
  // replace the rest of the note.
  const refused = '!call memory_rethink {"path":"human.md","content":"Tea.\\n(rest unchanged)"}\n!say Oh. '
  const rewrite = async (before = '') =>
    textOf(await client.say(chat, `${before}\n!call memory_rethink ${anew}\n!say $result`))
  // The refused attempt mustn't stand in the way: the whole text, sent right after it in the same
  // turn, is saved.
  expect(await rewrite(refused)).toContain('Saved human.md.')
  // Now an older text stands behind the prompt, and a model goes by that.
  await client.request('write_memory_file', {
    agent_id: chat.agent_id,
    ...written,
    content: `${written.content} No nuts!`,
  })
  // The note has gained “No nuts!” since the model last had it, and the model's text would lose
  // that, so the tool refuses.
  expect(await rewrite()).toContain('you don’t have the whole of it before you')
  const trip = (content: string) => ({ agent_id: chat.agent_id, path: 'trip.md', content })
  const change = (content: string) => `!call memory_rethink ${JSON.stringify(trip(content))}\n!say $result`
  await client.request('write_memory_file', trip('- Rome\n- Oslo'))
  await client.say(chat, change('- Roma\n- (rest unchanged)'))
  await client.request('write_memory_file', trip('- Rome\n- Oslo\n- No nuts!'))
  // The note has three lines by now and the model's text only two: saving it would silently drop
  // the last one.
  expect(textOf(await client.say(chat, change('- Roma\n- Oslo')))).toContain('you don’t have the whole of it')
  await client.open(chat, { mode: 'unrestricted', cwd: '/gone' })
  expect(textOf(await client.say(chat, '!call Bash {"command":"ls"}\n!say $result'))).toBe(
    'The working folder /gone is missing.',
  )
  // A missing folder is told as the tool's result and leaves neither a running turn nor a waiting
  // message behind.
  expect(await isIdle(client, chat)).toBe(true)
})

test('the calls of one answer run in their order, each as it was asked for', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat({ mode: 'unrestricted' })
  // Read needs the file that Bash makes only after half a second, so run side by side it would
  // find nothing. Read also gets one argument too many, and Write gets its path under a wrong
  // name.
  const script = [
    '!call Bash {"command":"sleep 0.5; echo one > a.txt"}',
    '!call Read {"file_path":"a.txt","path":"b.txt"}',
    '!call Write {"path":"a.txt","content":"two"}',
    '!say $results',
  ]
  const said = textOf(await client.say(chat, script.join('\n')))
  // The refused Write stands first among the results though it was called last. The other two
  // follow in the order of their calls.
  expect(said).toMatch(
    /^The argument “file_path” is missing\. There is no argument “path”\. Write takes “file_path”, “con/,
  )
  expect(said).toMatch(/\n\(no output\)\n1\tone\n\(“path” was left out: Read takes “file_path”, /)

  // Opened without a mode, the chat asks again, which the rest of this test needs.
  await client.open(chat)
  mkdirSync(join(server.home, 'other'))
  symlinkSync('.', join(client.folder, 'link'))
  await begin(client, chat, '!call Write {"file_path":"link/b","content":"new","command":"ls"}\n!say $result')
  const { request_id, request } = await asked(client)
  // The argument that Write doesn't know is gone before the person sees the question, so they
  // judge exactly what would run.
  expect((request as Json).input).toEqual({ file_path: 'link/b', content: 'new' })
  // The link leads to its own folder at this moment, so the person is shown the real place, `b` in
  // the garden.
  expect((request as Json).leads_to).toEqual(['~/garden/b'])
  // The link is turned to another folder while the question waits. The approval was for the old
  // place, so the write must fail and leave the other folder empty.
  rmSync(join(client.folder, 'link'))
  symlinkSync(join(server.home, 'other'), join(client.folder, 'link'))
  await answer(client, chat, request_id, allow)
  await ended(client)
  expect(textOf(client.frames)).toContain('leads elsewhere by now')
  expect(readdirSync(join(server.home, 'other'))).toEqual([])
})

test('the person is asked about the calls of one answer in their order', async () => {
  const home = temporaryFolder()
  const mods = join(home, '.letta', 'mods')
  mkdirSync(mods, { recursive: true })
  // It looks longest at the first.
  const rule = '({ input }) => new Promise(seen => setTimeout(seen, input.command === "true 1" ? 300 : 0))'
  writeFileSync(join(mods, 'slow.js'), `export default mod => mod.permission(${rule})`)
  const server = await TestServer.start({ home })
  const client = await server.connect()
  const commands = ['true 1', 'true 2', 'true 3']
  const calls = commands.map(command => `!call Bash ${JSON.stringify({ command })}`)
  await begin(client, await client.newChat(), calls.join('\n'))
  // Hides the helper of the same name: this one gathers the commands' questions so far instead of
  // waiting for one.
  const asked = () =>
    client.frames.flatMap(({ type, request }) => (type === 'control_request' ? [request as Json] : []))
  await eventually(() => expect(asked()).toHaveLength(commands.length))
  expect(asked().map(({ input }) => (input as Json).command)).toEqual(commands)
})

test('an approval outlives its socket, comes back under its id, and the next message waits behind it', async () => {
  const server = await TestServer.start()
  const first = await server.connect()
  const chat = await first.newChat()
  await begin(first, chat, '!call Bash {"command":"echo done"}\n!say $result', 'old')
  const { request_id } = await asked(first)
  // Cuts the connection without a goodbye, while the question is still open.
  first.socket.terminate()

  const second = await server.connect()
  await second.open(chat)
  await begin(second, chat, '!say And now?', 'new')
  expect(await isIdle(second, chat)).toBe(false)
  // Opening the chat isn't enough to bring the question back; the new socket gets it only after
  // `recover_approvals`.
  expect(second.frames.some(({ type }) => type === 'control_request')).toBe(false)
  expect((await second.request('recover_approvals', { runtime: chat })).recovered).toBe(1)
  const again = await asked(second)
  // The id has to stay the same, since an answer finds its question by it.
  expect(again.request_id).toBe(request_id)
  const [suggestion] = (again.request as { permission_suggestions: { id: string }[] }).permission_suggestions
  // Choosing the suggestion makes this permission last, which the end of the test relies on.
  await answer(second, chat, request_id, { ...allow, selected_permission_suggestion_ids: [suggestion!.id] })
  await ended(second, 'new')
  // The second message had to wait for the first turn, so the two end one after the other and not
  // as one turn.
  expect(second.frames.filter(({ type }) => type === 'turn_finished').map(({ otids }) => otids)).toEqual([
    ['old'],
    ['new'],
  ])
  // What was allowed for good isn't asked again.
  const from = second.frames.length
  await second.say(chat, '!call Bash {"command":"echo done"}\n!say $result')
  expect(second.frames.slice(from).some(({ type }) => type === 'control_request')).toBe(false)
})

test('what is allowed for good, or by another mode, settles the questions that wait, in every chat', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const { conversation } = await client.request('conversation_create', { body: { agent_id: chat.agent_id } })
  const other = await client.open({ ...chat, conversation_id: conversation.id })
  mkdirSync(join(server.home, 'docs'))
  const read = (name: string) => `!call Read {"file_path":"~/docs/${name}"}`
  // A command of more than 300 characters, to see below that the id of its suggestion stays short
  // and still stands for the whole command.
  const command = `true ${'x'.repeat(300)}\n`
  const calls = [read('a'), read('b'), `!call Bash ${JSON.stringify({ command })}`, '!call Bash {"command":"true"}']
  // Questions that were asked and not yet taken back. An answered one is taken back as well, so it
  // drops out just like one that was settled by another answer.
  const open = () => {
    const gone = client.frames.flatMap(({ type, request_id }) => (type === 'control_cancel' ? [request_id] : []))
    return client.frames.filter(({ type, request_id }) => type === 'control_request' && !gone.includes(request_id))
  }
  const settled = (id: unknown) =>
    client.frame(({ type, request_id }) => type === 'control_cancel' && request_id === id)
  const always = async (frame: Json) => {
    const [{ id }] = (frame.request as { permission_suggestions: [{ id: string }] }).permission_suggestions
    expect(id.length).toBeLessThan(200)
    await answer(client, chat, frame.request_id as string, { ...allow, selected_permission_suggestion_ids: [id] })
  }
  await begin(client, chat, `${calls.join('\n')}\n!say Done.`, 'four')
  await begin(client, other, `${read('c')}\n!say Done.`, 'elsewhere')
  // Four questions come from the first chat and one from the other; all must be open before any is
  // answered, or nothing would be left to settle.
  await eventually(() => expect(open()).toHaveLength(5))
  const about = (words: string) => open().find(frame => JSON.stringify(frame.request).includes(words))!
  const [a, b, long, short] = [about('/a"'), about('/b"'), about('xxx'), about('"true"')]
  // Allowing the first file for good settles the second in the same chat and the third in the
  // other one, which can then end without an answer of its own.
  await always(a)
  await settled(b.request_id)
  await ended(client, 'elsewhere')
  // The two commands aren't covered by the permission to read, so they must still be waiting.
  expect(new Set(open())).toEqual(new Set([long, short]))
  await always(long)
  // One command is allowed for good and the other is settled only by the change of mode; with both
  // gone the turn can end.
  await client.request('change_device_state', { runtime: chat, mode: 'unrestricted' })
  await ended(client, 'four')
  // Back in the mode that asks, so only the remembered permission can let the long command
  // through.
  await client.open(chat)
  await client.say(chat, `${calls[2]}\n!say Done.`)
  expect(open()).toEqual([])
})

test('a refusal is read by the model; with an interruption the turn ends and the next one is whole', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const script = '!call Bash {"command":"echo a"}\n!call Bash {"command":"echo b"}\n!say $results'
  await begin(client, chat, script, 'denied')
  const one = await asked(client)
  // Starts behind the first question, or it would find that one again.
  const other = await asked(client, client.frames.indexOf(one) + 1)
  // Answered in reverse: each decision has to reach its call by the id and not by its place.
  await answer(client, chat, other.request_id, { behavior: 'deny', message: 'Not this one.' })
  await answer(client, chat, one.request_id, allow)
  await ended(client, 'denied')
  expect(textOf(client.frames)).toContain('Not this one.')

  const from = client.frames.length
  await begin(client, chat, script, 'interrupted')
  // Only one of the two questions is answered. The interruption has to end the turn although the
  // other still waits.
  await answer(client, chat, (await asked(client, from)).request_id, {
    behavior: 'deny',
    message: 'Stop.',
    interrupt: true,
  })
  expect(await ended(client, 'interrupted')).toMatchObject({ success: false, stop_reason: 'cancelled' })
  const messages = await client.history(chat)
  const calls = messages.filter((message: Json) => message.message_type === 'tool_call_message')
  const results = messages.filter((message: Json) => message.message_type === 'tool_return_message')
  // Every call needs a result, also the one nobody answered; a call left open would make the
  // history unfit for the next turn.
  expect(results).toHaveLength(calls.length)
  expect(textOf(await client.say(chat, '!say All is well.'))).toBe('All is well.')
})

test('a stop ends model and tools, keeps what was said, and stores what waited', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  await begin(client, chat, '!say Half a sent\n!silent', 'running')
  // The words come in pieces. With this last one everything before the silence has been sent, so
  // the stop hits a known state.
  await client.frame(({ delta }) => (delta as Json)?.content === ' sent')
  await begin(client, chat, '!say never', 'waiting')
  await client.request('abort', { runtime: chat })
  expect(await ended(client, 'running')).toMatchObject({ stop_reason: 'cancelled' })
  // The stop also takes the message that was only waiting: it ends as cancelled and is never
  // answered.
  expect(await ended(client, 'waiting')).toMatchObject({ stop_reason: 'cancelled' })
  expect(await isIdle(client, chat)).toBe(true)
  const texts = (await client.history(chat)).map((message: Json) => message.content)
  const reminder = expect.stringContaining('on purpose')
  // The half sentence is kept as it was, the waiting message is stored without being run, and the
  // reminder stands behind both.
  expect(texts).toEqual(['!say Half a sent\n!silent', 'Half a sent', '!say never', '*(No answer came.)*', reminder])

  // A command's children end with it, and what it had printed is kept.
  await client.request('change_device_state', { runtime: chat, mode: 'unrestricted' })
  // The file `printed` appears after the echo, so once it exists the output is out and the long
  // sleeps begin. One of them runs in the background, so ending the shell alone wouldn't be
  // enough.
  const command = 'echo One failed.; sleep 0.3; touch printed; sleep 60 & sleep 60'
  await begin(client, chat, `!call Bash ${JSON.stringify({ command })}`, 'sleeping')
  await expect.poll(() => existsSync(join(client.folder, 'printed'))).toBe(true)
  const began = Date.now()
  await client.request('abort', { runtime: chat })
  await ended(client, 'sleeping')
  // Far below the 60 seconds of the sleeps, so the turn can't have waited for them.
  expect(Date.now() - began).toBeLessThan(2_000)
  expect((await client.history(chat)).at(-2).tool_return).toBe(
    'One failed.\nThe turn was stopped before this tool had finished.',
  )
})

test('a model is told what was stopped before its answer, so that it leaves it at that', async () => {
  const late = Promise.withResolvers<string>()
  // The first request hangs until `late` is resolved, which holds the turn open for the stop;
  // later ones are answered at once.
  const { url, asked } = await startModelServer(() => (asked.length === 1 ? late.promise : 'Hello.'))
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/large' } })
  await begin(client, chat, 'Write to everybody.')
  // The model must have the first message before the second is sent, so that one is stopped while
  // running and the other while waiting.
  await expect.poll(() => asked).toHaveLength(1)
  await begin(client, chat, 'Delete the drafts.')
  await client.request('abort', { runtime: chat })
  await ended(client)
  // Lets the first request go only after its turn has ended.
  late.resolve('')
  await client.say(chat, 'Hello')
  const read = String(asked[1]!.messages.at(-1)!.content)
  // Each stopped message has its own reminder right behind it and stands before the new one. The
  // `s` flag lets the dots run across line breaks.
  expect(read).toMatch(/Write to everybody\..*on purpose.*Delete the drafts\..*on purpose.*Hello$/s)
})

test('what came by itself may meet with silence, and is never done with the person’s next message', async () => {
  // Empty answers, taken from one list by every request in turn; once it is used up the model says
  // “Hello.”
  const answers = Array.from({ length: 6 }, () => '')
  const { url, asked } = await startModelServer(() => answers.shift() ?? 'Hello.')
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/large' } })
  // `optional` is what makes silence a success here. The schedule below meets the same silence and
  // is noted as an error.
  const payload = { kind: 'message', content: 'Ask about the exam.', otid: 'begun', unasked: true, optional: true }
  await client.request('input', { runtime: chat, payload })
  expect(await ended(client)).toMatchObject({ success: true })
  // Due only on the first of January at nine, so in practice it runs only when the test triggers
  // it.
  const { task } = await client.request('cron_add', {
    ...chat,
    prompt: 'Plan my day.',
    recurring: true,
    cron: '0 9 1 1 *',
  })
  await client.request('cron_trigger', { task_id: task.id })
  const runs = async () => (await client.request('cron_runs', { task_id: task.id })).page.entries
  await expect.poll(runs).toMatchObject([{ status: 'error' }])
  expect((await client.say(chat, 'When do we sow?')).at(-1)).toMatchObject({ success: false })
  await client.say(chat, 'Hello')
  const read = String(asked.at(-1)!.messages.at(-1)!.content)
  // Both things that came by themselves carry the reminder that nobody waits any more. The
  // person's own question about sowing failed too, but must have none behind it, for they may
  // still want its answer.
  expect(read).toMatch(/exam\..*come by itself.*Plan my day\..*come by itself.*sow\?(?!.*reminder).*Hello$/s)
})

test('a schedule during which the runtime was killed isn’t done with the person’s next message either', async () => {
  // The first request is never answered, so the schedule's turn can't end before the kill.
  const { url, asked } = await startModelServer(() => (asked.length === 1 ? new Promise(() => {}) : 'Hello.'))
  const server = await TestServer.start()
  const client = await server.connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/large' } })
  const schedule = { ...chat, prompt: 'Plan my day.', recurring: true, cron: '0 9 1 1 *' }
  const { task } = await client.request('cron_add', schedule)
  await client.request('cron_trigger', { task_id: task.id })
  // Only when the request has reached the model is the turn truly under way.
  await expect.poll(() => asked).toHaveLength(1)
  // This signal can't be caught, so nothing can be put in order at the end; the reminder has to
  // come from what the next start finds on the disk.
  await server.end('SIGKILL')
  const next = await (await TestServer.start({ home: server.home })).connect()
  await next.say(chat, 'Hello')
  expect(String(asked[1]!.messages.at(-1)!.content)).toMatch(/Plan my day\..*come by itself.*Hello$/s)
})

test.each(['SIGKILL', 'SIGTERM'] as const)('nor is one that had only been thought about by then: %s', async signal => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const payload = { kind: 'message', content: '!think Which day is it?\n!silent', unasked: true }
  await client.request('input', { runtime: chat, payload })
  const notes = join(server.home, '.letta/open-turns')
  const noted = () => readdirSync(notes).map(name => readFileSync(join(notes, name), 'utf8'))
  // The thought has to be on the disk before the process ends, or the next start would have
  // nothing to go by. Its file is read again and again until it is there.
  await expect.poll(noted).toEqual([expect.stringContaining('"thinking":"Which day is it?"')])
  await server.end(signal)
  const next = await (await TestServer.start({ home: server.home })).connect()
  // Two things are added at the next start: that the answer is incomplete, and that nobody waits
  // for it any more.
  expect((await next.history(chat)).slice(-2)).toMatchObject([
    { content: expect.stringContaining('is incomplete') },
    { content: expect.stringContaining('come by itself') },
  ])
})

test('a polite end is quick while a command runs, and nothing of it is left', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat({ mode: 'unrestricted', cwd: server.home })
  // The loop goes on in the background after its command has returned, so ending the running call
  // alone wouldn't reach it.
  await client.say(chat, '!call Bash {"command":"while sleep 0.1; do echo >> ticks; done &"}')
  // Its own group, as `timeout` makes one.
  await begin(client, chat, `!call Bash {"command":"set -m; sh -c 'echo $$ > pid; sleep 60'; true"}`)
  // An empty file gives 0, so the wait below for more than 0 also covers the moment between
  // creating the file and writing to it.
  const pid = () => Number(readFileSync(join(server.home, 'pid'), 'utf8'))
  const ticks = () => readFileSync(join(server.home, 'ticks')).length
  await expect.poll(() => existsSync(join(server.home, 'pid')) && pid()).toBeGreaterThan(0)
  await expect.poll(ticks).toBeGreaterThan(2)
  const began = Date.now()
  await server.end()
  expect(Date.now() - began).toBeLessThan(2_000)
  expect((await listProcesses()).map(({ pid }) => pid)).not.toContain(pid())
  // A loop still alive would write about three more lines in the 300 milliseconds, so an equal
  // size shows that it has ended.
  const counted = ticks()
  await new Promise(resolve => setTimeout(resolve, 300))
  expect(ticks()).toBe(counted)
  const next = await (await TestServer.start({ home: server.home })).connect()
  expect((await next.history(chat)).slice(-2)).toMatchObject([
    { message_type: 'tool_return_message', status: 'error' },
    { content: expect.stringContaining('No answer came') },
  ])
})

test.runIf(process.platform === 'linux')('a letter that was opened for the person stays open', async () => {
  const programs = temporaryFolder({
    'xdg-open': '#!/bin/sh\nsleep 60 &\necho $! > "$1"; [ "$1" != letter ] || exit 3; wait',
  })
  chmodSync(join(programs, 'xdg-open'), 0o755)
  // The folder goes in front of the usual path, so that this program is found before a real one.
  const server = await TestServer.start({ env: { PATH: `${programs}:${process.env.PATH}` } })
  const client = await server.connect()
  const chat = await client.newChat({ mode: 'unrestricted', cwd: server.home })
  const frames = await client.say(chat, '!call Bash {"command":"xdg-open letter"}')
  expect(JSON.stringify(frames)).toContain('Exit code 3.')
  // Here the opener stays for 60 seconds, longer than the call's limit of 20. The call must still
  // end with an ordinary empty result, and the window must stay.
  const onPlainDesktop = await client.say(chat, '!call Bash {"command":"xdg-open page","timeout":20000}\n!say $result')
  expect(textOf(onPlainDesktop)).toBe('(no output)')
  await client.say(chat, `!call Bash {"command":"nohup xdg-open list & sleep 1"}`)
  await server.end()
  const opened = ['letter', 'page', 'list'].map(name => Number(readFileSync(join(server.home, name), 'utf8')))
  // After the runtime's end all three windows must still run, unlike the processes of an ordinary
  // command.
  expect((await listProcesses()).map(({ pid }) => pid)).toEqual(expect.arrayContaining(opened))
  // The runtime leaves them running on purpose, so the test has to end them itself.
  for (const pid of opened) process.kill(pid)
})

test('an answer that a polite end cuts off says so', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  await begin(client, chat, '!say Half a sent\n!silent')
  // The last piece has arrived, so the end falls into the silence and the kept text is known
  // exactly.
  await client.frame(({ delta }) => (delta as Json)?.content === ' sent')
  await server.end()
  const next = await (await TestServer.start({ home: server.home })).connect()
  expect((await next.history(chat)).slice(-2)).toMatchObject([
    { content: 'Half a sent' },
    { content: expect.stringContaining('is incomplete') },
  ])
})

test('a retry tells the whole turn afresh; a failure that stays ends it in words', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const frames = await client.say(chat, '!call Memory {}\n!say Let me see…\n!retry 2 Overloaded\n!say Done.')
  const deltas = frames.flatMap(({ delta }) => (delta ? [delta as Json] : []))
  // Two retries are told. Only what follows the last one counts, since each begins the telling
  // anew.
  const last = deltas.findLastIndex(({ message_type }) => message_type === 'retry')
  expect(deltas[last]).toMatchObject({ attempt: 2, max_attempts: 3, message: 'Overloaded' })
  const afresh = deltas.slice(last + 1).map(({ message_type }) => message_type)
  // The telling goes back to the person's message and includes the tool call from before the
  // failure, so a client can drop all it had shown of the turn.
  expect(afresh.slice(0, 3)).toEqual(['user_message', 'tool_call_message', 'tool_return_message'])
  const listed = await client.history(chat)
  expect(listed.at(-1).content).toBe('Let me see…Done.')
  const keptIds = new Set(deltas.slice(last + 1).map(({ id }) => id))
  // Whatever the history lists must have been told after the last retry under the same id, or a
  // client that began afresh would lack it or show it twice.
  for (const { id } of listed) expect(keptIds).toContain(id)

  expect((await client.say(chat, '!say First\n!fail No credit left')).at(-1)).toMatchObject({
    success: false,
    error: 'No credit left',
  })
  // What was said before the failure is kept, with a note behind it that the answer is incomplete.
  expect((await client.history(chat)).slice(-2)).toMatchObject([
    { content: 'First' },
    { content: expect.stringContaining('is incomplete') },
  ])
})

test('a killed runtime loses no word, and the next turn is whole', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  await begin(client, chat, '!call Bash {"command":"echo hi"}', 'open call')
  await asked(client)
  const { agent_id } = chat
  const fork = await client.request('conversation_fork', { conversation_id: 'default', body: { agent_id } })
  const copied = await client.history({ agent_id, conversation_id: fork.conversation.id })
  // The original still waits for an approval, but the copy can't get one, so its open call is
  // closed with an error.
  expect(copied.at(-1)).toMatchObject({ message_type: 'tool_return_message', status: 'error' })
  await begin(client, chat, 'This waited.', 'waited')
  // At this moment one call waits for approval and one message waits in the queue; both have to be
  // found again.
  await server.end('SIGKILL')

  const after = await TestServer.start({ home: server.home })
  const next = await after.connect()
  const messages = await next.history(chat)
  // The open call gets a result before the waiting message follows, so no call stands without one.
  // The notice that no answer came closes the list.
  expect(messages.map(({ message_type }: Json) => message_type)).toEqual([
    'user_message',
    'tool_call_message',
    'tool_return_message',
    'user_message',
    'assistant_message',
  ])
  expect(messages[2].status).toBe('error')
  // The waiting message keeps its otid, by which a client can recognise what it had sent.
  expect(messages[3]).toMatchObject({ content: 'This waited.', otid: 'waited' })
  expect(messages.at(-1).content).toContain('No answer came')
  expect(await isIdle(next, chat)).toBe(true)
  await next.open(chat)

  // What had been streamed before the last moment is there as well.
  await begin(next, chat, '!say Once upon a time\n!pause 400\n!say there was\n!pause 400\n!exit 9', 'crash')
  // The script's `!exit 9` ends the process itself; the home may only be used again once it is
  // gone.
  await new Promise(exited => after.child.once('exit', exited))
  const third = await (await TestServer.start({ home: server.home })).connect()
  // The two pieces are joined just as they came, without a space between them.
  expect((await third.history(chat)).slice(-2)).toMatchObject([
    { message_type: 'assistant_message', content: 'Once upon a timethere was' },
    { content: expect.stringContaining('is incomplete') },
  ])
})

test.each(['SIGKILL', 'SIGTERM'] as const)(
  'what was promised as a message is told after the next start: %s',
  async signal => {
    const server = await TestServer.start()
    const client = await server.connect()
    const chat = await client.newChat({ mode: 'unrestricted' })
    const tools = [{ name: 'generate_image', description: 'Makes an image', parameters: { type: 'object' } }]
    await client.request('runtime_external_tools_update', { runtime: chat, tools })
    const helper = (prompt: string) => JSON.stringify({ description: 'Count', prompt, run_in_background: true })
    // Three promises: a helper that finishes, one that never does, and a tool of the application
    // that nobody here answers. The last two are still open when the runtime ends.
    await client.say(
      chat,
      `!call Task ${helper('!say Three files.')}\n!call Task ${helper('!silent')}\n!call generate_image {"run_in_background":true}\n!say It is on its way.`,
    )
    // Takes only the reports out of the history, by the markup they begin with.
    const reported = async (from: TestClient) =>
      (await from.history(chat))
        .map(({ content }: Json) => String(content))
        .filter((text: string) => text.startsWith('<task-'))
    await expect.poll(() => reported(client)).toEqual([expect.stringContaining('Three files.')])
    await server.end(signal)

    const next = await (await TestServer.start({ home: server.home })).connect()
    // The first report was there before the end and is left out. The other two are sorted, as
    // their order isn't part of what is checked.
    const after = (await reported(next)).slice(1).sort()
    expect(after).toEqual([
      expect.stringMatching(/External tool generate_image failed[\s\S]*cut off/),
      expect.stringMatching(/Helper “Count” failed[\s\S]*cut off/),
    ])
    // Once the next start has told of everything, no note may be left, or a later start could tell
    // it again.
    expect(readdirSync(join(server.home, '.letta/open-turns'))).toEqual([])
  },
)

test('a client-side tool is asked, and its late result becomes a message, over a new socket too', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat({ mode: 'unrestricted' })
  const parameters = { type: 'object', properties: { prompt: { type: 'string' } } }
  await client.request('runtime_external_tools_update', {
    runtime: chat,
    tools: [{ name: 'generate_image', description: 'Makes an image', parameters }],
  })
  // Sends the call's own frame back with a result, so its ids match; the socket can be another one
  // than the call came over.
  const finish = (frame: Json, text: string, { socket } = client) => {
    const content = [{ type: 'text', text }]
    socket.send(JSON.stringify({ ...frame, type: 'external_tool_result', content, is_error: false }))
  }
  const call = (from: number) => client.frame(({ type }) => type === 'external_tool_call', from)

  await begin(client, chat, '!call generate_image {"prompt":"a cat"}\n!say $result', 'quick')
  const quick = await call(0)
  expect(quick.input).toEqual({ prompt: 'a cat' })
  finish(quick, 'Image saved as: /a.png')
  await ended(client, 'quick')
  expect(textOf(client.frames)).toBe('Image saved as: /a.png')

  await client.request('secret_apply', { agent_id: chat.agent_id, set: { KEY: 'tok-4711-green' }, unset: [] })
  const from = client.frames.length
  await client.say(chat, '!call generate_image {"prompt":"b","run_in_background":true}\n!say Wait a moment.')
  const slow = await call(from)
  // Whether to wait is the runtime's affair, so `run_in_background` is taken out before the tool
  // sees its input.
  expect(slow.input).toEqual({ prompt: 'b' })
  // The socket that got the call is gone before the result is there; the result then comes over
  // the new one.
  client.socket.terminate()
  const later = await server.connect()
  await later.request('sync', { runtime: chat, recover_approvals: false })
  finish(slow, 'Image saved as: /<b>.png?tok-4711-green', later)
  const note = await later.frame(({ delta }) => String((delta as Json)?.content).startsWith('<task-notification>'))
  // Angle brackets in the result are escaped, so it can't close or add tags in the markup around
  // it. The value set for KEY is replaced by its name, also in a result this late.
  expect((note.delta as Json).content).toBe(
    '<task-notification>\n<status>completed</status>\n<summary>External tool generate_image finished</summary>\n<result>Image saved as: /&lt;b&gt;.png?[secret KEY]</result>\n</task-notification>',
  )
  // The streamed message and the stored one have to share an id, or a client would show the report
  // twice.
  expect((await later.history(chat)).at(-1).id).toBe((note.delta as Json).id)
})

test('a call of a foreign program is judged when its turn comes, after what the others have changed', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const parameters = { type: 'object', properties: { path: { type: 'string' }, content: { type: 'string' } } }
  const tools = [{ name: 'write_file', description: 'Writes', parameters, changesFiles: true }]
  await client.request('runtime_external_tools_update', { runtime: chat, tools })
  const call = (path: string) => `!call write_file ${JSON.stringify({ path: join(client.folder, path), content: '' })}`
  const next = (type: string, from: number) => client.frame(frame => frame.type === type, from)
  const finish = (frame: Json) => {
    const content = [{ type: 'text', text: 'Done.' }]
    client.socket.send(JSON.stringify({ ...frame, type: 'external_tool_result', content, is_error: false }))
  }
  await begin(client, chat, `${call('a')}\n!say $result`, 'first')
  const { request_id, request } = await asked(client)
  const [{ id, text }] = (request as { permission_suggestions: [{ id: string; text: string }] }).permission_suggestions
  expect(text).toBe('Always allow write_file')
  // Allowed for good, so the next calls of this tool would run without a question if nothing else
  // spoke against it.
  await answer(client, chat, request_id, { ...allow, selected_permission_suggestion_ids: [id] })
  finish(await next('external_tool_call', 0))
  await ended(client, 'first')

  const from = client.frames.length
  await begin(client, chat, `${call('b')}\n${call('docs/rc')}\n!say $results`, 'both')
  const one = await next('external_tool_call', from)
  // While the first call is still open, `docs` is made a link into `.git`. Judged when the answer
  // came, the second call would have looked like an ordinary new file.
  mkdirSync(join(client.folder, '.git'))
  symlinkSync('.git', join(client.folder, 'docs'))
  finish(one)
  const other = await asked(client, from)
  // The lasting permission doesn't hold for this place. The person sees where the path really
  // leads and is offered no permission for good.
  expect(other.request).toMatchObject({ permission_suggestions: [], leads_to: ['~/garden/.git/rc'] })
  await answer(client, chat, other.request_id, { behavior: 'deny', message: 'No.' })
  await ended(client, 'both')
})

test('what the calls of one answer add to the person’s notes stands there in their order', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const note = { name: 'note', description: '', parameters: {}, leaves: 'text', needsNoPermission: true }
  await client.request('runtime_external_tools_update', { runtime: chat, tools: [note] })
  const notes: unknown[] = []
  const known: number[] = []
  // Plays the application and takes its time as the input says: 200 milliseconds for the first
  // note, none for the second. Were both sent at once, “Tea” would be written before “# List”.
  client.socket.on('message', async data => {
    const frame = JSON.parse(String(data))
    if (frame.type !== 'external_tool_call') return
    known.push(frame.known_calls.length)
    const { text, ms } = frame.input
    await wait(ms)
    notes.push(text)
    client.socket.send(JSON.stringify({ ...frame, type: 'external_tool_result', content: [], is_error: false }))
  })
  await client.say(
    chat,
    '!call note {"text":"# List","ms":200,"run_in_background":true}\n!call note {"text":"Tea","ms":0}\n!say Done.',
  )
  // The first call even asked to run in the background, but the second still had to wait for it.
  expect(notes).toEqual(['# List', 'Tea'])
  await client.say(chat, '!call note {"text":"Salt","ms":0}\n!say Done.')
  // Each tells which results its model had before it.
  expect(known).toEqual([0, 0, 2])
})

test('a helper works beside the chat with its own stream and reports', async () => {
  const server = await TestServer.start()
  const client = await server.connect()
  const chat = await client.newChat()
  const task = JSON.stringify({
    description: 'Count files',
    prompt: '!call LS {}\n!retry 1 Overloaded\n!say Three files.',
  })
  const frames = await client.say(chat, `!call Task ${task}\n!say The helper says: $result`)
  // Frames of a helper carry its id and those of the chat none, which keeps the two streams apart
  // on one socket.
  const own = frames.filter(({ subagent_id }) => subagent_id === undefined)
  const helpers = frames.filter(({ subagent_id }) => subagent_id !== undefined)
  expect(textOf(own)).toBe('The helper says: Three files.')
  expect(textOf(helpers)).toBe('Three files.')
  const states = frames
    .filter(({ type }) => type === 'update_subagent_state')
    .map(({ subagents }) => (subagents as Json[])[0]!)
  expect(states[0]).toMatchObject({ status: 'pending', description: 'Count files' })
  // The retry tells the helper's one call again, but it is counted once.
  expect(states.at(-1)).toMatchObject({ status: 'completed', tool_calls: 1, error: null })
  // Nothing counts on while it works, so its time is told at the end.
  const times = states.map(state => state.duration_ms as number)
  // The first state with a time above 0 must be the completed one; every state before it has to
  // say 0.
  expect(times.findIndex(ms => ms > 0)).toBe(states.findIndex(({ status }) => status === 'completed'))
  // Its conversation isn't one of the person's.
  const { conversations } = await client.request('conversation_list', {
    query: { agent_id: chat.agent_id, limit: 100 },
  })
  // The helper's conversation is stored, but hidden, so the list stays empty.
  expect(conversations).toEqual([])
})

test('whoever sent a helper that failed half-way is told that some of it may be done', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const task = { description: 'Invite', prompt: '!call LS {}\n!fail Overloaded.' }
  // The error's own words come first and the warning follows; waiting for the helper or not, the
  // wording is the same.
  const said = 'Overloaded. A part of its task may be done already: look before you have that done again.'
  expect(textOf(await client.say(chat, `!call Task ${JSON.stringify(task)}\n!say $result`))).toBe(said)
  await client.say(chat, `!call Task ${JSON.stringify({ ...task, run_in_background: true })}\n!say Sent.`)
  // In the background the failure comes as a message of its own, so the history is read until it
  // is there.
  await expect.poll(async () => JSON.stringify(await client.history(chat))).toContain(`<result>${said}`)
})

test('a long talk with the built-in model stays word for word for the next one', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  // Three messages of over 60,000 letters each, far more than an ordinary talk, to see that
  // nothing is summed up or dropped.
  for (const letter of ['x', 'y', 'z']) await client.say(chat, `${letter.repeat(60_000)} Ana.\n!say Noted.`)
  const listed = await client.history(chat)
  // Six messages in plain alternation; a summary or a missing message would break the pattern.
  expect(listed.map(({ message_type }: Json) => message_type)).toEqual(
    Array(3).fill(['user_message', 'assistant_message']).flat(),
  )
})

test('a PDF on the disk is read page by page, and one that can’t be says why', async () => {
  const client = await (await TestServer.start()).connect()
  const chat = await client.newChat()
  const pages = [Array.from({ length: 30 }, (_, line) => `Line ${line}`), ['The bill is 42 euros']]
  writeFileSync(join(client.folder, 'bill.pdf'), pdfOf(pages))
  writeFileSync(join(client.folder, 'scan.pdf'), pdfOf([[' ']]))
  writeFileSync(join(client.folder, 'broken.pdf'), '%PDF-1.4')
  const read = async (input: object) =>
    textOf(await client.say(chat, `!call Read ${JSON.stringify(input)}\n!say $result`))
  expect(await read({ file_path: 'bill.pdf', offset: 30 })).toBe(
    '30\tLine 28\n31\tLine 29\n32\t\n33\t--- Page 2 ---\n34\tThe bill is 42 euros',
  )
  expect(await read({ file_path: 'bill.pdf', limit: 1 })).toMatch(
    /^1\t--- Page 1 ---\n\(33 more lines, from offset 2\.\)$/,
  )
  // Its only page holds a space, which counts as no text.
  expect(await read({ file_path: 'scan.pdf' })).toContain('is a PDF without text: its 1 page may be scanned.')
  expect(await read({ file_path: 'broken.pdf' })).toContain('It may be damaged, or protected by a password.')
})
