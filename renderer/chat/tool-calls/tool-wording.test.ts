/*
 * Pins down the wording of tool calls: describeTool turns a name and raw input into label and
 * detail, toolLabel turns a bare name into words, toolSummary and relativeToFolder shorten
 * arguments, and the channel functions word a send and its outcome. Inputs include blank, wrongly
 * typed and missing values, because arguments come as unknown data. The tests share no state.
 */
import { expect, test } from 'vitest'
import type { ToolRow } from '../../store/rows/rows.ts'
import { channelApp, channelOperation, channelOutcome, channelReply, channelTarget } from './channel-wording.ts'
import { toolSummary } from './tool-input.ts'
import { describeTool, relativeToFolder, toolLabel } from './tool-wording.ts'

// Each entry is a tool name, its input and the whole expected description. No call state is
// passed, so the labels are those of the default 'done'.
test.each([
  ['Read', { file_path: ' ', path: 'a.md' }, { label: 'Read a file', detail: 'a.md' }],
  ['Bash', { command: ['ls', '-l'] }, { label: 'Ran a command', detail: 'ls -l' }],
  ['Bash', { description: 'List files', command: 'ls' }, { label: 'Ran a command', detail: 'List files' }],
  ['obsidian_write', { mode: 'append', path: 'Day.md' }, { label: 'Added to a note', detail: 'Day.md' }],
  [
    'obsidian_write',
    { mode: 'replace', path: 'Day.md', old_string: 'a' },
    { label: 'Changed a note', detail: 'Day.md' },
  ],
  ['Memory', { path: 'MEMORY.md' }, { label: 'Looked at memory', detail: 'MEMORY.md' }],
  ['memory', { label: 'human' }, { label: 'Updated memory', detail: 'human' }],
  ['?', { command: 'ls' }, { label: 'Result of an earlier step', detail: '' }],
  ['WebSearchTool', null, { label: 'Web Search Tool', detail: '' }],
  ['constructor', 'text', { label: 'Constructor', detail: '' }],
  ['mcp__github__create_issue', { title: 'Bug' }, { label: 'Create issue', detail: '', account: 'github' }],
  ['mcp__signy__look_eb4cc25692a1a58c', {}, { label: 'Look', detail: '', account: 'signy' }],
  [
    'mcp__voice_box__voice_message',
    { text: 'Hi' },
    { label: 'Made a voice message', detail: 'Hi', account: 'voice box' },
  ],
  [
    'MessageChannel',
    { channel: 'discord-work', message: 'See **this**\n`now`' },
    {
      label: 'Sent to Discord',
      detail: 'See this now',
      channel: 'discord',
      account: 'discord-work',
      message: 'See **this**\n`now`',
    },
  ],
  [
    'message_channel',
    { action: 'upload-file', media: 'C:\\pictures\\cat.png' },
    { label: 'Sent a file to a channel', detail: 'cat.png', channel: '' },
  ],
])('%s is told in plain words', (name, input, told) => {
  // toEqual compares the full object, so an account or channel that turns up where none is
  // expected fails too.
  expect(describeTool(name, input)).toEqual(told)
})

test("a connector's tool is asked for by name", () => {
  // The 16 hex digits at the end are cut off, "mcp__" goes, and the remaining "__" becomes ": ".
  expect(toolLabel('mcp__signy__look_eb4cc25692a1a58c')).toBe('Signy: look')
  expect(toolLabel('create_issue')).toBe('Create issue')
})

test('arguments are shortened without losing what they say', () => {
  // An empty command list still counts as the answer, so the path isn't used. A blank string or a
  // list of non-strings is passed over.
  expect(toolSummary({ command: [], path: 'a' })).toBe('')
  expect(toolSummary({ command: ' ', cmd: [1], path: 'a' })).toBe('a')
  const folder = '/home/p/pr.oj/'
  // The folder's trailing slash is dropped first. A path below it loses the folder and separator,
  // while the folder alone becomes ".".
  expect(relativeToFolder('cat /home/p/pr.oj/a.txt "/home/p/pr.oj"', folder)).toBe('cat a.txt "."')
  expect(relativeToFolder('cd /home/p/pr.oj', folder)).toBe('cd .')
  // The first path goes on with "ject" instead of a separator; the second shows that the dot is
  // matched literally.
  expect(relativeToFolder('/home/p/pr.oject /home/p/prXoj/a', folder)).toBe('/home/p/pr.oject /home/p/prXoj/a')
  // Without its slash this folder is empty, so the text comes back untouched.
  expect(relativeToFolder('/a', '/')).toBe('/a')
  // In each of these the folder's text continues another path: after a letter, a closing quote, an
  // escaped space or a colon.
  for (const elsewhere of ['rm -rf /srv/home/p', 'rm "/srv"/home/p', 'rm /srv\\ /home/p/a', 'scp a b:/home/p/a'])
    expect(relativeToFolder(elsewhere, '/home/p')).toBe(elsewhere)
})

test('a channel send never claims more than its result proves', () => {
  expect(['my_slack_bot', 'Telegram', 'telegram2', ''].map(name => channelApp(name).name)).toEqual([
    'Slack',
    'Telegram',
    'Telegram2',
    'a channel',
  ])
  expect(channelTarget({ channel: 'telegram', chat_id: 42 })).toBe(
    'Requested destination · Platform: Telegram · Channel: telegram · Chat: 42',
  )
  expect(channelTarget({ thread_id: true, target: 'x' })).toBe(
    'Destination unconfirmed · missing channel, invalid thread_id · Target: x',
  )
  expect([' SEND ', 'edit', 'upload_file', 3].map(action => channelOperation({ action }))).toEqual([
    'Message attempt',
    'Channel attempt',
    'File upload attempt',
    'Message attempt',
  ])
  // A reaction yields no reply even if it carries a message; without an action the message counts
  // as one.
  expect(channelReply('MessageChannel', { action: 'react', message: 'x' })).toBeNull()
  expect(channelReply('MessageChannel', { channel: 'Signal', message: 'x' })).toEqual({ text: 'x', channel: 'signal' })

  // The cast lets each case name only the fields that matter to it. Both rows with a result are
  // still 'running', so there the result decides, not the status.
  const call = (change: Partial<ToolRow>) => ({ status: 'running', ...change }) as ToolRow
  expect(channelOutcome(call({}), true)).toBe('Sending…')
  expect(channelOutcome(call({ status: 'complete' }), true)).toBe('Delivery unconfirmed')
  expect(channelOutcome(call({ result: { content: '', isError: false } }), false)).toBe('Accepted by channel')
  expect(channelOutcome(call({ result: { content: '', isError: true } }), true)).toBe('Channel attempt failed')
})
