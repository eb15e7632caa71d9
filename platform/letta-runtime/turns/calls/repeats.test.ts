// Models that do the same again, because it is their work or because they have lost their way.
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startModelServer } from '../../../model-server.fixture.ts'
import type { Json } from '../../protocol/frames.ts'
import { TestServer } from '../../server.fixture.ts'
import { shellTool } from '../../tools/shell.ts'
import type { Tool, ToolContext } from '../../tools/tool.ts'
import { Repeats } from './repeats.ts'

interface Call {
  tool: string
  input: object
}

const call = (tool: string, input: object = {}): Call => ({ tool, input })
const bash = (command: string) => call('Bash', { command })
const edit = (old_string: string, new_string: string) => call('Edit', { file_path: 'list.md', old_string, new_string })
const insert = (text: string) => call('memory_insert', { path: 'notes.md', text })
const dentist = call('calendar_add', { title: 'Dentist', start: '2027-01-04T09:00' })
const barber = call('calendar_add', { title: 'Barber', start: '2027-01-05T09:00' })
const append = (content: string) => call('obsidian_write', { path: 'Log', content, mode: 'append' })

const turnPage = call('turn_page', { button: 'Next page' })
/**
 * The body has several words and the tool doesn't say what it leaves, so each mail counts three
 * times towards the limit of 30.
 */
const mail = call('send_email', { to: 'bo@example.org', body: 'Dinner at 8' })

/** The application's own say what they leave; all others are a connector's. */
const LEAVES: Json = {
  calendar_add: 'entry',
  calendar_delete: 'removal',
  calendar_list: 'nothing',
  obsidian_write: 'text',
}
/**
 * Those that `LEAVES` doesn't name go out without `leaves`, so they are held back by how often
 * they come without news and not by what they added.
 */
const CLIENT_TOOLS = [
  ...Object.keys(LEAVES),
  'calendar_update',
  'add_slide',
  'set_text',
  'press_key',
  'send_email',
  'turn_page',
]

/**
 * A refusal stands in place of a result. The mere warning is put behind a real result and begins
 * with a bracket, so a call that got it still counts as made.
 */
const REFUSED = /^(?:You have (?:done|made) this very .* so it wasn’t |This wasn’t )/

/** Plays the answers, and gives the calls that were made, by their names and in their order. */
async function play(answer: (step: number) => Call[] | undefined, mode = 'unrestricted') {
  // Counts the requests to the model, one answer for each. When `answer` has nothing more to give,
  // plain text ends the turn.
  let step = 0
  const { url, asked } = await startModelServer(() => answer(step++) ?? 'Done.')
  const client = await (await TestServer.start()).connect()
  await client.request('connect_provider', { provider_id: 'openai-compatible', fields: { baseUrl: url } })
  const chat = await client.newChat({ execution_settings: { model: 'openai-compatible/large' }, mode })
  // The edits and `cat list.md` need this file in the chat's folder before the turn begins.
  writeFileSync(join(client.folder, 'list.md'), '# List\n')
  const tools = CLIENT_TOOLS.map(name => ({
    name,
    description: '',
    parameters: { type: 'object' },
    leaves: LEAVES[name],
  }))
  await client.request('runtime_external_tools_update', { runtime: chat, tools })
  let results = 0
  client.socket.on('message', data => {
    const frame = JSON.parse(String(data))
    if (frame.type === 'control_request') {
      const decision = { behavior: 'deny', message: 'No.' }
      const payload = { kind: 'approval_response', request_id: frame.request_id, decision }
      client.send('input', { runtime: chat, payload })
    }
    if (frame.type !== 'external_tool_call') return
    results++
    // Five words that no page before had: "aaa bbb ccc ddd eee" at first, then "aaaa bbbb" and so
    // on. Five new words are just enough to be news. "Done (id 2)." has one word at most, since
    // ids don't count.
    const page = ['a', 'b', 'c', 'd', 'e'].map(letter => letter.repeat(results + 2)).join(' ')
    const text = frame.tool_name === turnPage.tool ? page : `Done (id ${results}).`
    const content = [{ type: 'text', text }]
    // The frame's own fields go back with the answer, so it carries whatever ids the call came
    // with.
    const answer = { ...frame, type: 'external_tool_result', content, is_error: false }
    // A slow server isn't waited for.
    setTimeout(
      () => client.socket.send(JSON.stringify(answer)),
      frame.tool_name === mail.tool && results === 3 ? 3050 : 0,
    )
  })
  const end = (await client.say(chat, 'Go')).findLast(({ type }) => type === 'turn_finished')
  const history: Json[] = await client.history(chat)
  const refused = new Set(
    history.flatMap(({ tool_return, tool_call_id }) => (REFUSED.test(String(tool_return)) ? [tool_call_id] : [])),
  )
  const calls = history.flatMap(({ tool_call }) => (tool_call ? [tool_call as Json] : []))
  // Calls that failed, were denied or named a missing tool are in here too. Left out are those
  // refused as repeats.
  const made = calls.filter(({ tool_call_id }) => !refused.has(tool_call_id)).map(({ name }) => String(name))
  return { client, end, asked, made }
}

const times = <Item>(count: number, item: Item): Item[] => Array(count).fill(item)
const slide = call('add_slide', { layout: 1 })
/**
 * More than the 20 from which the model is told, fewer than the 30 from which the call isn't made.
 */
const keys = times(25, call('press_key', { key: 'Down' }))
/**
 * Prints other digits each time, but digits aren't words, and a failed call is no news anyway.
 */
const failing = bash('date +%N; false')

// Each step is one answer, with a single call or several at once, and all of them have to be made.
// The edits back and forth pass because the file no longer has the line that they would add; the
// "---" passes because another line was added since.
test.each<[string, (Call | Call[])[]]>([
  [
    'adds five blank slides at once, and more later',
    [times(5, slide), slide, call('set_text', { text: 'End' }), slide],
  ],
  ['adds an entry again that it has deleted', [dentist, call('calendar_delete', { id: 1 }), dentist]],
  [
    'notes again what it has deleted',
    [insert('Milk'), call('memory_rethink', { path: 'notes.md', delete: true }), insert('Milk')],
  ],
  ['draws the same line between others', [append('---'), append('One'), append('---'), [append('Two'), append('---')]]],
  ['does so in a note', [insert('---'), insert('One'), insert('---'), [insert('Two'), insert('---')]]],
  ['turns forty pages', times(40, turnPage)],
  ['compares two ways', times(6, [edit('# List', '# Lust'), bash('cat list.md'), edit('# Lust', '# List')]).flat()],
  [
    'makes an edit again that a program took back',
    times(3, [edit('# List', '# List!'), bash('echo "# List" > list.md')]).flat(),
  ],
  [
    'presses a key 25 times, and again after a look or a wait',
    [...keys, call('calendar_list'), ...keys, bash('sleep 1'), ...keys],
  ],
])('a model that %s is at work', async (_, steps) => {
  const { end, made } = await play(step => steps[step] && [steps[step]].flat())
  expect(end).toMatchObject({ success: true })
  expect(made).toEqual(steps.flat().map(({ tool }) => tool))
})

// The first success clears the count, and the limit is 30. A slide then adds 1 each time and is
// made 1 + 30 = 31 times; a mail adds 3 and is sent 1 + 10 = 11 times. A failure at once adds 3
// and clears nothing, so it is made 10 times. An entry or a line is refused at its first repeat,
// unless something else was added between: Milk, Eggs, Milk makes 3.
test.each<[string, (step: number) => Call[], Json]>([
  ['fails again and again', () => [failing], { Bash: 10 }],
  ['calls what isn’t there', () => [call('Fly')], { Fly: 10 }],
  ['adds the same comment again and again', () => [slide], { add_slide: 31 }],
  ['sends the same mail again and again', () => [mail], { send_email: 11 }],
  ['adds entries again, one by one', step => [step % 2 ? dentist : barber], { calendar_add: 2 }],
  ['adds an entry again, three at once', () => times(3, dentist), { calendar_add: 1 }],
  ['adds an entry again after a look', () => [dentist, call('calendar_list')], { calendar_add: 1, calendar_list: 31 }],
  ['appends a line again', () => [append('Milk')], { obsidian_write: 1 }],
  ['notes a line again', () => times(2, insert('Milk')), { memory_insert: 1 }],
  [
    'adds a line again after a look',
    step => [step % 2 ? bash('cat list.md') : edit('# List', '# List\n- Milk')],
    { Edit: 1, Bash: 31 },
  ],
  [
    'adds two lines in turn, many at once',
    () => times(20, [insert('Milk'), insert('Eggs')]).flat(),
    { memory_insert: 3 },
  ],
  ['adds two lines in turn', step => [edit('# List', `# List\n- ${step % 2 ? 'Milk' : 'Eggs'}`)], { Edit: 3 }],
])('a model that %s is told so, and stopped', async (_, answer, counts) => {
  const { end, made, asked } = await play(answer)
  const names = Object.keys(counts)
  expect(Object.fromEntries(names.map(name => [name, made.filter(other => other === name).length]))).toEqual(counts)
  // Three answers in a row without a call that was made end the turn as failed.
  expect(end).toMatchObject({ success: false, error: expect.stringMatching(/^large went on making the same call of/) })
  expect(JSON.stringify(asked.at(-1)!.messages)).toMatch(/You have (?:done|made) this very/)
})

// The tool told of the first entry with id 1. Updates remove nothing, and "other" isn't found in
// what was told, so the entry is refused after each of them. After `remove(1)` it is free again,
// which makes two of five attempts.
test('an entry is added again only once it has been removed itself', async () => {
  const update = (id: number) => call('calendar_update', { id, title: 'Dentist' })
  const remove = (id: string | number) => call('calendar_delete', { id })
  const steps = [dentist, update(1), dentist, update(2), dentist, remove('other'), dentist, remove(1), dentist]
  const { made } = await play(step => steps[step] && [steps[step]])
  expect(made.filter(name => name === dentist.tool)).toHaveLength(2)
})

// A denial counts as 10, so three of them reach the limit of 30 and the fourth call is refused
// without a question.
test('nobody is asked more than three times about the call that they denied', async () => {
  const { client, end, asked } = await play(() => [failing], 'strict')
  expect(end).toMatchObject({ success: false })
  // After one denial the count is 10, still below 20, so the model gets the person's words with no
  // warning behind them.
  expect(asked[1]!.messages.at(-1)).toMatchObject({ content: 'No.' })
  expect(client.frames.filter(({ type }) => type === 'control_request')).toHaveLength(3)
})

/** How often a call is made that says these words, each time in another form. */
function timesMade(repeats: Repeats, command: string, tool: Tool, said: string, isError = false): number {
  // An empty context is enough, because `refusal` reads it for messages, memory tools and edits,
  // none of which are played here.
  const context = {} as ToolContext
  for (let made = 0; ; made++) {
    const next = { type: 'toolCall', id: `${made}`, name: 'Bash', arguments: { command } } as const
    if (repeats.refusal(next, tool, context)) return made
    // Lengthens each word by its own first letter, so "aaa" is "aaaa" in the second round. From a
    // tool that doesn't ask a model, five such words would be news each time.
    const text = said.replace(/\w+/g, word => word + word[0]!.repeat(made))
    repeats.note(next, tool, { content: [{ type: 'text', text }], isError }, 4_000)
  }
}

test.each([
  ['sleep 4; cat build.log', shellTool, ''],
  // Each time in other words.
  ['Find out why', { ...shellTool, asksModel: true }, 'aaa bbb ccc ddd eee'],
])('%s is asked 31 times, and again in other words', (command, tool, said) => {
  const repeats = new Repeats()
  const words = [command, `${command} `, command]
  // The added space makes another call of it. Each form's first success clears all counts, which
  // gives 1 + 30 = 31. The third run finds its count cleared by the second, but its words have
  // succeeded before, so nothing clears it again and it ends at 30.
  expect(words.map(command => timesMade(repeats, command, tool, said))).toEqual([31, 31, 30])
})

test('what is waited for in vain may fail more often than what fails at once', () => {
  // After 4 seconds a failure counts as 1 and not as 3. No success ever clears the count, hence 30
  // and not 31.
  expect(timesMade(new Repeats(), 'sleep 4; test -f done', shellTool, '', true)).toBe(30)

  // Here the waiting is done by another call between the failures, and the time since the last
  // failure has to count as well.
  const repeats = new Repeats()
  const make = (command: string, isError: boolean, ms: number) => {
    const next = { type: 'toolCall', id: command, name: 'Bash', arguments: { command } } as const
    if (repeats.refusal(next, shellTool, {} as ToolContext)) return false
    repeats.note(next, shellTool, { content: [], isError }, ms)
    return true
  }
  // Counts whole rounds of a failed test and a sleep. If each quick failure counted as 3, the test
  // would be refused after 11 rounds: the first is cleared by the sleep's first success, and ten
  // more make 30.
  let made = 0
  while (make('test -f done', true, 10) && make('sleep 4', false, 4_000)) made++
  expect(made).toBeGreaterThan(25)
})
