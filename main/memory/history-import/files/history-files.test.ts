import { expect, test } from 'vitest'
import { parseExport } from '../export/parse-export.ts'
import { claudeConversation, MAY_3, chatGptConversation as talk } from '../fixture/exports.ts'
import { renderAll } from './conversation-files.ts'
import { buildIndexes, entryFromText, withSignpost } from './history-indexes.ts'
import { ATTRIBUTION_NOTE, BRANCH_NOTE, importRecord } from './import-record.ts'
import { staleImportFiles } from './stale-files.ts'

const render = (conversations: unknown[], budget?: number, name = '') =>
  renderAll(parseExport(conversations), name, budget)
const UNDATED = { create_time: null }

test('a conversation file, to the letter', () => {
  const [file] = render([talk('AB-12-cd-34-ef', 'Crème  brûlée?', ['How?\n\nQuickly.', 'Slowly.'])], undefined, ' Ada ')
  expect(file!.path).toBe('history/chatgpt-2024-05/03-creme-brulee-ab12cd34.md')
  expect(file!.content()).toBe(`---
name: 03-creme-brulee-ab12cd34
description: ChatGPT conversation from 3 May 2024: "Crème brûlée?", 2 messages
---

# Crème  brûlée?

Imported from ChatGPT. Started 3 May 2024. 2 messages. ChatGPT id: AB-12-cd-34-ef

**Ada** · 2024-05-03 14:07 UTC

How?

Quickly.

**ChatGPT** · 2024-05-03 14:08 UTC

Slowly.
`)
})

test('a code block that never ends takes in nothing that is said after it', () => {
  const [file] = render([talk('id', 'Code', ['```js\na\n```', '~~~\nb\n```', 'Thanks.'])])
  expect(file!.content()).toMatch(/js\na\n```\n\n\*\*[\s\S]*~~~\nb\n```\n~~~\n\n\*\*User/)
})

test('a long message is cut at a late end of a line, else where the room ends, and its parts link to each other', () => {
  const lines = ['a'.repeat(40), 'b'.repeat(10), 'c'.repeat(100)]
  const files = render([talk('id', 'Long', [`${lines[0]}\n${'d'.repeat(15)}\n${lines[1]}\n${lines[2]}`], UNDATED)], 100)
  expect(files.map(({ title }) => title)).toEqual([1, 2, 3, 4].map(part => `Long (part ${part} of 4)`))
  expect(files[0]!.content()).toContain(`**User**\n\n${lines[0]}\n\n\nContinues in`)
  expect(files[1]!.content()).toBe(`---
name: long-id-part-2
description: ChatGPT conversation: "Long" (part 2 of 4), 1 messages
---

# Long (part 2 of 4)

Imported from ChatGPT. 1 messages. ChatGPT id: id

Continues from [[history/chatgpt-undated/long-id-part-1.md]].

**User** (continued)

${'d'.repeat(15)}
${lines[1]}
${'c'.repeat(25)}


Continues in [[history/chatgpt-undated/long-id-part-3.md]].
`)
})

test('no cut falls inside a character', () => {
  const text = `x${'🐝'.repeat(200)}`
  const files = render([talk('id', text, [text], UNDATED)], 100)
  const pieces = files.flatMap(file => [...file.content().matchAll(/^\*\*User.*\n\n(.*)/gm)].map(([, piece]) => piece))
  expect(pieces.join('')).toBe(text)
  const [index] = buildIndexes([{ path: 'chatgpt-undated/x.md', title: text, messages: 1 }], [])
  expect(index!.content).toContain(`- [x${'🐝'.repeat(29)}](x.md)`)
})

test('names are short, safe and never taken twice', () => {
  const long = `${'word '.repeat(6)}more`
  const files = render([talk('../..', '日本語', ['a']), ...[1, 2, 3].map(n => talk(`same-id-here-${n}`, long, ['a']))])
  const stem = '03-word-word-word-word-word-word-sameidhe'
  expect(files.map(({ path }) => path.split('/')[2])).toEqual([
    '03-chat-x.md',
    `${stem}.md`,
    `${stem}-2.md`,
    `${stem}-3.md`,
  ])
  expect(files[2]!.content()).toContain(`name: ${stem}\n`)
})

test('stale is only what the same conversations of the same source left elsewhere', () => {
  const rendered = render([talk('abc', 'New', ['a']), talk('abc', 'New', ['b'])])
  const stale = ['history/chatgpt-2023-01/09-old-abc.md', 'chatgpt-undated/new-abc-part-12.md']
  const kept = [
    ...['chatgpt-2024-05/03-new-abc.md', 'history/chatgpt-2024-05/03-new-abc-2.md', 'chatgpt-2024-05/MEMORY.md'],
    ...[
      'claude-2024-05/03-old-abc.md',
      'chatgpt-2024-05/deep/03-old-abc.md',
      'old-abc.md',
      'chatgpt-undated/abc-def.md',
    ],
    'chatgpt-2020-01/01-another-def-2.md',
  ]
  expect(staleImportFiles([...kept, ...stale], rendered, 'chatgpt')).toEqual(stale)
})

test('the indexes, to the letter', () => {
  const files = [
    ...render([claudeConversation('c', 'Hers', ['a'])]),
    ...render([talk('b', 'Later', ['a'.repeat(90)], { create_time: MAY_3 + 86_400 })], 120),
    ...render([
      talk('a', 'Earlier', ['a', 'b']),
      talk('o', 'Old', ['a'], { create_time: 1 }),
      talk('u', 'When?', ['a'], UNDATED),
    ]),
  ]
  const entries = files.map(file => entryFromText(file.path.slice('history/'.length), file.content()))
  const indexes = buildIndexes([...entries, entryFromText('notes/x.md', '')], ['claude', 'chatgpt'])
  const texts = Object.fromEntries(indexes.map(({ path, content }) => [path, content]))
  expect(texts['chatgpt-2024-05/MEMORY.md']).toBe(`# ChatGPT: May 2024

2 conversations from May 2024, by day. Search this folder for anything not listed.

- [03 · Earlier](03-earlier-a.md): 2 messages
- [04 · Later (part 1 of 2)](04-later-b-part-1.md): 1 messages
`)
  expect(texts['chatgpt-undated/MEMORY.md']).toContain('\n\n- [When?](when-u.md): 1 messages\n')
  expect(texts['MEMORY.md']).toBe(`# History

Past conversations imported from other apps, one folder per app and month. A searchable record of what was said, not memories: search here before saying you don't remember something. Import records: [ChatGPT](imports-chatgpt.md), [Claude](imports-claude.md).

- [ChatGPT · undated](chatgpt-undated/): 1 conversations
- [ChatGPT · May 2024](chatgpt-2024-05/): 2 conversations
- [ChatGPT · January 1970](chatgpt-1970-01/): 1 conversations
- [Claude · January 2025](claude-2025-01/): 1 conversations
`)
  expect(entryFromText('claude-undated/bare.md', 'no heading')).toMatchObject({ title: 'bare', messages: 0 })
})

test('an index that would be too long says how much it leaves out', () => {
  const entry = (path: string) => ({ path, title: 'x'.repeat(100), messages: 1 })
  const range = Array.from({ length: 100 }, (_, index) => 1900 + index)
  const entries = range.flatMap(n => [entry(`claude-undated/${n}.md`), entry(`claude-${n}-01/a.md`)])
  const indexes = buildIndexes(entries, [], 5000)
  expect(indexes[0]!.content).toMatch(/\(1947\.md\): 1 messages\n- …and 52 more in this folder\n$/)
  expect(indexes.at(-1)!.content).toMatch(/none yet\.\n[\s\S]*\n- …and \d+ more folders\n$/)
  expect(Math.max(...indexes.map(({ content }) => content.length))).toBeLessThan(5000)
})

test('the record keeps the last twenty imports, newest first', () => {
  const parsed = parseExport([talk('a', 'A', ['a', 'b', ' '])])
  const chosen = { file: '/home/ada/export.zip', sha256: '0123456789abcdef'.repeat(4), parsed }
  let record = importRecord(null, chosen, 3, 0)
  expect(record).toBe(`---
name: imports-chatgpt
description: Record of each import from ChatGPT: when, which file, what was left out, and what the import does not carry across.
---

# Imports from ChatGPT

## 1970-01-01 00:00 UTC: 1 conversations

- File: export.zip (sha256 0123456789abcdef…)
- Conversations: 1; messages: 2; files: 3
- Left out: 0 system or tool messages, 0 hidden messages, 1 empty messages; 0 images noted as [image]
- Branches: none left out; this import found a single version of every conversation. ${BRANCH_NOTE}
- Attribution: ${ATTRIBUTION_NOTE}
`)
  parsed.omitted.otherBranches = 4
  for (let minute = 1; minute <= 20; minute++) record = importRecord(record, chosen, 3, minute * 60_000)
  expect(record.match(/(?<=[^\n]\n\n## 1970-01-01 00:)\d\d/g)!.map(Number)).toEqual(
    Array.from({ length: 20 }, (_, n) => 20 - n),
  )
  expect(record).toContain('- Not imported: 4 messages on branches that were edited or regenerated away. Only the')
})

test('the signpost is added once', () => {
  const signposted = withSignpost('# Mine\n\n')!
  expect(signposted).toMatch(/^# Mine\n- \[History\]\(history\/\): Past conversations .*something\.\n$/)
  expect(withSignpost(signposted)).toBeNull()
  expect(withSignpost(null)).toBe(signposted.replace('Mine', 'Memory'))
})
