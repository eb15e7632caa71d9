/*
 * Runs a real test server against scripted model servers and checks when a companion reflects on
 * its chats, what the model then gets to read, and what happens when a reflection fails, is cut
 * off or has to wait. A typical test sets a trigger, says numbered facts and then looks through
 * the recorded requests for those that `isReflection` recognises. Reflections run beside the chat,
 * so the tests poll or wait for a frame with `subagents` before they compare. The numbers in the
 * facts show what was read, in which order, and whether something was left out or read twice.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { globSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { handCommit } from '../../../ground/marks/hand-commit.ts'
import { serveOnLoopback } from '../../loopback.fixture.ts'
import { answerAsModelServer, startModelServer } from '../../model-server.fixture.ts'
import { listOf, playProvider } from '../models/fixture/played-provider.ts'
import { chatCall, chatStream, refusal, says } from '../models/fixture/wire-formats.ts'
import type { Json } from '../protocol/frames.ts'
import { TestServer } from '../server.fixture.ts'

type Answering = Parameters<typeof startModelServer>[0]
type Asked = Parameters<Answering>[0]

/**
 * The messages stay JSON, so a line break in them is a backslash and an `n`; the patterns below
 * match it as `\\n`.
 */
const textOf = ({ messages }: Asked) => JSON.stringify(messages)
/**
 * The first phrase marks a reflection, the second the pass that checks one. Follow-up requests
 * after a tool call still contain the phrase, so one reflection can count several times.
 */
const isReflection = (asked: Asked) => /Reflect on the conversation|You have reflected/.test(textOf(asked))
/**
 * Sorted, so that a comparison doesn't depend on the order in which tools are sent. A request
 * without tools gives an empty list.
 */
const toolsOf = ({ tools = [] }: Asked) => tools.map(tool => tool.function.name).sort()

/**
 * The provider has to be connected before the chat is made, because the chat's settings name one
 * of its models. `settings` is handed back so that further chats can use the same model.
 */
async function companion(answer: Answering) {
  const { url, asked } = await startModelServer(answer)
  const server = await TestServer.start()
  const client = await server.connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const settings = { execution_settings: { model: 'openai-compatible/large' } }
  return { server, client, asked, settings, chat: await client.newChat(settings) }
}

test('a companion that was never set reflects after 25 replies, in whatever chats and however often it is closed', async () => {
  const { server, client, asked, settings, chat } = await companion(() => 'Noted.')
  // These 13 replies and the 12 in the second chat make 25. No reflection settings are sent, so
  // this is what holds by default.
  for (let turn = 1; turn <= 13; turn++) await client.say(chat, `fact-${turn}`)
  await server.end()
  // The same home is used again, so the count has to outlive the first server. The model server
  // runs on, and `asked` goes on collecting.
  const next = await (await TestServer.start({ home: server.home })).connect()
  const { conversation } = await next.request('conversation_create', { body: { agent_id: chat.agent_id } })
  const other = await next.open({ agent_id: chat.agent_id, conversation_id: conversation.id }, settings)
  for (let turn = 14; turn <= 25; turn++) {
    // Checked before each further message, the last time after 24 replies, so a reflection that
    // came too early would be found here.
    expect(asked.filter(isReflection)).toEqual([])
    await next.say(other, `fact-${turn}`)
  }
  await expect.poll(() => asked.filter(isReflection).length).toBe(1)
  const [reflection] = asked.filter(isReflection)
  // The line break after `fact-1` keeps `fact-13` from matching in its place. Facts 1 to 13 come
  // from the first chat and 14 to 25 from the second, and one reflection reads both.
  expect(textOf(reflection!)).toMatch(/fact-1\\n[\s\S]*fact-13[\s\S]*fact-25/)
  expect(toolsOf(reflection!)).not.toContain('Bash')
})

test('a restored copy reflects on all that was said since its companion last did, also without tools', async () => {
  // A reflection is answered with a note until the result `Saved person.md` stands in the request.
  // Without that check the model would ask for the same note again and again.
  const { server, client, asked, settings, chat } = await companion(request => {
    if (!isReflection(request) || textOf(request).includes('Saved person.md')) return 'Noted.'
    return { tool: 'memory_insert', input: { path: 'person.md', text: 'Has a fact.', description: 'The person' } }
  })
  const reflection = { trigger: 'step-count', step_count: 2, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings: reflection })
  for (const fact of ['fact-1', 'fact-2']) await client.say(chat, fact)
  const changes = () => client.ask('memory_history', { agent_id: chat.agent_id, file_path: 'person.md', limit: 3 })
  // The first reflection has to be in the history of the notes before anything else is said, since
  // the restored copies are to go on from there.
  await expect.poll(changes).toMatchObject({ commits: [{ message: expect.stringContaining('reflection') }] })
  // Git knows whole seconds.
  await wait(1000)
  // Three replies follow without tools, though two are enough for a reflection. The copy below
  // still has to read all three facts.
  await client.open(chat, { execution_settings: { ...settings.execution_settings, allowed_tools: [] } })
  for (const fact of ['fact-3', 'fact-4', 'fact-5']) await client.say(chat, fact)
  /** What is said next is reflected on with what is made up for. */
  async function restored(next: string[]) {
    // No backup has it.
    rmSync(join(server.home, '.letta/unread.json'))
    // `asked` also holds what was sent before the restart; requests from here on belong to this
    // copy.
    const before = asked.length
    const copy = await TestServer.start({ home: server.home })
    const person = await copy.connect()
    await person.open(chat, settings)
    // Two facts reach the `step_count` of 2 and set the reflection off.
    for (const fact of next) await person.say(chat, fact)
    const reflections = () => asked.slice(before).filter(isReflection)
    // The second question follows the note.
    await expect.poll(() => reflections().length).toBeGreaterThan(1)
    // The next copy starts in the same home, and the files are changed by hand in between, so this
    // one has to be gone first.
    await copy.end()
    // The first request shows what the reflection was given to read; the later ones repeat it
    // along with the tool's result.
    return textOf(reflections()[0]!).match(/fact-\d/g)
  }
  await server.end()
  expect(await restored(['fact-6', 'fact-7'])).toEqual(['fact-3', 'fact-4', 'fact-5', 'fact-6', 'fact-7'])

  // Its dreams were switched off years ago.
  const store = join(server.home, '.letta/lc-local-backend')
  // No argument has a space in it, so the line can be split at spaces. `--date` moves the author
  // date of the newest commit to 2020.
  const git = '-c user.name=Wren -c user.email=wren@localhost commit --amend --no-edit --date=2020-01-01'
  execFileSync('git', git.split(' '), { cwd: join(store, 'memfs', chat.agent_id, 'memory') })
  const [transcript] = globSync(join(store, 'conversations/*/messages.jsonl'))
  // 1600000000000 is in September 2020, later than the date given to the commit. By date alone the
  // old messages would still be waiting, yet the copy is expected to read just the two new ones.
  writeFileSync(transcript!, readFileSync(transcript!, 'utf8').replace(/"timestamp":\d+/g, '"timestamp":1600000000000'))
  expect(await restored(['fact-8', 'fact-9'])).toEqual(['fact-8', 'fact-9'])
})

test('changes that are to be checked come from a second pass, which alone has the instructions', async () => {
  // The first pass answers in words alone. The second, known by `You have reflected`, writes the
  // note and ends once the note is saved.
  const { client, asked, chat } = await companion(request => {
    if (!isReflection(request)) return 'Hello.'
    if (!textOf(request).includes('You have reflected')) return 'Add to person.md: lives in Graz.'
    const input = { path: 'person.md', text: 'Lives in Graz.', description: 'The person' }
    return textOf(request).includes('Saved person.md') ? 'I noted it.' : { tool: 'memory_insert', input }
  })
  // With a `step_count` of 1 a single reply sets off both passes.
  const settings = { trigger: 'step-count', step_count: 1, merge: 'explicit', merge_instructions: 'Keep the names.' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings })
  await client.say(chat, 'I live in Graz.')
  const read = () => client.request('read_memory_file', { agent_id: chat.agent_id, path: 'person.md' })
  // Until the note exists the request may fail; the empty object in its place doesn't match, so
  // the poll tries again.
  await expect.poll(async () => (await read().catch(() => ({}))) as Json).toMatchObject({ success: true })
  const hasEnded = ({ status }: Json) => status === 'completed'
  // The two passes show up as two subagents, and both have to be through before their requests are
  // compared.
  await client.frame(({ subagents }) => (subagents as Json[])?.filter(hasEnded).length === 2)
  // There is a third match, the request that carries the tool's result; the first two are the
  // openings of the passes.
  const [first, second] = asked.filter(isReflection)
  // `memory_insert`, with which the second pass writes, is missing from this list.
  expect(toolsOf(first!)).toEqual(['Memory', 'Skill', 'conversation_search'])
  expect(textOf(first!)).not.toContain('Keep the names.')
  // The second pass reads the instructions first and then what the first pass answered.
  expect(textOf(second!)).toMatch(/Keep the names\.[\s\S]*Add to person\.md/)

  // The instructions stay in the settings while `merge` is `auto`, so what is checked is that they
  // aren't sent, not that they are gone.
  const plain = { ...settings, merge: 'auto' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings: plain })
  const before = asked.length
  await client.say(chat, 'And I sail.')
  await expect.poll(() => asked.slice(before).filter(isReflection).length).toBe(1)
  expect(textOf(asked.slice(before).find(isReflection)!)).not.toContain('Keep the names.')
})

test('a reflection is told what the person changed in the notes since the chat spoke of it', async () => {
  const { client, asked, chat } = await companion(() => 'Hello.')
  // The first message counts one reply, then the notes are changed, and the second message sets
  // off the reflection that has to tell of it.
  const settings = { trigger: 'step-count', step_count: 2, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings })
  await client.say(chat, 'Sven is ill.')
  const file = { agent_id: chat.agent_id, path: 'sven.md' }
  const content = '---\nname: sven\ndescription: A cousin\n---\n- Ill\n- Sings\n'
  // This message isn't made by `handCommit`, and the commit is missing from the list expected
  // below.
  await client.request('write_memory_file', { ...file, content, commit_message: 'Note that Sven is ill' })
  // `path` comes after the spread, so the helper can write files other than `sven.md`.
  const edit = (path: string, content: string) =>
    client.request('write_memory_file', { ...file, path, content, commit_message: handCommit('Edit', path) })
  const recipes = '---\nname: recipes\ndescription: Recipes\n---\n- Bread\n'
  // 2,000 lines of `- Flour` are 16,000 characters, and those of `- Leek` further down 14,000. The
  // small change to `sven.md` between them still has to be shown with its line.
  await edit('bread.md', recipes + '- Flour\n'.repeat(2_000))
  await edit(file.path, content.replace('- Ill\n', ''))
  await edit('soup.md', recipes + '- Leek\n'.repeat(2_000))
  await client.request('delete_memory_file', { ...file, commit_message: handCommit('Delete', file.path) })
  await client.say(chat, 'What shall I cook?')
  await expect.poll(() => asked.filter(isReflection).length).toBe(1)
  // The newest change comes first: the deletion, soup, `sven.md`, then bread. In `-- Ill` the
  // first dash marks a removed line and the second belongs to the note. Right after the changes
  // the quoted chat begins with `>`.
  expect(textOf(asked.find(isReflection)!)).toMatch(
    /by hand\. [^\\]*said again later:\\n- [^\\]*: Delete sven\.md in Tallowmere\\n.* {2}-- Sings\\n- [^\\]*: Edit soup.* Edit sven\.md in Tallowmere\\n {2}-- Ill\\n- [^\\]*: Edit bread.*\\n\\n>/,
  )
})

test('a model without tools can’t reflect and says so, and what was said waits for one that can', async () => {
  const tulips = { path: 'person.md', text: 'Likes tulips.', description: 'The person' }
  const { url, chats } = await playProvider({
    '/v1/models': listOf('gemma', 'large'),
    '/chat/completions'({ body, text }) {
      // With tools this model refuses; without them it claims to have written a note, which it
      // can't have done. The test expects neither to pass for a reflection.
      if (body.model === 'gemma')
        return body.tools ? refusal(400, 'gemma does not support tools') : says('I added to your file: likes tulips.')
      // The dream with `Birds` is recognised by this phrase. It has to be checked before the
      // general case, which would answer with a tool call and so change a note.
      if (text.includes('Look at this above all')) return says('I kept it.')
      if (!text.includes('Reflect on the conversation') || text.includes('Saved person.md')) return says('Noted.')
      return chatStream([chatCall('call_keep', 'memory_insert', tulips)], 'tool_calls')
    },
  })
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/gemma' } })
  const settings = { trigger: 'step-count', step_count: 2, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings })
  const dream = { runtime: chat, command_id: 'dream', args: '' }
  await client.say(chat, 'I like tulips.')
  // Asked for outright, the reflection has to fail and name the model, so that the person learns
  // why.
  const { success, output } = await client.ask('execute_command', dream)
  expect([success, output]).toEqual([false, expect.stringContaining('gemma can’t use tools')])
  // This second reply reaches the `step_count` while the chat is still with gemma.
  await client.say(chat, 'Very much.')
  // From here on a model with tools answers. The commit polled for below can come from it alone,
  // as gemma refuses tools.
  await client.open(chat, { execution_settings: { model: 'openai-compatible/large' } })
  for (const text of ['Hello', 'And?']) await client.say(chat, text)
  const changes = () => client.ask('memory_history', { agent_id: chat.agent_id, file_path: 'person.md', limit: 3 })
  await expect.poll(changes).toMatchObject({ commits: [{ message: expect.stringContaining('reflection') }] })
  // These 14,000 characters give the compaction something to summarise.
  await client.say(chat, `Look at this: ${'a bird '.repeat(2_000)}`)
  await client.request('execute_command', { ...dream, command_id: 'compact' })
  // This model answers without a tool call, so the runtime's own line about unchanged notes is
  // expected behind its words.
  const idle = await client.ask('execute_command', { ...dream, args: 'Birds' })
  expect(idle.output).toBe('I kept it.\n\n(No note was changed.)')
  // `Noted.` is what the scripted model answered when it was asked for the summary.
  expect(chats().at(-1)!.text).toContain('> Summary of earlier messages: Noted.')
  const reflection = chats().find(({ body, text }) => body.model === 'large' && text.includes('Reflect on'))
  // What was said while gemma answered is there too, with its speaker, weekday, date and time.
  expect(reflection!.text).toMatch(/Person, \w+day \d{4}-\d\d-\d\d \d\d:\d\d .*: I like tulips\./)
})

test('a reflection reads all that was said, in pieces, and goes on after the next reply when it is too much', async () => {
  // One entry for each request, so the pieces can be counted as well as their facts.
  const read: string[][] = []
  const { client, chat } = await companion(request => {
    if (isReflection(request)) read.push(textOf(request).match(/fact-\d+/g) ?? [])
    return 'Noted.'
  })
  const settings = { trigger: 'step-count', step_count: 6, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings })
  const idle = ({ subagents }: Json) => (subagents as Json[])?.every(({ status }) => status === 'completed')
  // `and so on ` has ten characters, so each message has about 45,000 and the six together
  // 270,000, which is read in several requests.
  for (let turn = 1; turn <= 6; turn++) await client.say(chat, `fact-${turn} ${'and so on '.repeat(4_500)}`)
  await expect.poll(() => read.length).toBe(4)
  // The first round has to be over, so that `fact-7` starts the next one and doesn't arrive in the
  // middle of it.
  await client.frame(idle, client.frames.length - 1)
  // One reply is far from the `step_count` of 6; what was left unread is what makes the reflection
  // go on.
  await client.say(chat, 'fact-7')
  // Joined together, the pieces have to hold each fact once and in order, so a piece that was
  // skipped or read again would show.
  await expect.poll(() => read.flat()).toEqual(Array.from({ length: 7 }, (_, index) => `fact-${index + 1}`))
  // Four requests before `fact-7` and two after it.
  expect(read).toHaveLength(6)
})

// The numbers are how many reflections have failed in all after `fact-2`, `fact-3` and `fact-4`.
// One that saved a note before it went in circles fails once and isn't repeated; the others are
// tried three times with the same text before they go on.
test.each([
  ['notes and goes in circles over', [1, 1, 1]],
  ['only goes in circles over', [1, 2, 3]],
  ['goes in circles, while somebody else notes something, over', [1, 2, 3]],
  ['is refused', [1, 2, 3]],
])('a reflection that %s what it reads goes on behind it', async (how, failures) => {
  // A set, because a repeated attempt reads the same facts and is to count once.
  const read = new Set<string>()
  const { url } = await playProvider({
    '/v1/models': listOf('large'),
    async '/chat/completions'({ text }) {
      if (!text.includes('Reflect on the conversation')) return says('I see.')
      const facts = (text.match(/fact-\d/g) ?? []).join(' ')
      read.add(facts)
      // The note is written before the reflection has a tool result, so it falls within the
      // reflection's time without being its work. The random number makes the content differ at
      // each attempt. `client` is declared further down, but is set by the time a request arrives.
      if (how.includes('while') && !text.includes('"role":"tool"')) {
        const note = { path: 'tea.md', content: `---\nname: tea\ndescription: Tea\n---\n${Math.random()}` }
        await client.request('write_memory_file', { agent_id: chat.agent_id, ...note, commit_message: 'Tea' })
      }
      // What comes behind the difficult piece is answered plainly, so that reflection can
      // complete.
      if (!facts.includes('fact-1')) return says('Noted.')
      if (how === 'is refused') return refusal(400, 'The response was filtered.')
      const note = chatCall('', 'memory_insert', { path: 'facts.md', text: 'Known.', description: 'Facts' })
      // Each request that holds `fact-1` gets the same call again, whatever the tool returned, so
      // the reflection can't end by itself.
      return chatStream([how.startsWith('notes') ? note : chatCall('', 'Memory', {})], 'tool_calls')
    },
  })
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/large' } })
  const settings = { trigger: 'step-count', step_count: 2, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings })
  const ended = (wanted: string, count: number) =>
    client.frame(({ subagents }) => (subagents as Json[])?.filter(({ status }) => status === wanted).length === count)
  await client.say(chat, 'fact-1')
  // The index starts at 0, so the three rounds say `fact-2`, `fact-3` and `fact-4`.
  for (const [index, count] of failures.entries()) {
    await client.say(chat, `fact-${index + 2}`)
    await ended('failed', count)
  }
  await ended('completed', 1)
  // The second piece starts at `fact-3`: nothing of the first is read along with it, and what was
  // said during the attempts isn't lost.
  expect([...read]).toEqual(['fact-1 fact-2', 'fact-3 fact-4'])
})

test('on a server that answers one at a time a reflection lets the person go first, and is made up for', async () => {
  const { client, chat } = await companion(() => 'Hello.')
  let reflections = 0
  let isFree: Promise<unknown> = Promise.resolve()
  // The first reflection is never answered, so it holds the server until its connection is closed.
  const answering = answerAsModelServer(request => {
    if (!isReflection(request)) return 'Here I am.'
    return ++reflections === 1 ? new Promise<never>(() => {}) : 'I noted nothing.'
  })
  const { url } = await serveOnLoopback(async (request, response) => {
    const before = isFree
    // `isFree` is replaced before the first wait, so requests queue in the order they arrive. A
    // response also closes when its client hangs up, which is how an abandoned reflection makes
    // room for the next request.
    isFree = once(response, 'close')
    await before
    await answering(request, response)
  })
  // The same provider is connected again with another address, so the chat's model is now answered
  // by the queueing server.
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: `${url}/v1` } })
  const settings = { trigger: 'step-count', step_count: 1, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings })
  await client.say(chat, 'Hello')
  await expect.poll(() => reflections).toBe(1)
  // With the trigger off the next reply can't set off a reflection of its own; the second one
  // counted below is the first made up for.
  await client.request('set_reflection_settings', {
    runtime: chat,
    scope: 'global',
    settings: { ...settings, trigger: 'off' },
  })
  // This would wait for ever if the reflection kept its place.
  expect((await client.say(chat, 'Are you there?')).at(-1)).toMatchObject({ success: true })
  await client.frame(({ subagents }) => (subagents as Json[])?.[0]?.status === 'completed')
  expect(reflections).toBe(2)
})

test('a reflection that the end of the runtime cuts off is made up for after the next reply', async () => {
  // No reflection is ever answered here, so the test looks at what the requests contain and not at
  // notes.
  const { server, client, asked, settings, chat } = await companion(request =>
    isReflection(request) ? new Promise<never>(() => {}) : 'Hello.',
  )
  const reflecting = { trigger: 'step-count', step_count: 2, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings: reflecting })
  for (const fact of ['fact-1', 'fact-2']) await client.say(chat, fact)
  await expect.poll(() => asked.filter(isReflection).length).toBe(1)
  // As on Windows, and when the power fails.
  await server.end('SIGKILL')
  // The same home brings back what the killed server had stored, while the model server and its
  // list `asked` have gone on.
  const next = await (await TestServer.start({ home: server.home })).connect()
  // One reply is less than the `step_count` of 2, so it is the interrupted reflection that makes
  // the difference.
  await next.say(await next.open(chat, settings), 'fact-3')
  await expect.poll(() => asked.filter(isReflection).length).toBe(2)
  // The last request has to hold the facts from before the kill together with the new one.
  expect(textOf(asked.findLast(isReflection)!)).toMatch(/fact-1[\s\S]*fact-3/)
})

/** What the answered reflections read of `fact-1` and the like. One that gave way is asked again with the same. */
function readings() {
  const read = new Set<string>()
  const answer = (asked: Asked) => {
    // The facts of a request are joined into one string, and the set drops a request that reads
    // the same again. `Summary of earlier` is matched too, so a summary read in place of the
    // messages would show.
    read.add((textOf(asked).match(/(?:fact|answer)-\d|Summary of earlier/g) ?? []).join(' '))
    return 'Noted.'
  }
  return { read, answer }
}

test('a companion has one reflection at a time, and the next reads what was said or being said meanwhile', async () => {
  const { read, answer } = readings()
  // Holds back the answer to `fact-2` until the test lets it go, so that a reflection can start in
  // the meantime.
  const late = Promise.withResolvers<void>()
  const { client, settings, chat } = await companion(async request => {
    if (isReflection(request)) return answer(request)
    if (!textOf(request).includes('fact-2')) return 'I see.'
    await late.promise
    return 'answer-2'
  })
  const reflecting = { trigger: 'step-count', step_count: 3, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings: reflecting })
  const { conversation } = await client.request('conversation_create', { body: { agent_id: chat.agent_id } })
  const other = await client.open({ agent_id: chat.agent_id, conversation_id: conversation.id }, settings)
  await client.say(other, 'fact-1')
  // Not awaited, since this reply can't come before `late` is resolved.
  const saying = client.say(other, 'fact-2')
  // With `fact-1` these make three replies in two chats, enough for the first reflection.
  for (const fact of ['fact-3', 'fact-4']) await client.say(chat, fact)
  // The answer is released only when the reflection has shown up, so it comes too late to be read
  // by it.
  await client.frame(({ subagents }) => (subagents as Json[])?.length === 1)
  late.resolve()
  await saying
  for (const fact of ['fact-5', 'fact-6', 'fact-7']) await client.say(chat, fact)
  // `fact-2` is read twice: first without its answer, then again in front of `answer-2`, so that
  // the answer has its question beside it.
  await expect.poll(() => [...read]).toEqual(['fact-1 fact-2 fact-3 fact-4', 'fact-2 answer-2 fact-5 fact-6 fact-7'])
  const isAtWork = ({ status }: Json) => status === 'pending' || status === 'running'
  // Frames without `subagents` count as 0. The highest number over all frames shows whether two
  // were ever at work together.
  const atOnce = client.frames.map(({ subagents }) => (subagents as Json[])?.filter(isAtWork).length ?? 0)
  expect(Math.max(...atOnce)).toBe(1)
})

test('a reflection takes a helper’s report for no words of the person', async () => {
  const { client, asked, settings } = await companion(() => 'Noted.')
  const chat = await client.newChat({ execution_settings: { model: 'built-in/companion' } })
  const task = { description: 'Look', prompt: '!say It rains.', run_in_background: true }
  // The task runs in the background, so this reply can end before the helper's report is there.
  await client.say(chat, `!call Task ${JSON.stringify(task)}`)
  await expect.poll(async () => JSON.stringify(await client.history(chat))).toContain('It rains.</result>')
  // The chat began with the built-in model; the reflection has to go to the scripted server for
  // its request to be in `asked`.
  await client.open(chat, settings)
  await client.ask('execute_command', { runtime: chat, command_id: 'dream', args: '' })
  // `[^>]*` can't cross into another quoted line, so the label `Notice` has to belong to the
  // report itself.
  expect(textOf(asked.find(isReflection)!)).toMatch(/> Notice, [^>]*: <task-notification>/)
})

test('a reflection reads what was said through tools: on Telegram, aloud, and in answer to a question', async () => {
  const { client, asked, settings } = await companion(() => 'Noted.')
  const chat = await client.newChat({ execution_settings: { model: 'built-in/companion' } })
  // Each line is a call, with its result behind `=>`. The replacement takes away the indentation,
  // so that each line begins with `!call`.
  await client.say(
    chat,
    `!call MessageChannel {"channel":"telegram","message":"Which boat?"} => Taken
    !call mcp__voice__voice_message {"text":"The blue one!"} => Saved
    !call ask_user_question {} => The user answered:\\n- And which day?\\n  Answer: Monday`.replace(/^ +/gm, ''),
  )
  // The answer has to name a tool call, so the first id in the history is taken.
  const { tool_call_id: toolCallId } = (await client.history(chat)).find(({ tool_call_id }: Json) => tool_call_id)
  const answered = JSON.stringify({ toolCallId, answers: { 'Which pier?': 'The old one' } })
  const response = `<ask-user-question-response>${answered}</ask-user-question-response>`
  // This arrives wrapped as a notification like a helper's report, yet below it has to be read as
  // words of the person.
  await client.say(chat, `<task-notification>\n${response}\n</task-notification>`)
  await client.open(chat, settings)
  await client.ask('execute_command', { runtime: chat, command_id: 'dream', args: '' })
  const read = textOf(asked.find(isReflection)!)
  // What was sent and what was spoken both stand under the companion's name, though they were
  // arguments of tool calls.
  expect(read).toMatch(/A small built-in program: Which boat\?.*The blue one!/)
  // The answer has several lines, and the second has to be quoted with a `>` of its own.
  expect(read).toMatch(/Person, [^>]*: The user answered:.*> - And which day\?/)
  expect(read).toMatch(/Person, [^>]*: - Which pier\?/)
})

test('a reflection reads what was summarised and what was stopped, and what others say apart', async () => {
  const { read, answer } = readings()
  const { server, client, chat } = await companion(request => {
    if (isReflection(request)) return answer(request)
    // The last message alone is looked at, so `fact-4` hangs while it is being answered but not
    // when it is history in a later request.
    return /fact-4(?!.*fact-5)/.test(JSON.stringify(request.messages.at(-1))) ? new Promise<never>(() => {}) : 'I see.'
  })
  // The reflection hangs on the compaction here; the few replies of this test stay below 25.
  const settings = { trigger: 'compaction-event', step_count: 25, merge: 'auto', merge_instructions: '' }
  await client.request('set_reflection_settings', { runtime: chat, scope: 'global', settings })
  const compact = async (fact: string) => {
    await client.say(chat, `${fact} ${'and so on '.repeat(1_000)}`)
    await client.request('execute_command', { runtime: chat, command_id: 'compact', args: '' })
  }
  await client.say(chat, 'fact-1')
  await compact('fact-2')
  // The reflection after the compaction is expected to include this message as well.
  await client.say(chat, 'fact-3')
  await client.frame(({ subagents }) => (subagents as Json[])?.[0]?.status === 'completed')
  // It isn't over yet, and a stop now would have it made up for.
  await expect.poll(() => readFileSync(join(server.home, '.letta', 'unread.json'), 'utf8')).not.toContain('isAtWork')

  const stopped = client.say(chat, 'fact-4')
  // The turn has to be under way before it is aborted, or there would be nothing to stop.
  await client.frame(({ delta }) => JSON.stringify(delta ?? '').includes('fact-4'))
  await client.request('abort', { runtime: chat })
  await stopped
  // One guest the person knows and one they don't; neither fact may turn up in what is read.
  for (const [known, fact] of [
    [true, 'fact-5'],
    [false, 'fact-8'],
  ]) {
    const tag = `<channel-notification chat_id="7" sender_known="${known ? 'yes' : 'no'}">`
    const guest = { mode: 'standard', known, origin: { channel: 'telegram', accountId: 'bot', chatId: '7' } }
    const payload = { kind: 'message', content: `${tag}\n${fact}\n</channel-notification>`, otid: fact, guest }
    await client.request('input', { runtime: chat, payload })
    // The turn is recognised by the `otid` it was sent with, so the next guest waits for the right
    // one.
    await client.frame(({ type, otids }) => type === 'turn_finished' && (otids as string[]).includes(`${fact}`))
  }
  await compact('fact-6')
  await client.say(chat, 'fact-7')
  // The messages from before each compaction are read themselves, with no summary in their place.
  // `fact-4` is there although its reply was stopped, and the guests' `fact-5` and `fact-8` are
  // not.
  await expect.poll(() => [...read]).toEqual(['fact-1 fact-2 fact-3', 'fact-4 fact-6 fact-7'])
})

// For `none` the list has to match exactly; for `codex` further tools may be there besides these.
test.each([
  ['none', ['Skill']],
  ['codex', ['AskUserQuestion', 'Bash', 'Memory', 'Skill', 'conversation_search']],
])('the toolset "%s" holds in a chat that is made afterwards', async (id, names) => {
  const { client, asked, settings, chat } = await companion(() => 'Hello.')
  await client.request('update_toolset', { runtime: chat, toolset_preference: id })
  // The toolset was chosen in the first chat, and this conversation of the same agent is made
  // after it without choosing one.
  const { conversation } = await client.request('conversation_create', { body: { agent_id: chat.agent_id } })
  const later = await client.open({ agent_id: chat.agent_id, conversation_id: conversation.id }, settings)
  await client.say(later, 'Hello')
  expect(toolsOf(asked.at(-1)!)).toEqual(id === 'none' ? names : expect.arrayContaining(names))
})
