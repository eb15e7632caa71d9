/*
 * Drives the file screen by what a person sees and presses, with the answers to its requests
 * scripted by each test. openFiles puts up the screen and hands back the means to steer it:
 * replies swaps an answer, becomes brings another list, emit sends an event and calls tells which
 * requests were made. Tests about timing hold an answer back in a promise, act while it is open
 * and then settle it. The first test calls the path and header helpers directly and needs no
 * screen.
 */
import { fireEvent, screen } from '@testing-library/react'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { AppEvent } from '../../../bridge/events.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { MemoryOverview } from '../../../bridge/requests/memory.ts'
import { after, button, failure, press, type } from '../../ui/fixture/screen.tsx'
import { sampleCommit, sampleFile } from '../fixture/memory.ts'
import { openFiles } from '../fixture/memory-screen.tsx'
import { loadCollapsed, loadWidth } from './list-storage.ts'
import { clashingPath, inItsFolder, newFilePath, withHeader } from './memory-paths.ts'

/**
 * The folders differ on purpose: people/ has an index that can be opened, trips/ has none and can
 * just fold. The root MEMORY.md is what the screen shows first.
 */
const FILES = ['MEMORY.md', 'notes.md', 'people/ann.md', 'people/MEMORY.md', 'trips/rome.md'].map(path =>
  sampleFile(path),
)
/**
 * Queries instead of getting, so a missing button gives false and doesn't throw.
 */
const has = (name: string | RegExp) => screen.queryByRole('button', { name }) !== null
const shownPath = () => screen.getByRole('heading', { level: 2 }).textContent
/**
 * Throws when there is no text box, so tests that expect none use a query of their own.
 */
const editor = () => screen.getByLabelText<HTMLTextAreaElement>(/^Text of/)

test('a typed name and text become a file with its header', () => {
  // Typed and expected names pair up by position. A name without a file ending gets '.md'; the dot
  // in 'v1.2/plan' belongs to the folder and doesn't count as one. Backslashes become slashes, and
  // outer spaces and a leading slash go. An empty name stays empty, which the form takes as no
  // name.
  const typed = ['notes', ' \\people\\ann ', 'list.txt', 'skills/tea/run.sh', 'v1.2/plan', '']
  const files = ['notes.md', 'people/ann.md', 'list.txt', 'skills/tea/run.sh', 'v1.2/plan.md', '']
  expect(typed.map(newFilePath)).toEqual(files)
  // A dot followed by a space makes no file ending, so 'Dr. Brown' still gets '.md'. The question
  // mark is dropped.
  expect(['Dr. Brown', 'What does Ana like?'].map(newFilePath)).toEqual(['Dr. Brown.md', 'What does Ana like.md'])
  // The name is the last part of the path without '.md', so 'a/b.c.md' gives 'b.c'. Breaks and
  // double spaces in the description shrink to single spaces, which keeps it on one line of the
  // header.
  expect(withHeader('a/b.c.md', ' When\n to  read ', 'Hi')).toBe('---\nname: b.c\ndescription: When to read\n---\n\nHi')
  // An index gets no header at all.
  expect(withHeader('a/MEMORY.md', '', 'Hi')).toBe('Hi')
  // A typed folder takes the spelling of one that exists, part by part: in 'PEOPLE/New/b.md' the
  // first part is known as People, and New stays as typed. Where both Trips and trips exist, the
  // exact match wins. The file's own name is left alone, so 'Tea.md' doesn't turn into 'tea.md'.
  const kept = ['People/MEMORY.md', 'People/Old/a.md', 'Trips/a.md', 'trips/b.md', 'tea.md']
  const filed = ['people/old/b.md', 'PEOPLE/New/b.md', 'trips/c.md', 'tea.md/b.md', 'Tea.md']
  expect(filed.map(path => inItsFolder(kept, path))).toEqual([
    'People/Old/b.md',
    'People/New/b.md',
    'trips/c.md',
    'tea.md/b.md',
    'Tea.md',
  ])
  // From a Mac: a second one would stop all backups.
  expect(clashingPath(['cafe\u0301.md'], 'Caf\u00e9.md')).toBe('cafe\u0301.md')
  // Pasted from another program.
  for (const [body, whole] of [
    ['---\ntags: [$&]\n---\nHi', '---\nname: a\ndescription: x\ntags: [$&]\n---\nHi'],
    ['---\nName: B\ndescription: y\n---\nHi', '---\nName: B\ndescription: y\n---\nHi'],
    ['---\ndescription:\ntags:\n  - b\n---\nHi', '---\nname: a\ndescription: x\ntags:\n  - b\n---\nHi'],
    ['---\nHi\n---\n', '---\nname: a\ndescription: x\n---\n\n---\nHi\n---\n'],
  ])
    expect(withHeader('a.md', 'x', body!)).toBe(whole)
})

test('folders open their index or fold, and the list keeps its arrangement', async () => {
  await openFiles(FILES)
  expect(shownPath()).toBe('MEMORY.md')
  // The number in the label leaves out the index: people/ holds two files, and one is counted.
  await press('people/ 1')
  expect(shownPath()).toBe('people/MEMORY.md')
  // Without an index there is nothing to open, so the press folds the folder, and that is stored.
  await press('trips/ 1')
  expect([has('rome.md'), [...loadCollapsed()]]).toEqual([false, ['trips']])
  // The folder of the shown file stays open, here people/ with its index, and isn't stored as
  // folded. It closes once a file outside it is chosen.
  await press('Collapse all')
  expect([has('ann.md'), [...loadCollapsed()]]).toEqual([true, ['trips']])
  await press('notes.md')
  expect(has('ann.md')).toBe(false)

  // Four steps of 20 lead from 260 to the narrowest width, 180. The other two must change nothing.
  for (let step = 0; step < 6; step++) fireEvent.keyDown(screen.getByRole('separator'), { key: 'ArrowLeft' })
  expect(loadWidth()).toBe(180)
  // A number above the range is cut to 640. Text that is no number, and 0, give the default of 260
  // and not the narrowest width.
  for (const [stored, width] of Object.entries({ 900: 640, wide: 260, 0: 260 })) {
    localStorage.setItem('tallowmere:memoryFilesWidth', stored)
    expect(loadWidth()).toBe(width)
  }
})

test('a link leads to its note, seen from the one in which it stands or from the root', async () => {
  // The first line is code that opens and closes on the same line, so it must not swallow the
  // links below it as an open block would. The last item is a note link inside code and must stay
  // text; as a second link named 'ann' it would make the press by name ambiguous.
  const content =
    '```ls```\n\n[Ann](ann.md) [Rome](trips/rome) [Trips](../trips/rome.md#food) [Index](people/) [Gone](a%20b.md) [[ann]] [[trips/rome.md|That trip]] [[MEMORY.md]] [[none]] `[[ann]]`'
  const { get } = await openFiles(FILES.map(file => (file.path.startsWith('people/') ? { ...file, content } : file)))
  // Returns to the index of people/ first, because each followed link changes the shown file and
  // with it the folder from which the next one is seen.
  const leadsTo = async (name: string) => {
    await press('people/ 1')
    await press(name, 'link')
    return shownPath()
  }
  expect(await leadsTo('Ann')).toBe('people/ann.md')
  // 'trips/rome' lacks its ending and isn't found under people/, so it is looked up from the root.
  // '../trips/rome.md#food' is resolved from the folder, and its anchor doesn't hinder the match.
  expect([await leadsTo('Rome'), await leadsTo('Trips')]).toEqual(['trips/rome.md', 'trips/rome.md'])
  expect([await leadsTo('ann'), await leadsTo('That trip')]).toEqual(['people/ann.md', 'trips/rome.md'])
  expect(await leadsTo('MEMORY.md')).toBe('MEMORY.md')
  expect([await leadsTo('Index'), get().notice]).toEqual(['people/MEMORY.md', null])
  // A link to nothing leaves the shown file in place. The notice names the path decoded, with a
  // space for '%20'.
  expect([await leadsTo('Gone'), get().notice]).toEqual(['people/MEMORY.md', 'There is no memory file "a b.md".'])
})

test('a draft outlasts a reload, a refused save, a failed read, a pause and the end of its file', async () => {
  const { replies, calls, becomes, emit, get } = await openFiles(FILES)
  await press('notes.md')
  await press('Edit')
  expect(button('Save').disabled).toBe(true)
  type(/^Text of/, 'Mine')
  // While the list is read again, a click isn't lost.
  let answer = (_: MemoryOverview) => {}
  // Holds the list back until answer is called, so that the check of Save falls in the middle of
  // the reload.
  replies.listMemory = () => new Promise(resolve => (answer = resolve))
  await after(() => emit({ type: 'memory.updated', paths: [] }))
  expect(button('Save').disabled).toBe(false)
  await after(() => answer({ enabled: true, files: FILES }))
  await becomes(FILES.map(file => ({ ...file, content: 'Theirs' })))
  replies.writeMemoryFile = () => Promise.reject(new Refusal('It changed.'))
  await press('Save')
  // The last argument is the text with which the edit began, not the 'Theirs' that the list has
  // brought since. By it a conflict can be noticed.
  expect(calls('writeMemoryFile')).toEqual([['anna', 'notes.md', 'Mine', 'Text of notes.md']])
  expect([failure(), editor().value]).toEqual(['It changed.', 'Mine'])

  // A pause locks the box but leaves its text. After that the list becomes empty and then can't be
  // read at all, and the draft has to outlast both.
  await becomes(FILES, { syncPaused: true })
  expect([editor().readOnly, button('Save').disabled, button('New file').disabled]).toEqual([true, true, true])
  await becomes([])
  replies.listMemory = () => Promise.reject(new Error('No.'))
  await after(() => emit({ type: 'memory.updated', paths: [] }))
  expect(editor().value).toBe('Mine')

  await after(() => get().openMemory())
  // Another tab and the way back both ask first: 'Keep editing' stays with the text as it was,
  // 'Discard' lets the person go.
  await press('Web', 'tab')
  await press('Keep editing')
  expect([get().view, editor().value]).toEqual(['memory', 'Mine'])
  await press(/^Back to/)
  await press('Discard')
  expect(get().view).toBe('chat')
})

test('a draft waits for its own companion until it is saved or discarded', async () => {
  const written = Promise.withResolvers<void>()
  const { store, calls, leaveAndReturn } = await openFiles(FILES, { writeMemoryFile: () => written.promise })
  const hasEditor = () => screen.queryByLabelText(/^Text of/) !== null
  await press('notes.md')
  await press('Edit')
  type(/^Text of/, 'Mine')
  await leaveAndReturn()
  // The other companion has no draft and must not be shown this one's. On the return, under a new
  // backendEpoch, it is back without any failure being told.
  await after(() => store.setState({ agentId: 'ben', memory: null }))
  expect(hasEditor()).toBe(false)
  await after(() => store.setState(({ backendEpoch }) => ({ agentId: 'anna', backendEpoch: backendEpoch + 1 })))
  expect([shownPath(), editor().value, failure()]).toEqual(['notes.md', 'Mine', undefined])
  await press('Save')
  expect(calls('writeMemoryFile')).toEqual([['anna', 'notes.md', 'Mine', 'Text of notes.md']])
  // The save ends while the screen is away. The kept draft has to be forgotten even then, or it
  // would come back as unsaved text.
  await leaveAndReturn(written.resolve)
  expect(hasEditor()).toBe(false)

  // From here on nothing can be written to the storage, so a draft that is still there after the
  // return must have been held outside it as well.
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('The storage is full.')
  })
  // Restores the shared prototype even if an expectation fails, so that later tests can store
  // again.
  onTestFinished(() => full.mockRestore())
  await press('Files', 'tab')
  await press('New file')
  type('Text of the new file', 'Green')
  await leaveAndReturn()
  expect(editor().value).toBe('Green')
  await press(/^Back to/)
  await press('Discard')
  await leaveAndReturn()
  expect(hasEditor()).toBe(false)
})

test('a draft of an earlier version is there after the update, and is gone once it is discarded', async () => {
  const { leaveAndReturn } = await openFiles(FILES)
  const draft = JSON.stringify({ name: 'new', path: 'trees', description: '', draft: 'Green' })
  // Stored under the former key, which is read when the present one holds nothing. Discarding has
  // to clear both, or this fallback would bring the old draft back.
  await leaveAndReturn(() => localStorage.setItem('tallowmere:memoryDraft:anna', draft))
  expect(editor().value).toBe('Green')
  await press(/^Back to/)
  await press('Discard')
  await leaveAndReturn()
  expect(screen.queryByLabelText(/^Text of/)).toBeNull()
})

test('a save that fails after its screen was left is told, and the text is still there', async () => {
  const written = Promise.withResolvers<void>()
  const { get, leaveAndReturn } = await openFiles(FILES, { writeMemoryFile: () => written.promise })
  await press('Edit')
  type(/^Text of/, 'Mine')
  await press('Save')
  // With the screen gone, its footer can't tell the refusal, so it goes into the notice. The draft
  // stays, as the save didn't succeed.
  await leaveAndReturn(() => written.reject(new Refusal('It changed.')))
  expect([get().notice, editor().value]).toEqual(["That wasn't saved: It changed.", 'Mine'])
})

test('a lost connection takes away nothing of the open note, and its return brings what is new', async () => {
  const { replies, emit } = await openFiles(FILES)
  const connection = (state: object) => after(() => emit({ type: 'connection', state } as AppEvent))
  await press('notes.md')
  // Kept to be compared by identity at the end: the same element shows that the note was not taken
  // down and built again.
  const article = screen.getByRole('article')
  await connection({ status: 'error', backend: 'local', error: 'The runtime stopped.' })
  screen.getByText(/^What you see here may be out of date/)
  expect(has('Edit')).toBe(false)
  replies.listMemory = () => ({ enabled: true, files: [...FILES, sampleFile('tea.md')] })
  await connection({ status: 'ready', backend: 'local', detail: '', providers: true })
  expect([shownPath(), screen.getByRole('article') === article, has('tea.md')]).toEqual(['notes.md', true, true])
})

test('what has not reached the account yet is said', async () => {
  const { becomes } = await openFiles(FILES, {}, { syncPending: true })
  screen.getByText(/^Some changes are saved on this computer only/)
  // With both flags set, the message about the held change is the one expected.
  await becomes(FILES, { syncPending: true, syncHeld: true })
  screen.getByText(/^A note was changed on this computer without/)
  await becomes(FILES)
  expect(screen.queryByText(/on this computer only/)).toBeNull()
})

test('an edit of a file that has gone says so', async () => {
  const { becomes } = await openFiles(FILES)
  await press('Edit')
  type(/^Text of/, 'Mine')
  // slice(1) drops MEMORY.md, the file shown at the start and the one being edited.
  await becomes(FILES.slice(1))
  expect(failure()).toBe('The original memory file is no longer available. Your edit has not been saved.')
  expect(button('Save').disabled).toBe(true)
})

test('a description by which a note only begins is corrected with it, and one that was given stays', async () => {
  const note = (about: string, text: string) => `---\nname: helga\ndescription: ${about}\n---\n\n${text}\n`
  const { calls, replies } = await openFiles(FILES)
  // Each row holds the description before, the one expected after the save, and a heading for the
  // text. In the first, the description is the line with which the text begins, so it follows from
  // 3 to 5 March. 'My mother' is either not in the text or is its unchanged heading, so it stays.
  for (const [about, then, title = ''] of [
    ['Born: 3 March.', 'Born: 5 March.'],
    ['My mother', 'My mother'],
    ['My mother', 'My mother', '# My mother\n\n'],
  ]) {
    replies.readMemoryFile = () => note(about!, `${title}Born: 3 March.`)
    await press('Edit')
    type(/^Text of/, note(about!, `${title}Born: 5 March.`))
    await press('Save')
    // The third argument of the latest write is the whole text of the file, header included.
    expect(calls('writeMemoryFile').at(-1)![2]).toBe(note(then!, `${title}Born: 5 March.`))
  }
})

test('a new file needs a name of its own and a description', async () => {
  const { calls, replies } = await openFiles(FILES)
  await press('New file')
  screen.getByText('Give the file a name.')
  type('File path', 'Notes')
  screen.getByText(/^Add a description/)
  expect(button('Save').disabled).toBe(true)
  type('Description (required)', 'Tea')
  await press('Save')
  // 'Notes' becomes 'Notes.md', which differs from the listed notes.md in case alone. The refusal
  // comes before any write: the calls checked below hold just the one for tea.md.
  expect(failure()).toBe(
    'notes.md already exists, and on this computer Notes.md would be the same file. Choose another name.',
  )
  type('File path', 'tea')
  // Set before the save, because the new file can be shown afterwards once a list contains it.
  replies.listMemory = () => ({ enabled: true, files: [...FILES, sampleFile('tea.md')] })
  await press('Save')
  // Null stands where an edit sends the text it began with, since a new file has none.
  expect(calls('writeMemoryFile')).toEqual([['anna', 'tea.md', '---\nname: tea\ndescription: Tea\n---\n\n', null]])
  expect(shownPath()).toBe('tea.md')
})

test('late answers land nowhere else', async () => {
  const [text, written] = [Promise.withResolvers<string>(), Promise.withResolvers<void>()]
  const { replies } = await openFiles(FILES, {
    readMemoryFile: () => text.promise,
    writeMemoryFile: () => written.promise,
  })
  await press('Edit')
  // The read for MEMORY.md is still open when another edit begins. Its late text belongs to a
  // target that has been replaced and must not fill the box of notes.md.
  await press('notes.md')
  replies.readMemoryFile = () => 'Notes'
  await press('Edit')
  await after(() => text.resolve('The index'))
  expect(editor().value).toBe('Notes')

  type(/^Text of/, 'Mine')
  await press('Save')
  // The form for a new file opens while the write is still under way. The end of that write must
  // not close it.
  await press('New file')
  await press('Discard')
  await after(() => written.resolve())
  screen.getByLabelText('File path')
})

test('only the version chosen last is shown and restored, and never over what is no text', async () => {
  const slow = Promise.withResolvers<string>()
  // Keyed by the last letter of the sha. Version a has the same text as the file now, b answers
  // late and c at once.
  const versions: Record<string, string | Promise<string>> = { a: 'Text of MEMORY.md', b: slow.promise, c: 'Oldest' }
  const binary = [
    sampleFile('me.png', { kind: 'image', content: '' }),
    sampleFile('a.pdf', { kind: 'other', content: '' }),
  ]
  const { calls } = await openFiles([...FILES, ...binary], {
    listMemoryHistory: () => ['a', 'b', 'c'].map(name => sampleCommit(name)),
    readMemoryFileAt: (_, __, sha) => versions[sha.at(-1)!]!,
  })
  await press('History')
  await press('Change a 2m by Anna')
  expect(button('This is the current version').disabled).toBe(true)
  await press(/^Change b/)
  await press(/^Change c/)
  // c was chosen after b, so this answer must not take its place. What is restored below has to be
  // 'Oldest', the text on view.
  await after(() => slow.resolve('Late'))
  await press('Restore this version')
  expect(calls('writeMemoryFile')).toEqual([['anna', 'MEMORY.md', 'Oldest', undefined]])

  // The history of such files can be opened and a version picked, but no button may offer to write
  // it back as text.
  for (const { path } of binary) {
    await press(path)
    screen.getByText(/ cannot be shown here\.$/)
    await press('History')
    await press(/^Change c/)
    expect(has(/version$/)).toBe(false)
  }
})

test('a deletion is confirmed for the file that was shown', async () => {
  const { calls, replies, becomes } = await openFiles(FILES, {
    deleteMemoryFile: () => Promise.reject(new Error('No.')),
  })
  await press('notes.md')
  await press('Delete')
  await press('Confirm delete')
  // A failed deletion leaves the question open, so it can be confirmed again.
  expect([failure(), has('Confirm delete')]).toEqual(['No.', true])
  // The question was about notes.md. When that file goes and MEMORY.md takes its place, an open
  // confirmation would delete a file about which nobody was asked.
  await becomes(FILES.filter(({ path }) => path !== 'notes.md'))
  expect([shownPath(), has('Confirm delete')]).toEqual(['MEMORY.md', false])

  replies.deleteMemoryFile = () => {}
  await press('ann.md')
  await press('Delete')
  await press('Confirm delete')
  // The first entry is the attempt that failed; it counts as a call too.
  expect(calls('deleteMemoryFile').map(([, path]) => path)).toEqual(['notes.md', 'people/ann.md'])
  expect(shownPath()).toBe('MEMORY.md')
})
