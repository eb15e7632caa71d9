/*
 * Tries an agent's memory against a real git, in a temporary home with a store of its own. Each
 * test begins with `newMemory`, changes things through the memory's methods or behind its back
 * with `put` and `git`, as an editor, another git or a killed process would, and then looks at
 * files, index and history. A restart is played by closing the store and opening another on the
 * same home. The functions of `./git.ts` are spied on but do their real work, except where one
 * test replaces `git` for a while. Changes to the environment hold for the whole process, so the
 * tests that make them undo them when they finish.
 */
import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { eventually } from '../../../eventually.fixture.ts'
import { temporaryFolder } from '../../../temporary-folder.fixture.ts'
import { openStore } from '../store.fixture.ts'
import type { NewAgent } from '../store.ts'
import * as running from './git.ts'

// With `spy` the functions stay real until a test gives one another implementation. Vitest moves
// this call above the imports, so the store's own import of the module gets the same spies.
vi.mock('./git.ts', { spy: true })

/**
 * The smallest note that the rules accept. `list` gives back only the part after the front matter,
 * here the text and its newline, while `read` gives back all of it.
 */
const note = (name: string, text = 'Text') => `---\nname: ${name}\ndescription: About ${name}\n---\n\n${text}\n`

/**
 * `git` and `put` go round the store: the first starts git itself, not the spied module, and the
 * second writes straight into the folder. The output of `git` is trimmed, so what is compared with
 * it must lack the last newline too.
 */
async function newMemory(blocks?: NewAgent['memory']) {
  const home = temporaryFolder()
  const store = openStore(home)
  const agent = await store.createAgent({ name: 'Ana', ...(blocks && { memory: blocks }) })
  const memory = store.memory(agent.id)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: memory.folder, encoding: 'utf8' }).trim()
  const put = (path: string, text: string | Buffer) => writeFileSync(join(memory.folder, path), text)
  return { home, store, agent, memory, git, put }
}

test('a new memory holds its index alone, or the core memory given to it', async () => {
  const bare = await newMemory()
  expect(readFileSync(join(bare.memory.folder, 'MEMORY.md'), 'utf8')).toBe('# Memory\n')
  // The one entry is `MEMORY.md`. The status below shows that it was committed as well, not merely
  // written.
  expect((await bare.memory.list()).entries).toHaveLength(1)
  expect(bare.git('status', '--porcelain')).toBe('')
  expect(bare.git('config', 'user.name')).toBe('Ana')
  // As the Finder leaves it in each folder that it shows.
  bare.put('.DS_Store', '\0')
  expect([(await bare.memory.list()).entries.length, await bare.memory.status()]).toEqual([1, 'clean'])

  const { memory } = await newMemory([{ label: 'persona', value: 'I am Ana.\nI like tea.', description: 'Who I am' }])
  const { entries, sync_paused } = await memory.list()
  expect(sync_paused).toBe(false)
  // The block's label became the file's name, and the value got the newline that it lacked.
  expect(entries[1]).toMatchObject({
    relative_path: 'persona.md',
    description: 'Who I am',
    content: 'I am Ana.\nI like tea.\n',
  })
})

// Git won't work in a repository that belongs to somebody else unless it is told to. What lets it
// work here must not let the repository's own filter run as well.
test('a memory that belongs to the user of an earlier Windows is written, and runs no programs either', async () => {
  const { memory, git } = await newMemory()
  // Both have to be set up before the variable below, which the test's own git inherits too. The
  // filter would leave a file `ran` in the memory folder, so looking for that needs no further
  // git.
  git('config', 'filter.own.clean', 'touch ran; cat')
  writeFileSync(join(memory.folder, '.gitattributes'), '*.md filter=own\n')
  onTestFinished(() => void vi.unstubAllEnvs())
  // A switch from git's own tests: git then acts as if another user owned the folder.
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1')
  await memory.write('tea.md', note('tea'), 'Add tea')
  expect(existsSync(join(memory.folder, 'ran'))).toBe(false)
})

test('whoever has git leave out notes in all their repositories gets a memory', async () => {
  const ignored = join(temporaryFolder(), 'ignored')
  writeFileSync(ignored, 'MEMORY.md\n')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Git reads numbered pairs of settings from the environment, here one pair with the index 0, as
  // though they stood in the person's own configuration. A plain `git add` of `MEMORY.md` would be
  // refused.
  const settings = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'core.excludesFile', GIT_CONFIG_VALUE_0: ignored }
  for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value)
  const { git } = await newMemory()
  expect(git('ls-files')).toBe('MEMORY.md')
})

test('what has become too many files is packed beside the notes', async () => {
  const { memory, git } = await newMemory()
  const packs = () => Number(/^packs: (\d+)/m.exec(git('count-objects', '-v'))![1])
  // Without `-a` this packs only the objects that are still loose. So the first call makes one
  // pack, and the one after the next write makes a second beside it.
  git('repack', '-d', '-q')
  await memory.write('one.md', note('one'), 'Write one')
  git('repack', '-d', '-q')
  expect(packs()).toBe(2)
  // From now on two packs are one too many, so the packing that follows the next write has to join
  // them.
  git('config', 'gc.autoPackLimit', '1')
  await memory.write('two.md', note('two'), 'Write two')
  // Asked repeatedly, so the test holds even when the write returns before the packing is done.
  await eventually(() => expect(packs()).toBe(1))
})

test('a list with excerpts has the first words of imported conversations, and what they lead to', async () => {
  const { memory } = await newMemory()
  const [one, two] = [1, 2].map(part => `history/chatgpt-2024-05/03-bees-part-${part}.md`)
  // 900 times 13 characters make 11700, so the link stands far behind the 600 that an excerpt
  // holds. That it is still found shows that references come from the whole text.
  const said = `${'Über Bienen. '.repeat(900)}\n\nContinues in [[${two}]].`
  for (const path of ['long.md', one!, two!]) await memory.write(path, note('bees', said))
  const { entries } = await memory.list(true)
  // Only the conversations below `history/` are cut. `long.md` has the same text and comes whole,
  // one character longer for the newline that `note` adds.
  const shown = entries.map(({ relative_path, content }) => [relative_path, content.length])
  expect(shown).toEqual(
    [
      [one, 600],
      [two, 600],
      ['MEMORY.md', 9],
      ['long.md', said.length + 1],
    ].sort(),
  )
  expect(entries.find(entry => entry.relative_path === one)).toMatchObject({
    description: 'About bees',
    content: expect.stringMatching(/^Über Bienen\. /),
    excerpt: true,
    references: [two],
  })

  // What was read once is told again only of files that are as they were then.
  await memory.delete(two!)
  // `long.md` gets a new text under its old path, so an answer kept by path alone would be stale.
  // The first part is unchanged, yet its reference must go, since the note that it leads to is
  // gone.
  await memory.write('long.md', note('bees', 'Short'))
  const later = (await memory.list(true)).entries
  expect(later.map(({ relative_path, references }) => [relative_path, references])).toEqual([
    ['MEMORY.md', []],
    [one, []],
    ['long.md', []],
  ])
  expect(later.at(-1)!.content).toBe('Short\n')
  // Without excerpts the same conversation comes whole, even after it was listed as an excerpt.
  expect((await memory.list()).entries[1]!.content).toBe(`${said}\n`)
})

test('each write and delete is one commit with its message, whatever else is changed', async () => {
  const { memory, git, put } = await newMemory()
  // Lies in the index before the first write and must still lie there, uncommitted, after all
  // three commits. A commit of the whole index would take it along.
  put('staged.md', 'of somebody else')
  git('add', 'staged.md')
  // A link that leads nowhere is no reason to refuse a note. The line with `#` must stay in the
  // message, though git takes such lines for comments when a message is edited.
  await memory.write('tea.md', note('tea', 'Leads to [[MEMORY]] and [[nowhere]]'), 'Add tea\n\n# with a reason')
  await memory.write('tea.md', note('tea', 'Green'), 'Edit tea')
  await memory.delete('tea.md', 'Delete tea')

  const commits = await memory.history({ limit: 3 })
  expect(commits.map(commit => commit.message)).toEqual(['Delete tea', 'Edit tea', 'Add tea\n\n# with a reason'])
  expect(commits[0]).toMatchObject({ author_name: 'Ana', timestamp: expect.stringMatching(/^\d{4}-\d\d-\d\dT/) })
  // The commits come newest first: 0 deletes, 1 edits, 2 adds. A deleted note keeps its history,
  // and at the commit that deletes it there is no file, hence the null below.
  expect(await memory.history({ limit: 9, path: 'tea.md' })).toHaveLength(3)
  expect(await memory.fileAt('tea.md', commits[1]!.sha)).toBe(note('tea', 'Green'))
  expect(await memory.fileAt('tea.md', commits[0]!.sha)).toBeNull()
  expect(await memory.diff(commits[1]!.sha)).toMatch(/^diff --git a\/tea\.md b\/tea\.md\n[\s\S]*\n\+Green/)
  expect(git('status', '--porcelain')).toBe('A  staged.md')
  await expect(memory.read('tea.md')).rejects.toThrow(/^File not found: tea\.md$/)
  await expect(memory.delete('tea.md', 'Again')).rejects.toThrow('did not match any files')
  // As a refused note is taken out again: its folder would count beside a "People" that is made later.
  await memory.write('people/old/ann.md', 'Ann')
  // Takes the folders that became empty along, first `people/old` and then `people`.
  await memory.delete('people/old/ann.md')
  expect(existsSync(join(memory.folder, 'people'))).toBe(false)
})

test('a note that another program wrote in a form of its own is read and changed as it is meant', async () => {
  const { memory, git, put } = await newMemory()
  const text = note('café')
  // In Latin-1 the é is a single byte that isn't valid UTF-8, and nothing at the start tells the
  // form. The other two begin with a byte order mark.
  for (const [form, said] of [['latin1'], ['utf16le', `\uFEFF${text}`], ['utf8', `\uFEFF${text}`]] as const) {
    put('café.md', Buffer.from(said ?? text, form))
    expect((await memory.list()).entries.at(-1)).toMatchObject({ description: 'About café', content: 'Text\n' })
    // The mark may stay in what is read, so it is taken off before comparing. What the commit
    // holds must be decoded in the same way as the file, as the last line of the loop checks.
    expect((await memory.read('café.md')).replace(/^\uFEFF/, '')).toBe(text)
    git('add', '-A')
    git('commit', '-qm', form)
    expect(await memory.fileAt('café.md', 'HEAD')).toBe(await memory.read('café.md'))
  }
})

// The marker names the path and the message of a commit that was begun. Each round leaves the
// folder as a kill would at another moment: with the note written, with it deleted, or with
// nothing changed yet.
test('a commit in which the process was killed is finished at the next start', async () => {
  const { home, store, agent, memory, git, put } = await newMemory()
  await memory.write('old.md', note('old'), 'Add old')
  await store.close()
  for (const [path, change] of [
    ['tea.md', () => put('tea.md', note('tea'))],
    ['old.md', () => rmSync(join(memory.folder, 'old.md'))],
    ['never.md', () => {}],
  ] as const) {
    change()
    put('.git/unfinished-commit', JSON.stringify({ path, message: `Change ${path}` }))
    // Git refuses to commit while this file exists. It is brand new here, so its age can't be what
    // frees it.
    put('.git/index.lock', '')
    const next = openStore(home)
    // Any first use of the memory will do: the unfinished commit has to be dealt with before the
    // status is told.
    await next.memory(agent.id).status()
    await next.close()
    expect(git('status', '--porcelain')).toBe('')
    expect(existsSync(join(memory.folder, '.git/unfinished-commit'))).toBe(false)
  }
  // The newest two are the changes that were made. `never.md` left no commit, not even an empty
  // one.
  expect(git('log', '-2', '--format=%s')).toBe('Change old.md\nChange tea.md')
})

// With the newest objects gone, neither `Edit tea` nor `Add tea` is whole, as the texts of both
// are emptied. So the mending goes back to the commit that created the memory, and commits the
// notes that lie in the folder on top of it.
test.each([
  ['newest objects', ['HEAD', 'HEAD^{tree}', 'HEAD~:tea.md', 'HEAD:tea.md']],
  ['index', []],
  ['branch', []],
])('a memory of which a power cut has emptied the %s takes notes again, and has lost none', async (what, objects) => {
  const { memory, git } = await newMemory()
  await memory.write('tea.md', note('tea'), 'Add tea')
  await memory.write('tea.md', note('tea', 'Green'), 'Edit tea')
  // Git keeps a loose object in a folder named by the first two digits of its hash: `abcd…`
  // becomes `objects/ab/cd…`.
  const files = objects.map(name => git('rev-parse', name).replace(/^../, 'objects/$&/'))
  if (objects.length === 0) files.push(what === 'index' ? 'index' : 'refs/heads/main')
  for (const file of files) {
    // Git writes its objects read-only, so emptying one needs the right to write first.
    chmodSync(join(memory.folder, '.git', file), 0o600)
    writeFileSync(join(memory.folder, '.git', file), '')
  }
  await memory.write('milk.md', note('milk'), 'Add milk')
  expect(await memory.read('tea.md')).toBe(note('tea', 'Green'))
  expect((await memory.history({ limit: 9 })).at(0)!.message).toBe('Add milk')
  expect([await memory.status(), git('show', 'HEAD:tea.md')]).toEqual(['clean', note('tea', 'Green').trim()])
  // Git checks every object and reference here. Those that nothing leads to any more are no
  // damage, so they aren't reported.
  expect(git('fsck', '--no-dangling')).toBe('')
})

// A refused write leaves its text in the folder, so that it can be corrected, but commits nothing.
// Deleting the path without a message is the undo.
test.each([
  ['a note without a name', 'tea.md', '---\ndescription: Tea\n---\n', 'tea.md needs a name'],
  ['a note without front matter', 'tea.md', 'Green', 'tea.md needs a description'],
  ['an index with front matter', 'people/MEMORY.md', note('people'), 'has no front matter'],
  ['a folder without an index', 'people/ann.md', note('ann'), 'people/MEMORY.md'],
  ['a file too long', 'tea.md', note('tea', 'x'.repeat(20_000)), '20000'],
])('refuses %s, and its undo leaves a clean tree', async (_, path, content, problem) => {
  const { memory, git } = await newMemory()
  const refusal = await memory.write(path, content, 'Add').catch((error: Error) => error.message)
  // The refusal is read by whoever wrote the note: a general sentence, then one line for each
  // problem, then after an empty line some further words.
  expect(refusal).toMatch(/^Memory validation failed: .*Fix these problems:\n- [\s\S]+\n\n./)
  expect(refusal).toContain(problem)
  expect(await memory.read(path)).toBe(content)
  await memory.delete(path)
  expect(git('status', '--porcelain')).toBe('')
})

test('what git could not commit is put back as it was', async () => {
  const { memory, git } = await newMemory()
  await memory.write('tea.md', note('tea'), 'Add tea')
  const lock = join(memory.folder, '.git/index.lock')
  // A lock this fresh may belong to a git that is still running, so it isn't taken away and the
  // commit fails. Both the edit and the deletion must then be undone in the folder.
  writeFileSync(lock, '')
  await expect(memory.write('tea.md', note('tea', 'Green'), 'Edit')).rejects.toThrow('index.lock')
  await expect(memory.delete('tea.md', 'Delete')).rejects.toThrow('index.lock')
  rmSync(lock)
  expect(await memory.read('tea.md')).toBe(note('tea'))
  expect(git('status', '--porcelain')).toBe('')
})

test('what somebody else does with a note before it is committed stays', async () => {
  const { memory, git, put } = await newMemory()
  // Replaces `git` with one that first acts as somebody else, at the last moment before the
  // commit. The work is then done through `gitBytes`, since calling `git` here would end in this
  // function again.
  const beforeCommit = (act: () => void) =>
    vi.mocked(running.git).mockImplementation(async (folder, args, options) => {
      if (args[0] === 'commit') act()
      return (await running.gitBytes(folder, args, options)).toString()
    })
  // The other commit takes the new note along, so nothing is left for the memory's own. The write
  // must count that as done, and not take the note out again.
  beforeCommit(() => git('commit', '-qam', 'All that has changed'))
  await memory.write('tea.md', note('tea'), 'Add tea')
  expect([await memory.read('tea.md'), git('status', '--porcelain')]).toEqual([note('tea'), ''])

  vi.mocked(running.git).mockImplementation(async (folder, args, options) => {
    // Looks for the moment at which the file is gone but the index still has it. The other commit
    // then records the deletion, and the memory's own finds nothing more to delete.
    if (!existsSync(join(folder, 'tea.md')) && git('ls-files', 'tea.md')) git('commit', '-qam', 'All that has changed')
    return (await running.gitBytes(folder, args, options)).toString()
  })
  await memory.delete('tea.md', 'Remove tea')
  await expect(memory.read('tea.md')).rejects.toThrow('File not found')

  await memory.write('tea.md', note('tea'), 'Add tea')
  // The undo may put the old text back only where the file still holds what the write put there.
  // Here it holds a third text, which has to stay.
  beforeCommit(() => {
    put('tea.md', note('tea', 'By hand'))
    throw new Error('No room')
  })
  await expect(memory.write('tea.md', note('tea', 'Green'), 'Edit')).rejects.toThrow('No room')
  expect(await memory.read('tea.md')).toBe(note('tea', 'By hand'))
  // Ends the replacement, which would otherwise go on into the tests below.
  vi.mocked(running.git).mockReset()
})

test('accepts folders with an index, skills as they are, and the older layout by its own rules', async () => {
  const { memory, git } = await newMemory()
  await expect(memory.delete('MEMORY.md', 'Forget everything')).rejects.toThrow('index of the whole memory')
  await memory.write('people/MEMORY.md', '# People\n', 'Add people')
  await memory.write('people/ann.md', note('ann'), 'Add Ann')
  // Neither the missing front matter nor the folders without an index matter below `skills/`.
  await memory.write('skills/pdf/docs/a/b/guide.md', 'No front matter', 'Add a skill')
  // `people/ann.md` would be left in a folder without an index. The same text, written without a
  // message, brings the folder back to what was committed.
  await expect(memory.delete('people/MEMORY.md', 'Delete')).rejects.toThrow('Memory validation failed')
  await memory.write('people/MEMORY.md', '# People\n')
  expect(git('status', '--porcelain')).toBe('')

  // A memory without an index at its root counts as the older layout. There a note needs a
  // description but no name, and its folder needs no index.
  git('rm', '-q', 'MEMORY.md')
  git('commit', '-q', '-m', 'The older layout')
  await memory.write('system/persona.md', '---\ndescription: "Who I am"\n---\nAna', 'Add persona')
  await expect(memory.write('reference/tea.md', 'Green', 'Add tea')).rejects.toThrow('needs a description')
  expect((await memory.list()).entries.find(entry => entry.relative_path === 'system/persona.md')).toMatchObject({
    description: 'Who I am',
    content: 'Ana',
  })
})

// Reading creates nothing: a missing folder is an empty, clean memory. Only a diff, which needs a
// commit, says that the folder is missing.
test('an agent without a memory gets one with its first write, a missing agent none', async () => {
  const { store, memory, git } = await newMemory()
  rmSync(memory.folder, { recursive: true })
  expect((await memory.list()).entries).toEqual([])
  expect(await memory.status()).toBe('clean')
  await expect(memory.diff('abcdef0')).rejects.toThrow(/^The memory folder .* is missing/)
  await expect(memory.read('tea.md')).rejects.toThrow('File not found: tea.md')
  await memory.write('tea.md', note('tea'), 'Add tea')
  // Newest first: the memory was created in a commit of its own before the note was added.
  expect(git('log', '--format=%an: %s')).toBe('Ana: Add tea\nAna: Create memory')

  // The agent is looked up before any folder is made, so a refused write leaves nothing behind.
  const stranger = store.memory('agent-local-gone')
  await expect(stranger.write('tea.md', note('tea'), 'Add')).rejects.toThrow('not found')
  expect(existsSync(stranger.folder)).toBe(false)
})

test('no path leads out of the memory or into its repository', async () => {
  const { memory, home } = await newMemory()
  mkdirSync(join(home, 'outside'))
  symlinkSync(join(home, 'outside'), join(memory.folder, 'link'))
  writeFileSync(join(home, 'outside/keys'), 'secret')
  symlinkSync(join(home, 'outside/keys'), join(memory.folder, 'rc.md'))
  // `.GIT` is the same folder as `.git` on file systems that ignore case, and the backslashes part
  // folders on Windows. `link/x.md` and `rc.md` look harmless as text and lead out only through
  // the links made above.
  const outside = [
    '../x.md',
    '/etc/x',
    'a/../../x',
    '.git/config',
    '.GIT/hooks/x',
    'link/x.md',
    'rc.md',
    'a\\..\\x',
    '',
  ]
  for (const path of outside) {
    await expect(memory.write(path, 'x')).rejects.toThrow('Not a path in memory')
    await expect(memory.read(path)).rejects.toThrow('Not a path in memory')
  }
})

test('what an editor saves while a note is being written isn’t overwritten', async () => {
  const { memory, put } = await newMemory()
  await memory.write('ana.md', note('ana'), 'Ana')
  const known = await memory.read('ana.md')
  // Both are told the text that the caller last saw, and must refuse once the file holds another.
  for (const change of [
    () => memory.write('ana.md', note('ana', 'New'), 'Ana', known),
    () => memory.delete('ana.md', 'Ana', known),
  ]) {
    put('ana.md', known)
    // The expectation is attached before anything is awaited, so that the refusal is never an
    // unhandled rejection.
    const changed = expect(change()).rejects.toThrow('by somebody else')
    // Waits for the marker, which shows that the change is under way, and saves only then. A
    // comparison made once at the start would miss this edit. Each turn of the loop lets the
    // change go on.
    while (!existsSync(join(memory.folder, '.git/unfinished-commit'))) await setImmediate()
    put('ana.md', 'By hand')
    await changed
    expect(await memory.read('ana.md')).toBe('By hand')
  }
})

test('what was put there by hand is in the history when a companion replaces or deletes it, but no key', async () => {
  const { memory, git, put } = await newMemory()
  // With this setting `git status` doesn't tell of new files, so the memory can't rely on the
  // repository's own settings to find what was put there by hand.
  git('config', 'status.showUntrackedFiles', 'no')
  for (const [path, change] of Object.entries({
    'plan.md': (known: string) => memory.write('plan.md', note('plan', 'Short'), 'Change', known),
    'lease.txt': (known: string) => memory.delete('lease.txt', 'Change', known),
  })) {
    put(path, 'By hand')
    await change('By hand')
    // One change makes two commits: first the text as it was found, then the change. So what was
    // replaced can still be had from the history.
    const [latest, before] = await memory.history({ limit: 9, path })
    expect([latest!.message, await memory.fileAt(path, before!.sha)]).toEqual(['Change', 'By hand'])
  }

  // Looks like a key, and so is left out of that first commit. The history then has only the text
  // that replaced it.
  const key = `Key: sk-${'a1'.repeat(12)}`
  put('plan.md', key)
  await memory.write('plan.md', note('plan', 'No key'), 'Take the key out', key)
  expect(git('log', '-p')).not.toContain(key)
})

test('changes are told whoever makes them', async () => {
  const { store, agent, memory, put } = await newMemory()
  const told = new Set<string>()
  const end = store.watchMemory((agentId, paths) => {
    expect(agentId).toBe(agent.id)
    for (const path of paths) told.add(path)
  })
  // Written again until the watch stands.
  const toldOfHand = (path: string) => {
    // A random text makes each try a real change, so one that came too early for the watch is
    // followed by another.
    put(path, `${Math.random()}`)
    return told.has(path)
  }
  await expect.poll(() => toldOfHand('by-hand.md')).toBe(true)
  await memory.write('people/MEMORY.md', '# People\n', 'Add')
  await expect.poll(() => told.has('people/MEMORY.md')).toBe(true)
  await expect.poll(() => toldOfHand('people/ann.md')).toBe(true)
  end()
  // The commit above wrote into `.git` too, and none of that may be told.
  expect([...told].filter(path => path.startsWith('.git'))).toEqual([])
})

test('a reviewed save commits exactly what was approved and leaves the rest', async () => {
  const { home, store, agent, memory, git, put } = await newMemory()
  await memory.write('tea.md', note('tea'), 'Add tea')
  await memory.write('old.md', note('old'), 'Add old')
  expect(await memory.status()).toBe('clean')
  // Gives `tea.md` three texts at once: the note in the last commit, `staged` in the index and
  // `working` in the folder. A proposal shows all three, and the last is what will be saved, 7
  // bytes long.
  put('tea.md', 'staged')
  git('add', 'tea.md')
  put('tea.md', 'working')
  put('other.md', 'staged')
  git('add', 'other.md')
  // Leaves the file in the folder but takes it out of the index, so a commit of the whole index
  // would delete it.
  git('rm', '-q', '--cached', 'old.md')
  put('crlf.md', 'a\r\nb')
  put('key.md', `sk-${'a1'.repeat(20)}`)
  put('photo.png', 'x')
  expect(await memory.status()).toBe('dirty')

  const { token, changes } = await memory.reviewInventory()
  const blocked = changes.filter(change => change.blocker).map(change => change.path)
  expect(blocked.sort()).toEqual(['crlf.md', 'key.md', 'photo.png'])
  const proposal = await memory.reviewPropose(token, ['tea.md'])
  expect(proposal.files).toMatchObject([{ before: note('tea'), staged: 'staged', after: 'working', bytes: 7 }])
  await expect(memory.reviewPropose(token, ['crlf.md'])).rejects.toThrow('CRLF')

  // What was approved is no longer what lies there, so nothing is saved. The token of the
  // inventory still serves for a second proposal.
  put('tea.md', 'changed since')
  expect(await memory.reviewApply(proposal.token)).toMatchObject({ state: 'not_saved' })
  put('tea.md', 'working')
  const second = await memory.reviewPropose(token, ['tea.md'])
  const outcome = await memory.reviewApply(second.token)
  // The save succeeded though the memory isn't clean: `old.md` and `other.md` are still staged as
  // they were, and `tea.md` no longer differs from the commit.
  expect(outcome).toMatchObject({
    state: 'local_saved',
    clean: false,
    sync: 'local_only',
    commitSha: git('rev-parse', 'HEAD'),
  })
  expect(git('show', '--format=', '--name-only', 'HEAD')).toBe('tea.md')
  expect(git('diff', '--cached', '--name-only').split('\n')).toEqual(['old.md', 'other.md'])
  // Applying the same token again tells the first outcome and makes no second commit. The outcome
  // is kept on disk, so it outlives the store.
  expect(await memory.reviewApply(second.token)).toEqual(outcome)
  await store.close()
  expect(await openStore(home).memory(agent.id).reviewOutcome(second.token)).toEqual(outcome)
})

test('no program that a memory’s repository names is run', async () => {
  const { home, memory, git, put } = await newMemory()
  const ran = join(home, 'ran')
  const program = `touch '${ran}'; cat`
  // The equals sign in the filter's name matters: `-c name=value` ends the name at the first one,
  // so such a filter can't be switched off that way.
  const names = ['filter.a=b.clean', 'filter.a=b.smudge', 'filter.p.process', 'diff.a.textconv', 'diff.external']
  const others = ['core.fsmonitor', 'core.pager', 'gpg.program', 'merge.a.driver', 'core.alternateRefsCommand']
  for (const name of [...names, ...others]) git('config', name, program)
  // A required filter that gives no result makes git fail, so emptying its command alone would
  // stop the writes. `log.showSignature` would have the history start `gpg.program`.
  git('config', 'filter.a=b.required', 'true')
  git('config', 'log.showSignature', 'true')
  put('.git/hooks/pre-commit', `#!/bin/sh\n${program}\n`)
  chmodSync(join(memory.folder, '.git/hooks/pre-commit'), 0o755)
  put('.gitattributes', '*.md filter=a=b diff=a merge=a\n*.txt filter=p')
  await memory.write('tea.md', note('tea'), 'Add tea')
  await memory.write('tea.txt', 'Green', 'Add a list')
  await memory.write('tea.md', note('tea', 'Green'), 'Change tea')
  // From the first write on, the test's own git only changes settings here. Any other command of
  // it could start the programs itself and spoil the check.
  const [latest] = await memory.history({ limit: 3 })
  expect(await memory.diff(latest!.sha)).toContain('+Green')
  expect(existsSync(ran)).toBe(false)
  // A setting that comes later counts too.
  git('config', 'filter.late.clean', program)
  put('.gitattributes', '*.md filter=late')
  await memory.write('tea.md', note('tea', 'Black'), 'Change tea')
  expect(existsSync(ran)).toBe(false)
})

// In a partial clone git fetches an object that it lacks from `origin` by itself, and both
// addresses below make that start a program. The repository itself allows each protocol, and must
// be overruled.
test('nor one that would fetch what the repository lacks', async () => {
  const { memory, git, put } = await newMemory()
  await memory.write('tea.md', note('tea'), 'Add tea')
  const [latest] = await memory.history({ limit: 1 })
  const lacking = git('rev-parse', 'HEAD:tea.md')
  // The diff needs this text, so it can't do without the object that is taken away here.
  rmSync(join(memory.folder, '.git/objects', lacking.slice(0, 2), lacking.slice(2)))
  const program = join(memory.folder, '.git/fetch')
  put('.git/fetch', '#!/bin/sh\ntouch "$0-ran"\n')
  chmodSync(program, 0o755)
  git('config', 'core.repositoryFormatVersion', '1')
  git('config', 'extensions.partialClone', 'origin')
  git('config', 'protocol.allow', 'always')
  git('config', 'core.gitProxy', program)
  for (const url of [`ext::${program}`, 'git://127.0.0.1/memory']) {
    git('config', 'remote.origin.url', url)
    await expect(memory.diff(latest!.sha)).rejects.toThrow('not allowed')
  }
  expect(existsSync(`${program}-ran`)).toBe(false)
})

test('nor one that a second repository names, to which the memory’s is turned', async () => {
  const { home, memory, git, put } = await newMemory()
  const ran = join(home, 'ran')
  await memory.write('tea.md', note('tea'), 'Add tea')
  cpSync(join(memory.folder, '.git'), join(home, 'other'), { recursive: true })
  git('config', '--file', join(home, 'other/config'), 'filter.a.clean', `touch '${ran}'; cat`)
  put('.gitattributes', '*.md filter=a')
  // This file tells git to take settings, objects and branches from the folder it names. The
  // filter stands only in that second configuration, so reading `.git/config` alone wouldn't find
  // it.
  put('.git/commondir', `${join(home, 'other')}\n`)
  await memory.write('tea.md', note('tea', 'Green'), 'Change tea')
  expect(existsSync(ran)).toBe(false)
})

test('a memory that a killed process left locked or half saved is freed', async () => {
  const { home, agent, memory, git, put } = await newMemory()
  const lock = join(memory.folder, '.git/index.lock')
  writeFileSync(lock, '')
  await memory.recoverReview()
  // The lock is new, so its owner may still be at work, and recovering leaves it. Set back to the
  // first second of 1970, it counts as left behind.
  expect(await memory.status()).toBe('busy')
  utimesSync(lock, 1, 1)
  await memory.recoverReview()
  expect(await memory.status()).toBe('clean')

  // Killed after the commit and before the index followed.
  put('tea.md', 'Green')
  const { token } = await memory.reviewPropose((await memory.reviewInventory()).token, ['tea.md'])
  const saved = await memory.reviewApply(token)
  git('rm', '-q', '--cached', 'tea.md')
  const kept = join(home, 'memory-reviews', agent.id, `${token}.json`)
  const { commitSha, ...rest } = JSON.parse(readFileSync(kept, 'utf8'))
  // Plays the record as it was before the outcome was known: the commit is there, but only as a
  // candidate. The status stays blocked until recovering finds that commit, brings the index after
  // it and tells the same outcome as before.
  writeFileSync(kept, JSON.stringify({ ...rest, state: 'uncertain', candidateSha: commitSha }))
  expect(await memory.status()).toBe('review_blocked')
  await memory.recoverReview()
  expect(await memory.status()).toBe('clean')
  expect(await memory.reviewOutcome(token)).toEqual(saved)
})

// The commit can't be taken back by an error that follows it, so the outcome has to name it. A
// caller who heard of a refusal would try to save again.
test('a failure after the commit of a reviewed save is no refusal', async () => {
  const { home, agent, memory, git, put } = await newMemory()
  put('tea.md', 'Green')
  const { token } = await memory.reviewPropose((await memory.reviewInventory()).token, ['tea.md'])
  // From here on `git status` fails, which an apply needs only after its commit.
  git('config', 'status.showUntrackedFiles', 'nonsense')
  const outcome = await memory.reviewApply(token)
  // `clean` is false because the status couldn't be had, not because something was left over.
  // Recovering settles that once git answers again.
  expect(outcome).toMatchObject({ state: 'local_saved', clean: false, commitSha: git('rev-parse', 'HEAD') })
  expect(existsSync(join(home, 'memory-reviews', agent.id, `${token}.json`))).toBe(true)
  git('config', '--unset', 'status.showUntrackedFiles')
  await memory.recoverReview()
  expect(await memory.status()).toBe('clean')
})

test('what another git left behind doesn’t block the memory', async () => {
  const { home, store, agent, memory, git, put } = await newMemory()
  await memory.write('tea.md', note('tea'), 'Add tea')
  await memory.write('ana.md', note('ana'), 'Add ana')
  const lock = join(memory.folder, '.git/index.lock')
  writeFileSync(lock, '')
  utimesSync(lock, 1, 1)
  await memory.write('tea.md', note('tea', 'Green'), 'Edit tea')

  // Starts at `Add tea`, before `ana.md` existed. Both branches then change `tea.md` and each adds
  // its own `ana.md`, so the merge stops with two conflicts.
  git('checkout', '-q', '-b', 'other', 'HEAD~2')
  for (const name of ['tea', 'ana']) put(`${name}.md`, note(name, 'Theirs'))
  git('add', '-A')
  git('commit', '-q', '-m', 'Theirs')
  git('checkout', '-q', 'main')
  expect(() => git('merge', '-q', 'other')).toThrow()
  const unsettled = await memory.read('tea.md')
  // The text still has git's conflict marks in it, and committing it would count as settling the
  // conflict.
  await expect(memory.write('tea.md', `${unsettled}More.`, 'Add more')).rejects.toThrow('tea.md holds two versions')
  await store.close()
  // A commit left unfinished by a killed process must not settle the conflict either. After the
  // restart git still lists `tea.md` as unmerged.
  put('.git/unfinished-commit', JSON.stringify({ path: 'tea.md', message: 'Settle tea' }))
  const next = openStore(home).memory(agent.id)
  await next.status()
  expect(git('ls-files', '-u', '--', 'tea.md')).not.toBe('')
  // Git refuses to commit a single file in the middle of a merge, yet a note that has no part in
  // it must be saved, and alone.
  await next.write('boat.md', note('boat'), 'Add boat')
  expect(git('log', '-1', '--format=%s', '--name-only')).toBe('Add boat\n\nboat.md')
  await next.write('tea.md', note('tea', 'Both'), 'Settle tea')
  // The last conflict is settled with this write, so its commit can end the merge. It has two
  // parents, which keeps the other branch in the history.
  await next.write('ana.md', note('ana', 'Both'), 'Settle ana')
  expect(git('status', '--porcelain')).toBe('')
  expect(git('log', '-1', '--format=%P').split(' ')).toHaveLength(2)
  expect(await next.status()).toBe('clean')
})
