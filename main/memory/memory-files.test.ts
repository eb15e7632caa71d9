/*
 * Tests MemoryFiles mostly against the runtime that liveFixture starts, with a new companion for
 * each test that needs one. Writes and deletions go through the whole path: look at the file, ask
 * the runtime, and put the old state back when its rules refuse. Fault rules stand in for answers
 * that the runtime would not normally give. The last two tests need no runtime and call
 * memoryOverview and describeMemoryError directly.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { liveFixture } from '../live/live.fixture.ts'
import { MemoryFiles } from './memory-files.ts'
import { memoryOverview } from './memory-overview.ts'
import { describeMemoryError } from './memory-refusal.ts'

const note = (name: string, body = '') => `---\nname: ${name}\ndescription: About ${name}\n---\n${body}\n`

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  // Vitest runs a function returned from beforeEach after the test, so the spies that a test adds
  // itself are removed as well.
  return () => void vi.restoreAllMocks()
})

async function memoryFixture() {
  const fixture = await liveFixture({ stored: { backend: 'local' } })
  const agentId = await fixture.newCompanion()
  const memory = new MemoryFiles(fixture.live.control)
  const setFaults = (rules: string) => fixture.live.control.request('set_faults', { rules })
  return { ...fixture, agentId, memory, setFaults }
}

test('memory files are written, read, listed and deleted, and every change can be looked up', async () => {
  const { memory, agentId } = await memoryFixture()
  // The spaces around the path are trimmed before it is used, and null demands that the file
  // doesn't exist yet.
  await memory.writeMemoryFile(agentId, ' roses.md ', note('roses', 'Red. See [[tulips]].'), null)
  await memory.writeMemoryFile(agentId, 'tulips.md', note('tulips'))
  // What is expected is compared with the whole file, front matter included, while the overview
  // below gives only the body as content.
  await memory.writeMemoryFile(agentId, 'roses.md', note('roses', 'White.'), note('roses', 'Red. See [[tulips]].'))
  const overview = await memory.listMemory(agentId)
  expect(overview.enabled).toBe(true)
  expect(overview.files.find(({ path }) => path === 'roses.md')).toMatchObject({
    system: true,
    description: 'About roses',
    content: 'White.\n',
  })
  expect(await memory.readMemoryFile(agentId, 'roses.md')).toBe(note('roses', 'White.'))

  const history = await memory.listMemoryHistory(agentId, 'roses.md')
  // Two edits touched this file; the one of tulips.md is left out. The newest comes first, so
  // history[1] is the version that still said "Red."
  expect(history.map(({ message, author }) => [message, author])).toEqual(
    Array(2).fill(['Edit roses.md in Tallowmere', 'Wren']),
  )
  expect(Math.abs(history[0]!.timestamp - Date.now())).toBeLessThan(60_000)
  expect(await memory.readMemoryFileAt(agentId, 'roses.md', history[1]!.sha)).toContain('Red.')
  await memory.deleteMemoryFile(agentId, 'tulips.md')
  // The file has gone by now. An error that the path did not match any files counts as success, so
  // deleting twice does not throw.
  await memory.deleteMemoryFile(agentId, 'tulips.md')
  const [latest, ...older] = await memory.listMemoryActivity(agentId, 2)
  expect([latest!.message, older.length]).toEqual(['Delete tulips.md in Tallowmere', 1])
})

test('an edit never replaces what the editor has not seen', async () => {
  const { memory, agentId } = await memoryFixture()
  const write = (expected: string | null) => memory.writeMemoryFile(agentId, 'a.md', note('mine'), expected)
  // The three refusals depend on what the look before the write finds: no file where a text was
  // expected, a file where none was, or another text than the expected one.
  await expect(write(note('a'))).rejects.toThrow('This memory file no longer exists. Your edit has not been saved.')
  await memory.writeMemoryFile(agentId, 'a.md', note('theirs'))
  await expect(write(null)).rejects.toThrow('a.md already exists. Choose another name.')
  await expect(write(note('a'))).rejects.toThrow(/^This memory file changed while you were editing it/)
  // The path is checked before the runtime is asked for anything, and capitals don't get .Git past
  // the check.
  await expect(memory.writeMemoryFile(agentId, 'skills/x/.Git/config', '')).rejects.toThrow("'.git'")
  expect(await memory.readMemoryFile(agentId, 'a.md')).toBe(note('theirs'))
})

test('of two changes at the same moment one is saved, and the other is told so', async () => {
  const { memory, agentId } = await memoryFixture()
  await memory.writeMemoryFile(agentId, 'a.md', note('a'))
  const write = (body: string) => memory.writeMemoryFile(agentId, 'a.md', note('a', body), note('a'))
  // Both may see the old text before either has written. The runtime then turns the later one
  // down, and writeMemoryFile starts over, finds the other's text and reports the change.
  const ends = await Promise.allSettled([write('mine'), write('theirs')])
  expect(ends.find(({ status }) => status === 'rejected')).toMatchObject({
    reason: { message: expect.stringMatching(/^This memory file changed while you were editing it/) },
  })
  // Either may win, so the file is compared with whichever was saved.
  const saved = ends[0]!.status === 'fulfilled' ? 'mine' : 'theirs'
  expect(await memory.readMemoryFile(agentId, 'a.md')).toBe(note('a', saved))
})

test('what the memory rules refuse leaves no trace', async () => {
  const { memory, agentId, program, setFaults } = await memoryFixture()
  await memory.writeMemoryFile(agentId, 'a.md', note('a'))
  const refused = "Letta's memory rules blocked this change. - a.md needs a name in its front matter."
  await expect(memory.writeMemoryFile(agentId, 'a.md', 'Bare')).rejects.toThrow(refused)
  // A refused change stays in the folder until it is undone. For a.md that means writing the old
  // text again, for new.md, which did not exist before, deleting it.
  await expect(memory.writeMemoryFile(agentId, 'new.md', 'Bare', null)).rejects.toThrow('new.md needs a name')
  await expect(memory.deleteMemoryFile(agentId, 'MEMORY.md')).rejects.toThrow(/^Letta's memory rules blocked .*index/)
  expect(await memory.readMemoryFile(agentId, 'a.md')).toBe(note('a'))
  // Looks at the folder itself, since a refused file would lie there without being in any commit.
  const folder = join(program.effectiveRuntimeHome(), '.letta/lc-local-backend/memfs', agentId, 'memory')
  expect(readdirSync(folder).sort()).toEqual(['.git', 'MEMORY.md', 'a.md'])

  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Undoing a refused new file means deleting it, so this makes the undoing fail. The error must
  // still begin with the refusal and then add that the file may have stayed.
  await setFaults('delete_memory_file refuse The disk is busy')
  await expect(memory.writeMemoryFile(agentId, 'new.md', 'Bare')).rejects.toThrow(
    /^Letta's memory rules blocked this change\..*It couldn't be undone, so it may still be in new\.md\.$/s,
  )
})

test('a file that cannot be read just now is not written over', async () => {
  const { memory, agentId, setFaults } = await memoryFixture()
  await memory.writeMemoryFile(agentId, 'a.md', note('a'))
  // Neither answer says that the file is missing, so neither may be taken as null: a write would
  // then lack the old text to put back after a refusal.
  for (const [rule, reason] of [
    ['read_memory_file refuse The disk is busy', 'The disk is busy'],
    ['read_memory_file answer {}', "The runtime did not return the memory file's original content."],
  ]) {
    // Twice, once for the look before the write and once for that before the deletion; the read
    // after the loop gets the true content again.
    await setFaults(`${rule} *2`)
    await expect(memory.writeMemoryFile(agentId, 'a.md', note('b'))).rejects.toThrow(reason)
    await expect(memory.deleteMemoryFile(agentId, 'a.md')).rejects.toThrow(reason)
  }
  expect(await memory.readMemoryFile(agentId, 'a.md')).toBe(note('a'))
})

test('an overview is put together from its parts, whichever system the runtime is on', () => {
  const part = { type: 'list_memory_response' }
  const entries = [
    { relative_path: 'system\\persona.md', references: ['people\\ann.md'] },
    { relative_path: 'system/photo.png', kind: 'image', content: 'bytes', size: 5 },
    { relative_path: 'people/ann.md', excerpt: true as const },
    { relative_path: 'Notes.md' },
  ]
  // Without a MEMORY.md at the root, only Markdown files below system/ count as system files, so
  // Notes.md does not, nor does the picture. The pause is told in the second part alone and still
  // holds for the whole.
  const older = memoryOverview([
    { ...part, entries: entries.slice(0, 2) },
    { ...part, entries: entries.slice(2), sync_paused: true },
  ])
  expect(older).toMatchObject({ enabled: true, syncPaused: true })
  expect(older.files.map(({ path, system }) => [path, system])).toEqual([
    ['Notes.md', false],
    ['people/ann.md', false],
    ['system/persona.md', true],
    ['system/photo.png', false],
  ])
  expect(older.files.filter(({ excerpt }) => excerpt).map(({ path }) => path)).toEqual(['people/ann.md'])
  expect(older.files[2]!.references).toEqual(['people/ann.md'])
  expect(older.files[3]!.content).toBe('')

  // With an index at the root the rule turns round: Markdown files beside it are system files, and
  // system/persona.md no longer is.
  const newer = memoryOverview([{ ...part, entries: [...entries, { relative_path: 'MEMORY.md' }] }])
  expect(newer.files.filter(({ system }) => system).map(({ path }) => path)).toEqual(['MEMORY.md', 'Notes.md'])
  expect(memoryOverview([{ ...part, memfs_enabled: false }])).toEqual({ enabled: false, files: [] })
})

// The first text has a lead-in and a list of problems, which ends at the blank line, so "Ask for
// help." is dropped. The second has no such list, so only its opening words are taken off.
test.each([
  ['Hook: Memory validation blocked it. Fix these problems:\n- One\n- Two\n\nAsk for help.', '- One\n- Two'],
  ['Memory validation failed: too long\n\nMore', 'too long'],
])('of a refusal only the problems are shown', (text, problems) => {
  expect(describeMemoryError(new Error(text)).message).toBe(`Letta's memory rules blocked this change. ${problems}`)
  expect(describeMemoryError('Disk full').message).toBe('Disk full')
})
