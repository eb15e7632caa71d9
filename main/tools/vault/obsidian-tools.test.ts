/*
 * Drives the vault tools against real folders on disk, from a search to a write, and checks both
 * the text the companion gets and what the files hold afterwards. Each test builds its own vault
 * and one memory of seen notes, which all calls of that test share, so the order of reads and
 * writes decides whether a whole note may be replaced. File functions are spied on but do their
 * real work, except where a test makes one flush to disk fail or slips in a change by the person.
 */
import * as fs from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { liveIn } from '../../schedules/calendar.fixture.ts'
import type { ToolCall } from '../agent-tool.ts'
import { mediaFolder } from '../media-folder.fixture.ts'
import { createObsidianTools } from './obsidian-tools.ts'
import { SeenNotes } from './seen-notes.ts'

// Keeps the real functions but lets a test replace one for a single call, which a plain import of
// this module wouldn't allow.
vi.mock('node:fs', { spy: true })

const NO_NOTE = "!That isn't a note inside the vault."

/**
 * The vault lies one level below the temporary folder, so "../secret.md" lands beside it, outside
 * the vault but still within the test's own folder.
 */
function vaultWith(notes: Record<string, string | Buffer>) {
  const { folder } = mediaFolder()
  const vault = join(folder, 'vault')
  fs.mkdirSync(vault)
  for (const [path, text] of Object.entries(notes)) {
    fs.mkdirSync(dirname(join(vault, path)), { recursive: true })
    fs.writeFileSync(join(vault, path), text)
  }
  // One memory for the whole vault, as for a single chat.
  const tools = createObsidianTools(() => vault, new SeenNotes())
  /** Gives the result's text, after "!" for a failure. */
  async function use(
    what: string,
    args?: Record<string, unknown>,
    { id, known }: ToolCall = { id: 'call' },
  ): Promise<string> {
    const tool = tools.find(({ name }) => name === `obsidian_${what}`)!
    // The call's id and the ids of earlier results still before the companion decide what it is
    // taken to know; by default no such list is given.
    const { content, isError } = await tool.execute(id, args, undefined, known)
    return `${isError ? '!' : ''}${content.map(item => item.type === 'text' && item.text)}`
  }
  return {
    folder,
    vault,
    use,
    write: (path: string, content: string, mode: string) => use('write', { path, content, mode }),
  }
}

test('notes are found by all words in their name or text, and by their time', async () => {
  // The first two have both words, spread over name and text. The large note has 560,000 bytes,
  // above the limit of 524,288, so only its name is searched, and that lacks "garden". The trash
  // and the .txt file don't count as notes.
  const { use, vault } = vaultWith({
    'A day.md': 'In the\n  Garden I made a plan.',
    'Ideas/Garden.MD': 'A plan',
    'Garden only.md': 'Nothing else',
    'Large plan.md': 'garden '.repeat(80_000),
    '.trash/Garden plan.md': '',
    'Garden plan.txt': '',
  })
  expect(await use('search', { query: 'GARDEN plan' })).toBe(
    '- Ideas/Garden.MD\n  …A plan…\n- A day.md\n  …In the Garden I made a plan.…',
  )
  expect(await use('search', { query: 'large' })).toBe('- Large plan.md')
  // "Day" stands in every line, so an excerpt taken at its first place would show Day 0 instead of
  // the line with both words.
  const days = Array.from({ length: 99 }, (_, day) => `Day ${day}: ${'It rained all morning. '.repeat(9)}`)
  fs.writeFileSync(join(vault, 'Year.md'), days.join('\n'))
  expect(await use('search', { query: 'day 70' })).toContain('Day 70: It rained')
  // "It rained" would also match "rain" below and upset the count there.
  fs.rmSync(join(vault, 'Year.md'))
  expect(await use('search', { query: 'Moon' })).toBe('No notes match "Moon".')
  expect(await use('search')).toBe('Give some words to search for.')
  expect(await use('read', { path: 'Large plan' })).toBe('!That note is too long to read in one go.')
  // Fixes the time zone: 23:04 UTC on 2 January is 08:04 on the 3rd in Tokyo. The far year makes
  // this note the latest of the four.
  liveIn('Asia/Tokyo')
  fs.utimesSync(join(vault, 'A day.md'), 0, new Date('2100-01-02T23:04:05Z'))
  expect(await use('recent')).toMatch(/^- A day\.md \(changed 2100-01-03T08:04\+09:00\)(\n.*){3}$/)
  // 17 matches, of which 15 are listed and 2 are only counted.
  for (let day = 1; day <= 17; day++) fs.writeFileSync(join(vault, `${day}.md`), 'Rain')
  expect(await use('search', { query: 'rain' })).toMatch(
    /^(- .*\n {2}.*\n){15}\(And 2 more\. Further words find fewer\.\)$/,
  )
  fs.rmSync(vault, { recursive: true })
  expect(await use('recent')).toMatch(/^!The Obsidian vault folder isn't set or can't be found\./)
})

test('where no note has all of a question, those that have most of it are found', async () => {
  const { use } = vaultWith({
    'Journal/2 March.md': 'We saw the flat in Elm Street. The rent is 840.',
    'Boat.md': 'Flat bottom',
    'Tea.md': 'Green',
  })
  // No note has every word, so partial matches are offered and named as such. The journal has more
  // of the words than "Flat bottom" and comes first; "Green" has none and is left out.
  expect(await use('search', { query: 'What was the monthly rent of the flat?' })).toBe(
    'No notes match "What was the monthly rent of the flat?". These have some of it:\n- Journal/2 March.md\n  …We saw the flat in Elm Street. The rent is 840.…\n- Boat.md\n  …Flat bottom…',
  )
})

test('a note is found by a name that looks the same', async () => {
  // On disk the é is an e with a separate accent and the apostrophe is curly; the companion asks
  // with a single é and a straight one.
  const { use, write, vault } = vaultWith({ 'Cafe\u0301s/Anna’s plan.md': 'Coffee' })
  expect(await use('read', { path: "Cafés/Anna's plan" })).toBe('Coffee')
  expect(await write("Cafés/Anna's plan", 'Cake', 'append')).toMatch(/^Added to /)
  // A second folder that looks the same would show up here.
  expect(fs.readdirSync(vault)).toHaveLength(1)
})

test('what is meant for a note in a folder begins no second one', async () => {
  const { use, write, vault } = vaultWith({ 'Home/Shopping list.md': '- milk' })
  const told = 'There is Home/Shopping list.md.'
  // Another folder, a dash for the space, and link brackets: none is the note's path, yet each
  // points to it.
  for (const path of ['Shopping list', 'Lists/shopping-list.md', '[[Shopping list]]']) {
    expect(await use('read', { path })).toBe(`!There's no note called ${path}. ${told}`)
    expect(await write(path, '- eggs', 'append')).toBe(
      `!There's no note called ${path} to add to. ${told} If a new one is wanted, create it.`,
    )
  }
  // Differing only in case, the path is taken for the existing note, and the answer gives the name
  // as it stands on disk.
  expect(await write('home/shopping list', '- eggs', 'append')).toBe('Added to Home/Shopping list.md.')
  expect(await write('home/Flat', '840', 'create')).toBe('Created Home/Flat.md.')
  // The refused writes to "Lists" must not have left a folder behind.
  expect(fs.readdirSync(vault)).toEqual(['Home'])
  // Asking outright for a new note is granted, with a hint at the other one.
  expect(await write('Shopping list', '- nails', 'create')).toBe(`Created Shopping list.md. ${told}`)
})

test('a note is replaced only by a companion that has the whole of it before it', async () => {
  const { use } = vaultWith({ 'List.md': '- milk' })
  const replace = (content: string, id: string, known: string[]) =>
    use('write', { path: 'List', content, mode: 'replace' }, { id, known })
  const refused = /^!You don't have the whole of List before you as it is now/
  // The result of this call counts only once its id is among the known ones.
  await use('read', { path: 'List' }, { id: 'read', known: [] })
  // Asked for in the same answer.
  expect(await replace('- tea', 'one', [])).toMatch(refused)
  // Reading the same text again under a new id must not make the first reading worthless: the next
  // call knows only "read".
  await use('read', { path: 'List' }, { id: 'again', known: ['read'] })
  expect(await replace('- milk\n- tea', 'two', ['read'])).toBe('Replaced List.md.')
  await use('write', { path: 'List', content: '- figs', mode: 'append' }, { id: 'three', known: ['read', 'two'] })
  // A summary has taken the place of the first ones.
  expect(await replace('- figs', 'four', ['three'])).toMatch(refused)
  // What "two" wrote and what "three" added make up the whole note together. With "three" alone,
  // as before, the companion has just the last line.
  expect(await replace('- figs\n- tea', 'four', ['two', 'three'])).toBe('Replaced List.md.')
})

test('a whole note isn’t added to itself', async () => {
  const { write, vault } = vaultWith({
    'List.md': '- milk\n- tea\n',
    'Tagged.md': '---\r\ntags: [home]\r\n---\r\n- milk\r\n- tea\r\n',
    'Week.md': '- milk\n- tea\n',
    'Word.md': 'milk',
  })
  // The new text begins with the whole note, so adding it would double the list. Properties and
  // Windows line ends don't hide that.
  for (const path of ['List', 'Tagged'])
    expect(await write(path, '- milk\n- tea\n- figs', 'append')).toMatch(/^!Nothing was added/)
  // Here the repeated lines stand under a new heading, in the next case the note is one word that
  // starts a longer line, and in the last only a part recurs. None of these is a doubled note.
  expect(await write('Week', '\n## Next week\n- milk\n- tea', 'append')).toBe('Added to Week.md.')
  expect(await write('Word', 'milk tea', 'append')).toBe('Added to Word.md.')
  expect(await write('List', '- figs\n- tea', 'append')).toBe('Added to List.md.')
  expect(fs.readFileSync(join(vault, 'List.md'), 'utf8')).toBe('- milk\n- tea\n- figs\n- tea')
})

test('what two chats write into a note at once stands there', async () => {
  const { use, vault, write } = vaultWith({ 'Today.md': '- milk\n' })
  const piece = { path: 'Today', content: '- [x] milk', mode: 'replace', old_string: '- milk' }
  // Started together, without waiting for each other. A write that put back an older reading would
  // lose one of the lines.
  await Promise.all([use('write', piece), write('Today', '- figs', 'append'), write('Today', '- tea', 'append')])
  expect(fs.readFileSync(join(vault, 'Today.md'), 'utf8')).toBe('- [x] milk\n- figs\n- tea')
})

test('what the person writes into a note while it is replaced stays there', async () => {
  const { use, vault } = vaultWith({ 'Today.md': '- milk\n' })
  const note = join(vault, 'Today.md')
  // Once for a piece and once for the whole note, as both ways write the file anew.
  for (const old_string of ['- milk', '']) {
    await use('read', { path: 'Today' })
    // The person's line arrives while the new text is being flushed, after the note was read and
    // before it is replaced. It holds for one call, so each round sets it again.
    vi.mocked(fs.fsyncSync).mockImplementationOnce(() => fs.appendFileSync(note, '- figs\n'))
    const replaced = await use('write', { path: 'Today', content: '- tea', mode: 'replace', old_string })
    expect(replaced).toMatch(/^!The file was changed by somebody else/)
  }
  // One "- figs" from each round, and no trace of "- tea".
  expect(fs.readFileSync(note, 'utf8')).toBe('- milk\n- figs\n- figs\n')
})

test('a piece of a note is replaced without the rest of it', async () => {
  // Windows line ends, which must survive the changes to single pieces.
  const list = (...lines: string[]) => ['# List', '', ...lines, ''].join('\r\n')
  const { use, vault } = vaultWith({ 'List.md': list('- [ ] milk', '- [ ] tea', '- [x] figs') })
  const replace = (old_string: unknown, content: string) =>
    use('write', { path: 'List', content, mode: 'replace', old_string })
  expect(await replace('- [ ] milk', '- [x] milk')).toBe('Replaced it in List.md.')
  // An empty text takes the line out together with its line break; the comparison below would show
  // a blank line left behind.
  expect(await replace('- [ ] tea', '')).toBe('Replaced it in List.md.')
  // By now both milk and figs are ticked, so the piece is ambiguous and nothing may be changed.
  expect(await replace('- [x]', '- [ ]')).toContain('stands there 2 times')
  for (const mode of ['append', 'create'])
    expect(await use('write', { path: 'List', content: '- figs', mode, old_string: '# List' })).toContain(
      '!Nothing was written: old_string goes only with the mode "replace".',
    )
  // An empty or null old_string means the whole note, and having replaced pieces of it isn't the
  // same as having read it.
  for (const none of ['', null]) expect(await replace(none, '- tea')).toMatch(/^!You don't have the whole/)
  expect(fs.readFileSync(join(vault, 'List.md'), 'utf8')).toBe(list('- [x] milk', '- [x] figs'))
  await use('read', { path: 'List' })
  expect(await replace('', '- tea')).toBe('Replaced List.md. It had 4 lines, and has 1 now.')
})

// In turn: properties with a blank line below, properties without any text, two lines around plain
// text, which are no properties and go, and new properties that take the place of the old.
test.each([
  ['---\ntags: [home]\n---\n\n', 'Old', ''],
  ['---\ntags: [home]\n---\n', '', ''],
  ['', '---\nOld\n---\n', ''],
  ['', '---\ntags: [home]\n---\nOld', '---\ntags: []\n---\n'],
])('a replaced note keeps the properties %j', async (kept, rest, given) => {
  const { use, write, vault } = vaultWith({ 'Garden.md': kept + rest })
  await use('read', { path: 'Garden' })
  // The second write follows without another reading, so the chat must know the text with the
  // properties kept by the first, and they mustn't be doubled.
  for (const text of ['New', 'Newer']) {
    expect(await write('Garden', given + text, 'replace')).toMatch(/^Replaced Garden\.md\./)
    expect(fs.readFileSync(join(vault, 'Garden.md'), 'utf8')).toBe(kept + given + text)
  }
})

test('a note that isn’t UTF-8 is left as it is', async () => {
  const { use, write, vault } = vaultWith({
    'Old.md': Buffer.from('Käse für Jörg', 'latin1'),
    'Wide.md': Buffer.from('\ufeffKäse', 'utf16le'),
  })
  // Latin1 gives one character per byte, so the comparison sees any changed byte, whatever the
  // encoding.
  const files = () => ['Old.md', 'Wide.md'].map(name => fs.readFileSync(join(vault, name), 'latin1'))
  const before = files()
  for (const path of ['Old', 'Wide']) {
    // Read first, so that the refusal can't be put down to a note that was never read.
    await use('read', { path })
    for (const mode of ['append', 'replace']) expect(await write(path, 'Brot', mode)).toMatch(/isn't saved as UTF-8/)
  }
  expect(files()).toEqual(before)
})

test('a new note has a name that every system can hold, and is found by the one it was given', async () => {
  const { use, write, vault } = vaultWith({ 'Why?/Old?.md': 'Old' })
  // The new name loses its question mark and gets a dash for the colon, while the folder "Why?"
  // already exists and keeps its name. Appending by the same given name must lead to the same
  // file.
  expect(await write('Why?/Soup: leek?', 'Cream', 'create')).toBe('Created Why?/Soup- leek.md.')
  expect(await write('Why?/Soup: leek?', 'Salt', 'append')).toBe('Added to Why?/Soup- leek.md.')
  expect([await use('read', { path: 'Why?/Soup: leek?' }), await use('read', { path: 'Why?/Old?' })]).toEqual([
    'Cream\nSalt',
    'Old',
  ])
  // The closing slash is dropped, so this is a note beside the folder and not a nameless one
  // inside it.
  expect(await write('Why?/', 'Because', 'create')).toBe('Created Why.md.')
  expect(await use('search', { query: 'Soup: leek?' })).toMatch(/^- Why\?\/Soup- leek\.md/)
  expect(fs.readdirSync(vault)).toEqual(['Why.md', 'Why?'])
})

test('no path and no link leads out of the notes', async () => {
  const { use, write, vault, folder } = vaultWith({
    '../secret.md': 'secret',
    '.obsidian/workspace.md': '',
    'Folder.md/.keep': '',
  })
  // The first link leads to the folder above the vault, the second to a note out there.
  fs.symlinkSync(folder, join(vault, 'Out'))
  fs.symlinkSync(join(folder, 'secret.md'), join(vault, 'Link.md'))
  for (const path of [
    '../secret',
    '.obsidian/workspace',
    'a/../../secret',
    'Out/secret',
    'Out/new/one',
    'Link',
    'Folder',
    '/',
  ]) {
    // Reading and writing give the same refusal, whether the way leads out, into a hidden folder,
    // over a link, to a folder named like a note, or nowhere.
    expect([await use('read', { path }), await write(path, 'x', 'append')]).toEqual([NO_NOTE, NO_NOTE])
  }
  expect(await use('recent')).toBe('The vault has no notes yet.')
  // "Out/new/one" would have made a folder here if the link had been followed.
  expect(fs.readdirSync(folder).sort()).toEqual(['secret.md', 'vault'])
})

test('a note is created, added to and replaced, and never lost', async () => {
  const { use, write, vault } = vaultWith({})
  // Backslashes count as slashes and the leading one is dropped, so this is Journal/Day.
  const read = () => use('read', { path: '\\Journal\\Day' })
  expect(await write('Journal/Day', 'x', 'replace')).toBe("!There's no note called Journal/Day to replace.")
  expect(await write('Journal/Day', 'a', 'append')).toBe('Created Journal/Day.md.')
  expect(await write('Journal/Day.md', 'b', 'append')).toBe('Added to Journal/Day.md.')
  // An unknown mode creates, and so never touches a note that exists.
  expect(await write('Journal/Day', 'x', 'odd')).toMatch(/^!A note called Journal\/Day already exists\./)

  // Fails in the middle of the replacement. The old text must still be there afterwards, with no
  // half-written file beside it.
  vi.mocked(fs.fsyncSync).mockImplementationOnce(() => {
    throw new Error('The disk is full.')
  })
  expect(await write('Journal/Day', 'lost', 'replace')).toBe('!The disk is full.')
  expect([await read(), fs.readdirSync(join(vault, 'Journal'))]).toEqual(['a\nb', ['Day.md']])
  // The replaced file must keep these permissions, which the check below reads back.
  fs.chmodSync(join(vault, 'Journal/Day.md'), 0o664)
  // Three dots in front of a word can be real content and are accepted; the lines tried below
  // stand for text left out and are refused.
  expect(await write('Journal/Day', 'new\n  ...options', 'replace')).toBe('Replaced Journal/Day.md.')
  for (const mode of ['replace', 'append'])
    for (const content of [undefined, null, ['newer'], '\n'])
      expect(await use('write', { path: 'Journal/Day', content, mode })).toMatch(/^!Nothing was written: "content" /)
  for (const line of ['… (rest unchanged)', '<!-- ... -->', '...rest unchanged'])
    expect(await write('Journal/Day', `newer\n${line}`, 'replace')).toContain(
      `!Nothing was replaced: write out what “${line}” stands for.`,
    )
  expect([await read(), fs.statSync(join(vault, 'Journal/Day.md')).mode & 0o777]).toEqual(['new\n  ...options', 0o664])

  // Both find no note at first or one comes later; either way one creates it, and the other
  // mustn't overwrite it.
  const both = await Promise.all([write('Race', 'Created Race.md.', 'create'), write('Race', 'second', 'create')])
  expect(both.filter(result => result.startsWith('Created'))).toHaveLength(1)
})
