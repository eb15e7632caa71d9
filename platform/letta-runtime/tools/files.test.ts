/*
 * Runs the file and search tools on real files in temporary folders, and compares both their
 * answers and what is left on the disk. Each test starts from folder(), whose calls share one
 * working folder, one set of secrets and one record of seen files. Its run first tells that record
 * which earlier calls the model has before it, then makes the new call; runBeside leaves the
 * telling out, as for calls within one answer; forget empties the chat. Where overwriting is
 * tested, the order of these calls decides whether a Write passes.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  linkSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import type { StoredMessage } from '../store/store.ts'
import { fileTools } from './files.ts'
import { HiddenSecrets } from './hidden-secrets.ts'
import { searchTools } from './search.ts'
import { SeenFiles } from './seen-files.ts'
import type { Input, ToolContext } from './tool.ts'

/**
 * The second argument gives secrets by name, as in { TOKEN: value }. Every call made through one
 * returned object shares the same context, so a test that needs a fresh record of what was read
 * has to call this again.
 */
function folder(files?: Record<string, string>, values: Record<string, string> = {}) {
  const cwd = temporaryFolder(files)
  const secrets = async () => new HiddenSecrets(values)
  const seen = new SeenFiles()
  // Holds just what the tools need in these tests, hence the cast. The callId is missing here
  // because each call gets its own in runBeside.
  const context = {
    cwd,
    signal: new AbortController().signal,
    seen,
    window: 200_000,
    memory: { folder: join(cwd, '.letta/memory') },
    secrets,
  } as unknown as ToolContext
  // The ids of the calls that the chat still holds. A call is added as it starts, but the record
  // of seen files hears of it only with the next ask().
  let calls: string[] = []
  /** Beside the calls before it, in one answer. */
  const runBeside = (name: string, input: Input) => {
    // The id is pushed and read again before anything is awaited, so calls started together still
    // get different ones: call-0, call-1 and so on.
    calls.push(`call-${calls.length}`)
    return [...fileTools, ...searchTools]
      .find(tool => tool.name === name)!
      .run(input, { ...context, callId: calls.at(-1)! })
  }
  // Builds the chat as a model would be sent it, each call followed by its result with the same
  // id.
  const ask = () => seen.asksWith(calls.flatMap(id => [calling(id), resultOf(id)]))
  // Asking comes first: what earlier calls showed then counts as known, while the new call is not
  // yet part of the chat.
  const run = (name: string, input: Input) => {
    ask()
    return runBeside(name, input)
  }
  /** Nothing of the chat is left but a summary. */
  const forget = () => {
    // Files and the record stay. Only the calls are gone from the chat, so what they showed is no
    // longer before the model.
    calls = []
    ask()
  }
  return { cwd, run, runBeside, forget }
}

const calling = (id: string) =>
  ({ role: 'assistant', content: [{ type: 'toolCall', id, name: '', arguments: {} }] }) as unknown as StoredMessage
const resultOf = (toolCallId: string) => ({ role: 'toolResult', toolCallId, content: [] }) as unknown as StoredMessage

test('files are found, searched, read in part and edited exactly', async () => {
  const { cwd, run } = folder({
    'src/a.ts': 'const tea = 1\nconst pot = tea\n',
    '.letta/keys.ts': 'const tea = secret',
    '.env': 'TEA=green',
  })
  // keys.ts fits the pattern, too, but lies in .letta. The answer names the folder, so that the
  // model doesn't take it for empty.
  expect(await run('Glob', { pattern: '**/*.ts' })).toBe('src/a.ts\n(Not searched: .letta.)')
  expect(await run('Grep', { pattern: 'TEA', ignore_case: true })).toBe(
    '.env:1: TEA=green\nsrc/a.ts:1: const tea = 1\nsrc/a.ts:2: const pot = tea\n(Not searched: .letta.)',
  )
  expect(await run('Read', { file_path: 'src/a.ts', limit: 1 })).toBe('1\tconst tea = 1\n(1 more line, from offset 2.)')
  // “tea” stands in both lines. Without replace_all an Edit must not choose one of them.
  await expect(run('Edit', { file_path: 'src/a.ts', old_string: 'tea', new_string: 'cup' })).rejects.toThrow('2 times')
  await run('Edit', { file_path: 'src/a.ts', old_string: 'tea', new_string: 'cup', replace_all: true })
  expect(readFileSync(join(cwd, 'src/a.ts'), 'utf8')).toBe('const cup = 1\nconst pot = cup\n')
  await expect(run('Glob', { pattern: '../*' })).rejects.toThrow('below its folder')
})

const latin = (text: string) => Buffer.from(text, 'latin1')

// Each row gives the bytes before, the edit and the bytes after. With mixed line ends, “a” and “b”
// keep their own, the new break after “x” is a plain \n, and the last one stays \r\n. In a file
// with Windows' line ends alone, a new \n becomes \r\n, and a \r\n in the new text isn't doubled.
test.each<[string, Buffer, Input, Buffer]>([
  ['Latin-1', latin('für\nÄpfel\n'), { old_string: 'Äpfel', new_string: 'Öl' }, latin('für\nÖl\n')],
  [
    'UTF-16',
    Buffer.from('\uFEFFfür\r\nab', 'utf16le'),
    { old_string: 'ab', new_string: 'ö' },
    Buffer.from('\uFEFFfür\r\nö', 'utf16le'),
  ],
  [
    'UTF-8 with one foreign byte',
    Buffer.concat([Buffer.from('äöü'), latin('ß'), Buffer.from(' ab')]),
    { old_string: 'ab', new_string: 'é' },
    Buffer.concat([Buffer.from('äöü'), latin('ß'), Buffer.from(' é')]),
  ],
  [
    'both kinds of line ends',
    Buffer.from('a\r\nb\nc\r\nd'),
    { old_string: 'a\nb\nc\n', new_string: 'a\nb\nx\ny\n' },
    Buffer.from('a\r\nb\nx\ny\r\nd'),
  ],
  [
    'those of Windows',
    Buffer.from('a\r\nb\r\n'),
    { old_string: 'a\nb', new_string: 'x\ny\r\nz' },
    Buffer.from('x\r\ny\r\nz\r\n'),
  ],
])('an edit leaves every other byte as it was: %s', async (_, before, input, after) => {
  const { cwd, run } = folder()
  const path = join(cwd, 'a.txt')
  writeFileSync(path, before)
  chmodSync(path, 0o750)
  // The edit goes through the link. A tool that put a new file under the name it was given would
  // turn the link into a plain file and leave a.txt as it was.
  symlinkSync('a.txt', join(cwd, 'link'))
  await run('Edit', { file_path: 'link', ...input })
  expect(readFileSync(path)).toEqual(after)
  expect(statSync(path).mode & 0o777).toBe(0o750)
  expect(readlinkSync(join(cwd, 'link'))).toBe('a.txt')
})

test('a piece is found by what it looks like, and what isn’t changed stays as it is', async () => {
  const { cwd, run } = folder({ 'a.md': 'Ça va\u00a0? “Oui”, dit l’U\u0308ber-Chef.\r\n' })
  // Asks with a plain space, straight quotes and a composed “Ü”, where the file has a no-break
  // space, curly quotes and a “U” with a combining mark.
  const edit = { file_path: 'a.md', old_string: `va ? "Oui", dit l'Über`, new_string: `va ? "Non", dit l'Über` }
  await run('Edit', edit)
  // Just “Oui” has changed. The characters around it are the file's own, though the new text spelt
  // them differently.
  expect(readFileSync(join(cwd, 'a.md'), 'utf8')).toBe('Ça va\u00a0? “Non”, dit l’U\u0308ber-Chef.\r\n')
  expect(await run('Grep', { pattern: `va \\? "Non", dit l'Über` })).toMatch(/^a\.md:1:/)
  // New text has the characters that it is given: elsewhere others mean nothing, or something else.
  await run('Edit', { ...edit, old_string: 'Ça va ?', new_string: 'va: ?\n- x ?' })
  // The new text ends like the old one, in a space and “?”, so there the file's no-break space
  // stays. The first “?” is new and keeps the plain space it was given, and the new line break
  // becomes \r\n like the file's.
  expect(readFileSync(join(cwd, 'a.md'), 'utf8')).toMatch(/^va: \?\r\n- x\u00a0\? “Non”/)
  const other = { file_path: 'b.md', old_string: `"a"`, new_string: `"b"` }
  writeFileSync(join(cwd, 'b.md'), '“a” or "a"')
  // One of the two fits exactly, yet both look like the piece, so the edit is refused rather than
  // settled by a difference the model may not have seen.
  await expect(run('Edit', other)).rejects.toThrow('several times')
  // 42,000 characters with 6,000 quotes. Looking for look-alikes of such a piece must still end in
  // the plain answer that it wasn't found.
  const long = 'It is "long". '.repeat(3000)
  await expect(run('Edit', { ...other, old_string: long })).rejects.toThrow(/^The text to replace was not found/)
  await expect(run('Edit', { ...edit, old_string: 'Chef', new_string: 'Chef' })).rejects.toThrow('Nothing was changed')
})

test('what a form can’t hold is refused, and a rewritten file keeps its form', async () => {
  const { cwd, run } = folder({ 'windows.txt': '\uFEFFa\r\nb' })
  const path = join(cwd, 'a.txt')
  writeFileSync(path, latin('für'))
  // Windows-1252 has no sign for “茶”, and changing the form of the whole file for one letter isn't
  // an option here: the edit fails and names the letter.
  await expect(run('Edit', { file_path: path, old_string: 'f', new_string: '茶' })).rejects.toThrow('has no “茶”')
  expect(await run('Read', { file_path: path })).toContain('1\tfür\n(The file is written in Windows-1252')
  await run('Write', { file_path: path, content: 'Öl' })
  // Two bytes; in UTF-8 the same text would have three.
  expect(readFileSync(path)).toEqual(latin('Öl'))
  await run('Read', { file_path: 'windows.txt' })
  await run('Write', { file_path: 'windows.txt', content: 'c\nd' })
  // The text was given without a byte order mark and with \n. Both the mark and \r\n come from the
  // file that was there.
  expect(readFileSync(join(cwd, 'windows.txt'), 'utf8')).toBe('\uFEFFc\r\nd')
})

test('a file that somebody has changed, or that was never read, isn’t overwritten', async () => {
  const { cwd, run } = folder({ 'a.txt': 'one', empty: '' })
  const path = join(cwd, 'a.txt')
  const write = (content: string) => run('Write', { file_path: 'a.txt', content })
  // The file exists and no call has shown it, so its text would be lost unseen.
  await expect(write('mine')).rejects.toThrow('Read it first')
  await run('Read', { file_path: 'a.txt' })
  writeFileSync(path, 'an hour of work')
  await expect(write('mine')).rejects.toThrow('has changed since you read it')
  // An Edit needs no earlier Read, but once the file was read, a later change by somebody else
  // stops it as well.
  await expect(run('Edit', { file_path: path, old_string: 'an', new_string: 'the' })).rejects.toThrow('has changed')
  expect(readFileSync(path, 'utf8')).toBe('an hour of work')
  await run('Read', { file_path: path })
  // Written anew without a change.
  writeFileSync(path, 'an hour of work')
  // Passes although the file was written again since the Read: what it holds counts, not when it
  // was written.
  await write('two')
  await run('Edit', { file_path: path, old_string: 'two', new_string: 'three' })
  // No new Read is needed, for the model made both changes since the last one itself and so knows
  // the whole text.
  await write('four')
  // Never read, but there is nothing in it to lose.
  await run('Write', { file_path: 'empty', content: 'new' })
  expect(readFileSync(path, 'utf8')).toBe('four')
})

test('what a model leaves out of the new text isn’t lost', async () => {
  const letter = 'Dear Ana,\nthe door code is 4711.\nYours, Robin\n'
  const { cwd, run } = folder({ 'letter.md': letter })
  await run('Read', { file_path: 'letter.md' })
  const content = 'Dear Anna,\n… (rest unchanged)'
  // The same loss by two ways: a Write of the whole file, and an Edit whose old text is the whole
  // file.
  const changes: [string, Input][] = [
    ['Write', { content }],
    ['Edit', { old_string: letter, new_string: content }],
  ]
  for (const [name, change] of changes)
    await expect(run(name, { file_path: 'letter.md', ...change })).rejects.toThrow(
      'write out what “… (rest unchanged)”',
    )
  expect(readFileSync(join(cwd, 'letter.md'), 'utf8')).toBe(letter)
  const list = Array.from({ length: 9 }, (_, line) => `- ${line}`).join('\n')
  // A new file needs no Read, and having written it the model knows it. The next Write therefore
  // passes, and its answer tells how many lines are gone.
  await run('Write', { file_path: 'liste.md', content: list })
  // Many a line isn't known for one that stands for others.
  expect(await run('Write', { file_path: 'liste.md', content: '- null\nund so weiter' })).toContain(
    'It had 9 lines, and has 2 now.',
  )
  // An ellipsis alone is no reason to refuse. This edit adds a line and the next changes part of
  // one, and neither takes a line of the letter away.
  await run('Edit', { file_path: 'letter.md', old_string: 'Yours,', new_string: '… and so on.\nYours,' })
  await run('Edit', { file_path: 'letter.md', old_string: 'and so on.', new_string: '…' })
})

test('what a change is said to have made stays, however many come at the same moment', async () => {
  const { cwd, run, runBeside } = folder({ 'list.md': '# List\n' })
  await run('Read', { file_path: 'list.md' })
  const lines = Array.from({ length: 8 }, (_, number) => `- ${number}`)
  const add = (line: string) =>
    runBeside('Edit', { file_path: 'list.md', old_string: '# List', new_string: `# List\n${line}` })
  // All eight start before any has ended. Some may fail, but an edit that reports success must not
  // be undone by another that began from the older text.
  const edits = await Promise.allSettled(lines.map(add))
  const made = lines.filter((_, index) => edits[index]!.status === 'fulfilled')
  // Compares exactly those that reported success. The numbers have one digit, so sorting the lines
  // gives the order in which they were started.
  expect(readFileSync(join(cwd, 'list.md'), 'utf8').match(/- \d/g)!.sort()).toEqual(made)
})

test('only what the model has before it counts as read', async () => {
  const { cwd, run, runBeside, forget } = folder({ 'a.txt': 'one' })
  const path = join(cwd, 'a.txt')
  const write = { file_path: path, content: 'mine' }
  const refused = 'the whole of it before you'
  await run('Read', { file_path: path })
  writeFileSync(path, 'an hour of work')
  await run('Read', { file_path: path })
  // The second Read has been made, but its result isn't in the chat yet: a model that writes in
  // the same answer can't have seen the new text.
  await expect(runBeside('Write', write)).rejects.toThrow(refused)
  await runBeside('Edit', { file_path: path, old_string: 'an', new_string: 'one' })
  await expect(runBeside('Write', write)).rejects.toThrow(refused)
  // Made with run, so the Read and the first Edit are now before the model. This Edit itself isn't
  // until the next ask.
  await run('Edit', { file_path: path, old_string: 'hour', new_string: 'evening' })
  // It would undo what the call beside it has changed.
  await expect(runBeside('Write', write)).rejects.toThrow(refused)
  // Now the Read and both edits after it are in the chat, which together give the whole text.
  await run('Write', write)
  forget()
  // The file is just as the model wrote it, but the chat no longer holds that call.
  await expect(run('Write', write)).rejects.toThrow(refused)
  await run('Edit', { file_path: path, old_string: 'mine', new_string: 'yours' })
  await run('Edit', { file_path: path, old_string: 'yours', new_string: 'ours' })
  // Edits show only the pieces they change. Two of them don't make up for a Read, even if here the
  // piece was the whole file.
  await expect(run('Write', write)).rejects.toThrow(refused)
  expect(readFileSync(path, 'utf8')).toBe('ours')
})

test('a search says where it stopped in a file that is no text', async () => {
  // In early.log the null character comes right after the match; in late.log 200,000 bytes lie
  // between them.
  const { run } = folder({ 'logs/early.log': 'one\n\0\n', 'logs/late.log': `one\n${'two\n'.repeat(50_000)}\0\n` })
  expect(await run('Grep', { pattern: 'one', path: 'logs/early.log' })).toMatch(
    /^logs\/early\.log: binary file matches [^\n]+$/,
  )
  // What was found before the null character is still given, with a warning that the rest of the
  // file wasn't searched.
  expect(await run('Grep', { pattern: 'one', path: 'logs' })).toMatch(
    /^logs\/late\.log:1: one\nlogs\/late\.log: WARNING: stopped searching binary file after match /,
  )
})

test('a PDF, a Word letter or somebody’s accounts aren’t replaced by text, and a program that knows PDFs is none', async () => {
  const binary = { 'letter.docx': 'PK\x03\x04\0Dear Grandma', 'house.gnucash': 'SQLite format 3\0' }
  const { cwd, run } = folder({
    'bill.pdf': '%PDF-1.4\n42 euros',
    'read.py': 'SIGN = "%PDF-"',
    ...binary,
  })
  for (const [file_path, before] of Object.entries(binary)) {
    // Read first, so that the refusal below can't come from the file being unread.
    await run('Read', { file_path })
    await expect(run('Write', { file_path, content: 'Dear' })).rejects.toThrow('Write to another file')
    expect(readFileSync(join(cwd, file_path), 'utf8')).toBe(before)
  }
  expect(await run('Read', { file_path: 'letter.docx' })).toContain('word/document.xml')
  // There is no such file yet. Plain text under this ending would be a letter that Word can't
  // open.
  await expect(run('Write', { file_path: 'new.docx', content: 'Dear' })).rejects.toThrow('as .docx')
  // The sign of a PDF counts at the start of a file, not somewhere within a line of code.
  expect(await run('Read', { file_path: 'read.py' })).toBe('1\tSIGN = "%PDF-"')
  await expect(run('Write', { file_path: 'bill.pdf', content: '43 euros' })).rejects.toThrow('Write to another file')
  const edit = { file_path: 'bill.pdf', old_string: '42', new_string: '4300' }
  // “42” does stand in the bytes and could be replaced, yet a PDF isn't edited as text.
  await expect(run('Edit', edit)).rejects.toThrow('Write to another file')
  // “Nothing matches” alone would read as if the bill had been searched.
  expect(await run('Grep', { pattern: 'dollars', path: 'bill.pdf' })).toBe(
    'Nothing matches.\n(PDFs, whose text only Read gives: bill.pdf.)',
  )
  expect(readFileSync(join(cwd, 'bill.pdf'), 'utf8')).toContain('42')
})

test('a file is found by a name that looks the same', async () => {
  // As some systems write them: a “U” with a combining mark, a narrow no-break space before “AM”,
  // and a curly apostrophe. The calls below use the plain forms.
  const names = ['Über'.normalize('NFD'), 'Shot at 10.00\u202fAM.txt', 'Ana’s.txt']
  const { cwd, run } = folder({ [`${names[0]}/a.txt`]: 'one', [names[1]!]: 'two', [names[2]!]: 'three' })
  expect(await run('Read', { file_path: 'Über/a.txt' })).toBe('1\tone')
  expect(await run('Read', { file_path: "Ana's.txt" })).toBe('1\tthree')
  expect(await run('Read', { file_path: 'Shot at 10.00 AM.txt' })).toBe('1\ttwo')
  // The answer has the names as they are on the disk, not as the pattern spelt them.
  expect(await run('Glob', { pattern: '{Über/*,Shot at*}' })).toBe(`${names[1]}\n${names[0]}/a.txt`)
  await run('Write', { file_path: 'Shot at 10.00 AM.txt', content: 'new' })
  await run('Write', { file_path: 'Über/new one.txt', content: 'new' })
  // Neither Write has made a second file or folder beside its look-alike. The new file went into
  // the “Über” that was there, which now holds two.
  expect(readdirSync(cwd).sort()).toEqual(names.toSorted())
  expect(readdirSync(join(cwd, names[0]!))).toHaveLength(2)
})

test('a file that was read in part is only replaced once every page was seen', async () => {
  const { cwd, run } = folder({ long: 'a line\n'.repeat(5_000), wide: 'a'.repeat(150_000) })
  const write = (file_path: string) => run('Write', { file_path, content: 'short' })
  // The file has 5,000 lines. Its end, a place beyond the end, and its start still leave a gap in
  // the middle, which the page from 2,001 then closes.
  for (const offset of [4_001, 9_999, 1]) {
    await run('Read', { file_path: 'long', offset })
    await expect(write('long')).rejects.toThrow('the whole of it')
  }
  await run('Read', { file_path: 'long', offset: 2_001 })
  await write('long')
  await run('Read', { file_path: 'wide' })
  await run('Edit', { file_path: 'wide', old_string: 'a'.repeat(20_000), new_string: 'b\n', replace_all: true })
  await run('Read', { file_path: 'wide', offset: 2 })
  await expect(write('wide')).rejects.toThrow('the whole of it')
  await run('Read', { file_path: 'wide', limit: 1 })
  await write('wide')
  expect(readFileSync(join(cwd, 'wide'), 'utf8')).toBe('short')
})

test('a write-protected file is left alone', async () => {
  const { cwd, run } = folder({ a: 'mine' })
  await run('Read', { file_path: 'a' })
  // The folder can still be written to, so a tool that swaps in a new file would succeed. The
  // protection has to be looked for.
  chmodSync(join(cwd, 'a'), 0o444)
  await expect(run('Edit', { file_path: 'a', old_string: 'mine', new_string: 'x' })).rejects.toThrow('write-protected')
  await expect(run('Write', { file_path: 'a', content: 'x' })).rejects.toThrow('write-protected')
  expect(readFileSync(join(cwd, 'a'), 'utf8')).toBe('mine')
})

test.runIf(process.platform === 'linux')('an edited file keeps what programs have noted beside it', async () => {
  const { cwd, run } = folder({ a: 'one' })
  const python = (line: string) =>
    execFileSync('/usr/bin/python3', ['-c', `import os; ${line}`], { cwd, encoding: 'utf8' })
  // An extended attribute belongs to the file and not to its text, so a new file put in its place
  // would lack it unless it was carried over.
  python("os.setxattr('a', 'user.tag', b'dear')")
  await run('Edit', { file_path: 'a', old_string: 'one', new_string: 'two' })
  expect(python("print(os.getxattr('a', 'user.tag'))")).toContain('dear')
  expect(readFileSync(join(cwd, 'a'), 'utf8')).toBe('two')
})

test('a new file in a memory has a name that a backup can hold', async () => {
  const { cwd, run } = folder({ '.letta/memory/old?.md': '' })
  const write = (file_path: string) => run('Write', { file_path, content: 'x' })
  // The refusal offers a name to use instead, with “-” for the colon.
  await expect(write('.letta/memory/talks/At 10:30.md')).rejects.toThrow('/memory/talks/At 10-30.md.')
  // Nor both of these.
  if (process.platform === 'linux') await expect(write('.letta/memory/OLD?.md')).rejects.toThrow('/memory/old?.md.')
  // The refused calls left nothing behind, not even the folder “talks”.
  expect(readdirSync(join(cwd, '.letta/memory'))).toEqual(['old?.md'])
  // A name that is already there may stay, though a new one like it would be refused. Outside the
  // memory, as in the next call, a colon is fine.
  expect(await write('.letta/memory/old?.md')).toContain('Wrote 1')
  expect(await write('At 10:30.md')).toContain('Wrote 1')
})

test('a large file on one line is edited at once, wherever the piece stands in it', async () => {
  // 800,000 characters before “end”. The piece spans two neighbours, so it occurs 99,999 times,
  // and the last entry keeps “end” on its line.
  const { cwd, run } = folder({ a: `${'{"a":1},'.repeat(100_000)}end\r\n` })
  await run('Edit', { file_path: 'a', old_string: '1},{"a"', new_string: '1},\n{"a"', replace_all: true })
  expect(readFileSync(join(cwd, 'a'), 'utf8') === `${'{"a":1},\r\n'.repeat(99_999)}{"a":1},end\r\n`).toBe(true)
})

test('a file with two names stays one', async () => {
  const { cwd, run } = folder({ a: 'long enough' })
  // Both names lead to the same content, which has to be written in place: a new file under “a”
  // would leave “b” with the old text.
  linkSync(join(cwd, 'a'), join(cwd, 'b'))
  // First shorter, then longer: if the file weren't cut to its new length, the rest of “long
  // enough” would show up behind the text.
  await run('Edit', { file_path: 'a', old_string: 'long enough', new_string: 'cut' })
  await run('Edit', { file_path: 'a', old_string: 'cut', new_string: 'and grown again' })
  expect(readFileSync(join(cwd, 'b'), 'utf8')).toBe('and grown again')
})

test('a text is read page by page, also one that is a single line', async () => {
  const { run } = folder({ long: `${'a'.repeat(150_000)}b\nlast`, few: 'one\ntwo\n', none: '' })
  const first = await run('Read', { file_path: 'long' })
  // The line has 150,001 characters. The first page ends after 100,000 and names the place where
  // the next call has to go on.
  expect(first).toMatch(
    /a\n\(Line 1 is cut: it goes on with offset 1 and character 100001\. 1 more line, from offset 2\.\)$/,
  )
  expect(await run('Read', { file_path: 'long', character: 100_001 })).toMatch(/^1\ta{50000}b\n2\tlast$/)
  expect(await run('Read', { file_path: 'few', offset: 9 })).toBe('(The file ends before line 9: it has 2 lines.)')
  expect(await run('Read', { file_path: 'none' })).toBe('(empty file)')
})

test('no file holds anybody up: pipes are refused, binaries named, and of a huge one only the page is read', async () => {
  const { cwd, run } = folder({ huge: 'a line\n'.repeat(50_000), 'data.bin': 'a\0b', 'b.png': 'not a picture' })
  // Nobody writes to this pipe, so simply opening it for reading would wait without end.
  execFileSync('mkfifo', [join(cwd, 'pipe')])
  for (const name of ['Read', 'Edit', 'Write'])
    await expect(run(name, { file_path: 'pipe', content: '', old_string: 'a', new_string: '' })).rejects.toThrow(
      'a pipe',
    )
  await expect(run('Grep', { path: 'pipe', pattern: 'a' })).rejects.toThrow('a pipe')
  await expect(run('Read', { file_path: '.' })).rejects.toThrow('is a folder')
  await expect(run('Glob', { path: 'huge', pattern: '*' })).rejects.toThrow('is no folder')
  expect(await run('Read', { file_path: 'data.bin' })).toContain('a binary file of 3 bytes')
  // The content decides, not the ending: this “picture” is plain text and is read as such.
  expect(await run('Read', { file_path: 'b.png' })).toBe('1\tnot a picture')
  // Lengthens the file to 20 GiB without writing them; the added part reads as null characters.
  // Counting the lines would mean reading all of it, so the answer says just “many”.
  truncateSync(join(cwd, 'huge'), 20 * 1024 ** 3)
  expect(await run('Read', { file_path: 'huge', limit: 1 })).toBe('1\ta line\n(Many more lines, from offset 2.)')
})

test('a search looks into hidden and older files, and names what it left out', async () => {
  const { cwd, run } = folder({
    '.gitignore': 'dist/',
    '.git/HEAD': '',
    'dist/a.js': 'für',
    'node_modules/a/b.js': 'für',
    '.hidden/a.md': 'für',
    'data.bin': 'für\0',
  })
  writeFileSync(join(cwd, 'old.txt'), latin('für'))
  // Finds “für” in UTF-8 and in Latin-1, and looks into hidden folders. What is passed over is
  // named, with the folders apart from the binary file.
  expect(await run('Grep', { pattern: 'für' })).toBe(
    '.hidden/a.md:1: für\nold.txt:1: für\n(Not searched: .git, dist, node_modules. Binary, and so not searched to the end: data.bin.)',
  )
  // A folder that is left out by default is searched once path names it.
  expect(await run('Grep', { pattern: 'für', path: 'dist' })).toBe('dist/a.js:1: für')
  expect(await run('Grep', { pattern: 'f(?=ür)', glob: '*.md' })).toContain('.hidden/a.md:1: für')
  expect(await run('Grep', { pattern: 'für', glob: '*.bin' })).toMatch(
    /^Nothing matches\..*to the end: data\.bin\.\)$/s,
  )
  // These three must reach the model as errors; an empty result would look as if the text weren't
  // there.
  await expect(run('Grep', { pattern: 'f(' })).rejects.toThrow('unclosed group')
  await expect(run('Grep', { pattern: 'a\\nb' })).rejects.toThrow('one line')
  await expect(run('Grep', { pattern: 'f', glob: '[*' })).rejects.toThrow('error parsing glob')
})

test('a pattern means what people mean by it', async () => {
  const { run } = folder({
    'app/[id]/a.txt': 'one\r\ntwo\r\n',
    'app/b.txt': 'one\n',
    'c.txt': '',
    'd.log': 'one',
    '.gitignore': '*.log',
    '.git/HEAD': '',
    'My Photos/Rome/IMG 1.JPG': '',
  })
  const left = '(Not searched: .git.)'
  // A pattern without a slash fits at any depth, and capitals don't matter.
  expect(await run('Glob', { pattern: '*.jpg' })).toBe(`My Photos/Rome/IMG 1.JPG\n${left}`)
  expect(await run('Glob', { pattern: 'my\\ photos/*' })).toBe(`My Photos/Rome/\n${left}`)
  expect(await run('Glob', { pattern: '*photos*' })).toBe(`My Photos/\n${left}`)
  for (const pattern of ['~/*.md', '$MEMORY_DIR/*.md'])
    await expect(run('Glob', { pattern })).rejects.toThrow('name another folder')
  const inFolder = 'app/[id]/a.txt'
  // A leading “./” ties the pattern to the top folder, so app/b.txt isn't found.
  expect(await run('Glob', { pattern: './*.txt' })).toBe(`c.txt\n${left}`)
  expect(await run('Glob', { pattern: './**/*.txt' })).toBe(`${inFolder}\napp/b.txt\nc.txt\n${left}`)
  // Taken as a set of letters, [id] would stand for a folder “i” or “d”. The folder with this very
  // name wins, while [b-c] below still works as a set.
  expect(await run('Glob', { pattern: 'app/[id]/*' })).toBe(`${inFolder}\n${left}`)
  expect(await run('Glob', { pattern: '[b-c].txt' })).toBe('app/b.txt\nc.txt\n(Not searched: .git.)')
  expect(await run('Glob', { pattern: '*.log' })).toMatch(/^d\.log\n/)
  expect(await run('Grep', { pattern: 'one$', glob: './app/**' })).toBe(`${inFolder}:1: one\napp/b.txt:1: one\n${left}`)
  // The line ends in \r\n, and “$” must fit before both. Grep leaves out the ignored d.log and
  // says so, where Glob above lists it.
  expect(await run('Grep', { pattern: '(?<!t)o$' })).toBe(`${inFolder}:2: two\n(Not searched: .git, d.log.)`)
})

test('a search of the home finds what the person has there, and not what programs keep', async () => {
  const { cwd, run } = folder({
    'Letters/ana.md': 'Dear Ana',
    '.ssh/ana': 'Ana',
    '.anarc': 'Ana',
    'Library/Mail/ana': 'Ana',
    'Library/Mobile Documents/ana.md': 'Ana',
    'Library/CloudStorage/ana.md': 'Ana',
  })
  vi.stubEnv('TALLOWMERE_USER_HOME', cwd)
  // Inherits everything from the real process and overrides just the platform, so that the rules
  // for a Mac's home apply.
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'darwin' } }))
  onTestFinished(() => void vi.unstubAllGlobals())
  const left = '(Hidden files and folders of the home, such as ~/.config, are only searched when path names them.)'
  const clouds = ['Library/CloudStorage/ana.md', 'Library/Mobile Documents/ana.md']
  // Of Library just the two folders of cloud files are searched, so the match in Library/Mail is
  // missing.
  expect(await run('Grep', { pattern: 'Ana' })).toBe(
    ['Letters/ana.md:1: Dear Ana', ...clouds.map(path => `${path}:1: Ana`), left].join('\n'),
  )
  // A glob doesn't open a hidden folder of the home; only path does, as for .anarc below.
  expect(await run('Grep', { pattern: 'Ana', glob: '.ssh/*' })).toBe(`Nothing matches.\n${left}`)
  expect(await run('Glob', { pattern: '*ana*' })).toBe(['.anarc', 'Letters/ana.md', ...clouds, left].join('\n'))
  expect(await run('Grep', { pattern: 'Ana', path: '.anarc' })).toBe('.anarc:1: Ana')

  const ubuntu = folder({ 'ana.md': 'Ana', 'snap/thunderbird/common/Inbox': 'Ana' })
  vi.stubEnv('TALLOWMERE_USER_HOME', ubuntu.cwd)
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'linux' } }))
  // On Linux “snap” is passed over, too, and is named because it isn't hidden.
  expect(await ubuntu.run('Grep', { pattern: 'Ana' })).toMatch(/^ana.md:1: Ana\n\(Not searched: snap\. Hidden/)

  // From further up, too: "always" for a search there isn't meant for the keys.
  const users = folder({ 'Ana [old]/ana.md': 'Ana', 'Ana [old]/.ssh/ana': 'Ana', '.old/ana': 'Ana' })
  // The home now lies below the searched folder, and has brackets in its name that mustn't act as
  // a pattern. “.old” is searched, for it lies beside the home and not in it.
  vi.stubEnv('TALLOWMERE_USER_HOME', join(users.cwd, 'Ana [old]'))
  expect(await users.run('Grep', { pattern: 'Ana' })).toBe(`.old/ana:1: Ana\nAna [old]/ana.md:1: Ana\n${left}`)
  expect(await users.run('Glob', { pattern: 'ana*' })).toBe(`.old/ana\nAna [old]/ana.md\n${left}`)
})

test('what was found in another folder has the name by which it is read', async () => {
  const elsewhere = temporaryFolder({ 'bills/may.txt': 'tea', 'bills/may.pdf': '%PDF-\0' })
  const { run } = folder({ 'home/bills/may.txt': 'tea', 'home/bills/may.pdf': '%PDF-\0', 'home/old/a/b': '' })
  for (const path of [elsewhere, 'home']) {
    // The path comes back as it was given, absolute or relative, so it can be handed to Read
    // unchanged.
    expect(await run('Glob', { pattern: '*.txt', path })).toBe(`${path}/bills/may.txt`)
    const found = `${path}/bills/may.txt:1: tea\n(PDFs, whose text only Read gives: ${path}/bills/may.pdf.)`
    expect(await run('Grep', { pattern: 'tea', path })).toBe(found)
  }
  expect(await run('Glob', { pattern: 'old', path: 'home' })).toBe('home/old/')
})

test('a pattern reaches neither the keys nor through a link', async () => {
  const outside = temporaryFolder({ token: 'secret' })
  const { cwd, run } = folder({ 'data/.letta/token': 'secret' })
  symlinkSync(outside, join(cwd, 'data/link'))
  // Names the folder outright, goes through a link, and reaches the folder by one of two
  // alternatives. None may give a match.
  for (const way of ['data/.letta/*', 'data/link/*', '{.,data/.letta}/*']) {
    expect(await run('Grep', { pattern: 'secret', glob: way })).toMatch(/^Nothing matches./)
    expect(await run('Glob', { pattern: way })).toMatch(/^No file matches./)
  }
})

test('links are named where a search passes over them, and a linked folder is listed as one', async () => {
  const outside = temporaryFolder({ 'docs/a.md': 'invoice' })
  const { cwd, run } = folder({ 'notes/b.txt': 'tea' })
  symlinkSync(join(outside, 'docs'), join(cwd, 'notes/shared'))
  symlinkSync(join(outside, 'docs/a.md'), join(cwd, 'link.md'))
  expect(await run('Grep', { pattern: 'invoice' })).toBe(
    'Nothing matches.\n(Links, and so not followed: link.md, notes/shared.)',
  )
  expect(await run('Glob', { pattern: '**/*.md' })).toContain('not followed: link.md, notes/shared.')
  expect(await run('Glob', { pattern: 'notes/*/a.md' })).toContain('not followed: notes/shared.')
  // Neither link could lead to something below “other”, so none is named.
  expect(await run('Glob', { pattern: 'other/*.md' })).toBe('No file matches.')
  // Named as path, the link is followed, though a search from above passes over it.
  expect(await run('Grep', { pattern: 'invoice', path: 'notes/shared' })).toContain('a.md:1: invoice')
  expect(await run('LS', { path: 'notes' })).toBe('b.txt\nshared/')
})

test('a secret in a file stays hidden, also across a cut, and a change leaves it where it is', async () => {
  const value = 'tok-4711-green'
  const key = 'MIIEvQIBADANBgkqhkiG9w0\nAbCdEfGhIjKlMnOpQrStUvW'
  const { cwd, run } = folder(
    {
      env: `TOKEN=${value}\nPORT=1\n`,
      long: `${'a'.repeat(99_994)}${value} end`,
      wide: `${'a'.repeat(394)}${value}`,
      key,
      wifi: 'key=sunshine',
    },
    { TOKEN: value, KEY: key, WIFI: 'sunshine' },
  )
  const text = () => readFileSync(join(cwd, 'env'), 'utf8')
  expect(await run('Read', { file_path: 'env' })).toBe('1\tTOKEN=[secret TOKEN]\n2\tPORT=1')
  expect(await run('Read', { file_path: 'long' })).toMatch(/a\[secret TOKEN\]\n\(Line 1 is cut/)
  // The second page begins within the value. It shows the name again and not the remaining eight
  // characters, which together with the first page could give it away.
  expect(await run('Read', { file_path: 'long', character: 100_001 })).toBe('1\t[secret TOKEN] end')
  expect(await run('Grep', { pattern: 'TOKEN|a{9}', path: '.' })).toMatch(
    /^env:1: TOKEN=\[secret TOKEN\]\nlong:1: a+ \[.*\]\nwide:1: a+\[secret TOKEN\] \[… a long line\]$/,
  )
  // 99,994 letters, 14 characters of the value and a space come before “end”, which therefore
  // begins at 100,010.
  expect(await run('Grep', { pattern: 'end', path: 'long' })).toContain('the match is near character 100010')
  writeFileSync(join(cwd, 'russian'), `\n${'ж'.repeat(500)}чай`)
  // Counted in characters from the start of the line: 500 letters come before it. In UTF-8 they
  // take two bytes each, which would give 1,001.
  expect(await run('Grep', { pattern: 'чай', path: 'russian' })).toContain('the match is near character 501')
  // The model knows the value only by its name. The name is matched against the value in the file,
  // and the value is what gets written.
  await run('Edit', { file_path: 'env', old_string: '[secret TOKEN]\nPORT=1', new_string: '[secret TOKEN]\nPORT=2' })
  expect(text()).toBe(`TOKEN=${value}\nPORT=2\n`)
  // Counts what was really written: two characters and the 14 of the value.
  expect(await run('Write', { file_path: 'env', content: 'A=[secret TOKEN]' })).toBe(
    `Wrote 16 characters to ${join(cwd, 'env')}.`,
  )
  expect(text()).toBe(`A=${value}`)
  // As a search for a secret shows it, also one that any text may have.
  expect(await run('Grep', { pattern: '[secret WIFI]' })).toBe('wifi:1: key=[secret WIFI]')
  await run('Edit', { file_path: 'wifi', old_string: 'key=[secret WIFI]', new_string: 'psk=[secret WIFI]' })
  expect(readFileSync(join(cwd, 'wifi'), 'utf8')).toBe('psk=sunshine')
  // A copy would take the place of the file, or a secret have been taken away since it was read.
  new HiddenSecrets({ OLD_TOKEN: 'tok-0815-blue' })
  // OLD_TOKEN isn't among this folder's secrets. That another HiddenSecrets was made with it is
  // enough for its name to be known, so the words aren't written as plain text.
  const refused = 'these words would take its place'
  await expect(run('Write', { file_path: 'new', content: 'A=[secret TOKEN]' })).rejects.toThrow(refused)
  const edit = { file_path: 'env', old_string: 'A', new_string: 'B=[secret OLD_TOKEN]\nA' }
  await expect(run('Edit', edit)).rejects.toThrow(refused)
  // Neither name belongs to a secret, so this is ordinary text and is written as it stands.
  expect(await run('Write', { file_path: 'new', content: 'A [secret garden] for [secret SANTA]' })).toMatch(/^Wrote/)
  // This key contains a line break. Since it may stand in a file in several forms, its name
  // doesn't tell an Edit exactly which characters to replace.
  await expect(run('Edit', { file_path: 'key', old_string: '[secret KEY]', new_string: '' })).rejects.toThrow(
    'several forms',
  )
})
