/*
 * Runs whole imports, from the preview's token to the commit, against real git repositories in
 * temporary folders. `inMemory` builds such a repository and joins the import fixture with helpers
 * that write, read and ask git. A script placed ahead of git in the PATH can fail, hold up or copy
 * the memory at the moment of the commit. What is then checked is mostly what git's status, the
 * folder and the events show, so the tests hold for the outcome and not for the steps.
 */
import { execFileSync } from 'node:child_process'
import { cpSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../../platform/temporary-folder.fixture.ts'
import { claudeConversation, MAY_3, chatGptConversation as talk } from '../fixture/exports.ts'
import { importsFixture } from '../fixture/imports.ts'

const BEES = talk('bees', 'Bees', ['Do bees sleep?', 'They do.'])
/**
 * Forty days of 86,400 seconds before 3 May is 24 March, so this one lands in a month folder of
 * its own, `chatgpt-2024-03`.
 */
const ARCHIVED = talk('old', 'Old', ['Hello'], { is_archived: true, create_time: MAY_3 - 40 * 86_400 })
/**
 * Source and month make the folder; the day, the title and the id make the name. A new title
 * therefore means a new path.
 */
const BEES_FILE = 'history/chatgpt-2024-05/03-bees-bees.md'

/** A real repository with these files committed. */
function inMemory(files: Record<string, string | Buffer> = { 'MEMORY.md': '# Mine\n', 'notes.md': 'Notes' }) {
  const folder = temporaryFolder()
  // Without HOME git finds no personal configuration, so the tests don't depend on whose computer
  // they run on. The commit below has to name its author for the same reason.
  const env = { PATH: process.env.PATH }
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, env, encoding: 'utf8' }).trimEnd()
  const write = (path: string, text: string | Buffer) => {
    mkdirSync(dirname(join(folder, path)), { recursive: true })
    // Hooks and the played programs lie under .git/ and must be executable to be run at all.
    writeFileSync(join(folder, path), text, { mode: path.startsWith('.git/') ? 0o755 : 0o644 })
  }
  git('init', '-q')
  for (const [path, text] of Object.entries(files)) write(path, text)
  git('add', '-A')
  git('-c', 'user.name=Wren', '-c', 'user.email=wren@localhost', 'commit', '-qm', 'First')
  const isAtWork = vi.fn(async () => false)
  // What the import's git gets; the `git` helper above has the plain PATH and never meets the
  // played one. Until `beforeCommit` writes a script, the first folder doesn't exist and the real
  // git is found. German is asked for because the import recognises locks and a full disk by
  // English words, and so has to overrule it.
  const gitEnv = () => ({
    PATH: [join(folder, '.git/played'), env.PATH].join(delimiter),
    // As where the folder was moved over from an earlier Windows.
    GIT_TEST_ASSUME_DIFFERENT_OWNER: '1',
    LC_ALL: 'C.UTF-8',
    LANGUAGE: 'de',
  })
  return {
    ...importsFixture('agent-1', { localMemoryDir: () => folder, isAtWork, gitEnv }),
    ...{ folder, git, write, isAtWork },
    read: (path: string) => readFileSync(join(folder, path), 'utf8'),
    has: (path: string) => existsSync(join(folder, path)),
    /** The import's git does this first when it is to commit. */
    beforeCommit: (script: string) =>
      write(
        '.git/played/git',
        `#!/bin/sh\nPATH='${env.PATH}'\ncase " $* " in *' commit '*)\n${script}\nesac\nexec git "$@"\n`,
      ),
  }
}

test('an export is previewed, and becomes one commit of its own', async () => {
  const { imports, preview, events, git, write, read } = inMemory()
  // Somebody's staged work, which has to be neither committed nor unstaged by the import.
  write('notes.md', 'Staged by somebody')
  git('add', 'notes.md')
  // Too long for one part, so it makes two files: three conversations become four files. Without a
  // time it goes to the undated folder.
  const undated = talk('when', 'When', ['a'.repeat(20_000)], { create_time: null })
  const shown = await preview([undated, ARCHIVED, BEES])
  expect(shown).toMatchObject({
    ...{
      source: 'chatgpt',
      sourceLabel: 'ChatGPT',
      fileName: 'conversations.json',
      destination: 'local',
      supported: true,
    },
    ...{ conversations: 3, messages: 4, files: 4, alreadyImported: 0, archived: 1, archivedMessages: 1 },
    ...{ firstDate: '2024-03-24', lastDate: '2024-05-03' },
    sample: [{ title: 'Bees', date: '2024-05-03', messages: 2 }, { title: 'Old' }, { date: null }],
  })

  const result = await imports.runHistoryImport(shown.token, { personName: 'Ada', includeArchived: false })
  // Three conversation files and three indexes make 6: one index for history/ and one for each of
  // the two month folders. The record and the root MEMORY.md are written without being counted,
  // which is why the commit lists eight paths.
  expect(result).toEqual({ written: 6, unchanged: 0, conversations: 2, files: 3 })
  expect(git('show', '--name-only', '--format=%an: %s').split('\n')).toEqual([
    'Tallowmere: Import 2 conversations from ChatGPT',
    '',
    'MEMORY.md',
    'history/MEMORY.md',
    BEES_FILE,
    'history/chatgpt-2024-05/MEMORY.md',
    'history/chatgpt-undated/MEMORY.md',
    'history/chatgpt-undated/when-when-part-1.md',
    'history/chatgpt-undated/when-when-part-2.md',
    'history/imports-chatgpt.md',
  ])
  // The M in the first column means staged: the commit took its own paths and left the note in the
  // index.
  expect(git('status', '--porcelain')).toBe('M  notes.md')
  expect(read(BEES_FILE)).toContain('**Ada**')
  expect(events).toEqual([{ type: 'memory.updated', paths: ['history'] }])
  // A successful import uses up its token.
  await expect(imports.runHistoryImport(shown.token)).rejects.toThrow(
    'That preview has expired. Choose the file again.',
  )
  // Bees and the first part of the undated one; the archived conversation was left out of the
  // import.
  expect((await preview([undated, ARCHIVED, BEES])).alreadyImported).toBe(2)
})

test('a later import changes only what has changed', async () => {
  const { bring, git, has, read, write } = inMemory()
  // As the Finder leaves it in each folder that it shows.
  write('history/.DS_Store', '\0')
  // Half a surrogate pair has no UTF-8 form. Files are compared by their encoded bytes and not as
  // strings, so such a text can still count as unchanged.
  const broken = talk('half', 'Half \ud83d', ['a character: \ud83d'])
  await bring([BEES, broken])
  await bring([claudeConversation('bees', 'Bees', ['Hi'])])
  // Two conversation files and three indexes, one of them for the Claude month. The record is
  // rewritten uncounted, so it alone makes up the commit.
  expect(await bring([BEES, broken])).toMatchObject({ written: 0, unchanged: 5 })
  expect(git('show', '--name-only', '--format=')).toBe('history/imports-chatgpt.md')

  // The old path removed, the new one written and the month's index make 3; the top index and
  // Claude's stay. Half isn't in this export, yet keeps its file and its place in the index.
  expect(await bring([{ ...BEES, title: 'Sleep' }])).toMatchObject({ written: 3, unchanged: 2 })
  expect([has(BEES_FILE), has('history/claude-2025-01/09-bees-bees.md')]).toEqual([false, true])
  expect(read('history/chatgpt-2024-05/MEMORY.md')).toMatch(/2 conversations[\s\S]*Half[\s\S]*Sleep/)
  expect(git('status', '--porcelain')).toBe('?? history/.DS_Store')
})

test('an import that was removed in the file manager, or by a companion with a command, can be made again', async () => {
  const { bring, beforeCommit, folder, git, has } = inMemory()
  await bring([BEES, ARCHIVED])
  // Git now reports these files as deleted. Paths that no longer exist don't count as unsaved
  // changes, so the import may go on.
  rmSync(join(folder, 'history'), { recursive: true })
  beforeCommit('exit 1')
  await expect(bring([BEES])).rejects.toThrow('The import was undone')
  // Undoing returns to what was there just before the import, which is the removed state and not
  // the last commit.
  expect(has('history/MEMORY.md')).toBe(false)
  beforeCommit('')
  expect(await bring([BEES])).toMatchObject({ conversations: 1 })
  expect([git('status', '--porcelain'), has(BEES_FILE), has('history/chatgpt-2024-03')]).toEqual(['', true, false])
})

test("the memory's layout and limits are kept to", async () => {
  // With system/ and no root MEMORY.md this is the older layout, where the import must not create
  // that index.
  const older = inMemory({ 'system/persona.md': 'I', '.memfs.config.json': '{"maxFileCharacters": 5000}' })
  const long = [talk('long', 'Long', ['a'.repeat(4000)])]
  expect((await older.preview(long)).files).toBe(2)
  expect([(await older.bring(long)).files, older.has('MEMORY.md')]).toEqual([2, false])

  // Neither system/ nor MEMORY.md is there, so the root index is created.
  const bare = inMemory({ '.memfs.config.json': '{"maxFileCharacters": 4000}' })
  expect((await bare.bring(long)).files).toBe(1)
  expect(bare.git('show', 'HEAD:MEMORY.md')).toMatch(/^# Memory\n- \[History\]/)

  // In Latin-1 the Ü is one byte that is not valid UTF-8. It has to be decoded by its real
  // encoding before the file is written back as UTF-8.
  const old = inMemory({ 'MEMORY.md': Buffer.from('# Übersicht\n', 'latin1') })
  await old.bring(long)
  expect(old.read('MEMORY.md')).toMatch(/^# Übersicht\n/)
})

test('nothing is written while the way is not clear, and the token stays good', async () => {
  const { imports, preview, events, isAtWork, folder, write, has } = inMemory()
  const { token } = await preview([BEES])
  const refused = async (message: string) => {
    await expect(imports.runHistoryImport(token)).rejects.toThrow(message)
    expect([has(BEES_FILE), events]).toEqual([false, []])
  }
  isAtWork.mockResolvedValueOnce(true)
  await refused('This agent is replying right now. Try again when it has finished.')
  // The companion is asked about more than once, and a reply that has begun by the second time
  // still stops the import.
  isAtWork.mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  await refused('This agent is replying right now.')
  // Even an empty untracked file counts as unsaved, as no unfinished import is marked here.
  write('history/draft.md', '')
  await refused("This agent's memory has unsaved changes in history/ or MEMORY.md.")
  rmSync(join(folder, 'history'), { recursive: true })
  write('.memfs.config.json', '{"maxDepth": 1}')
  await refused("This agent's memory allows only one folder level (.memfs.config.json)")
  // A configuration that can't be parsed doesn't stand in the way: the last import below succeeds
  // with it.
  write('.memfs.config.json', 'no JSON')
  imports.stop()
  await refused('Tallowmere is closing.')
  imports.reopen()
  expect(await imports.runHistoryImport(token)).toMatchObject({ conversations: 1 })
})

test('a refused commit is undone, and what the companion wrote meanwhile stays', async () => {
  const { bring, beforeCommit, git, read, has, events } = inMemory()
  await bring([BEES])
  // The diary stands for what a companion writes during the commit. Of the four lines on stderr
  // the message keeps the last three.
  beforeCommit('echo mine > history/diary.md; printf "one\\ntwo\\nthree\\nfour\\n" >&2; exit 1')
  const changed = [{ ...BEES, title: 'Sleep' }, ARCHIVED]
  await expect(bring(changed)).rejects.toThrow(new Error('The import was undone: two three four'))
  expect([git('status', '--porcelain'), has('history/chatgpt-2024-03')]).toEqual(['?? history/diary.md', false])
  expect(events).toHaveLength(1)

  // The diary would otherwise count as an unsaved change and stop the next import before its
  // commit.
  git('clean', '-fq')
  beforeCommit('echo "error: unable to write file: No space left on device" >&2; exit 1')
  await expect(bring(changed)).rejects.toThrow('The import was undone: The disk is full. Free some space')
  // The index now holds neither its earlier text nor the import's, so it is left alone, and the
  // message says that the undoing is incomplete.
  beforeCommit('echo mine >> history/MEMORY.md; echo no >&2; exit 1')
  await expect(bring(changed)).rejects.toThrow(new Error("The import failed and couldn't be fully undone: no"))
  expect(git('status', '--porcelain')).toBe(' M history/MEMORY.md')
  expect(read('history/MEMORY.md')).toMatch(/mine\n$/)
  // What lies there is the import's own, and the next one makes it whole.
  beforeCommit('')
  // The mark of an unfinished import was kept, so the changed index is taken over and written
  // anew.
  expect(await bring(changed)).toMatchObject({ conversations: 2 })
  expect(git('status', '--porcelain')).toBe('')
})

test('no hook, ignored names or other line ends for all of somebody’s repositories bar an import', async () => {
  const { bring, write, git, folder } = inMemory()
  // Together with `core.safecrlf` this would make git refuse the import's files, whose line ends
  // would not survive the conversion.
  write('.git/converted', '* text=auto eol=crlf\n')
  git('config', 'core.attributesFile', join(folder, '.git/converted'))
  git('config', 'core.safecrlf', 'true')
  // A commit that ran this hook would fail.
  write('.git/hooks/pre-commit', '#!/bin/sh\nexit 1\n')
  // Without force, `git add` refuses ignored paths.
  write('.git/info/exclude', 'history/\nMEMORY.md\n')
  expect(await bring([BEES])).toMatchObject({ conversations: 1 })
  expect(git('ls-files', 'history')).toContain('history/chatgpt-2024-05/MEMORY.md')
})

test('an import runs no program that the memory’s repository names', async () => {
  const { bring, write, git, has } = inMemory()
  // Git runs a clean filter when it stages a matching file. This one passes the text on and leaves
  // a trace of having run.
  git('config', 'filter.own.clean', 'touch .git/ran; cat')
  write('.git/info/attributes', '*.md filter=own\n')
  expect(await bring([BEES])).toMatchObject({ conversations: 1 })
  expect(has('.git/ran')).toBe(false)
})

test('nor one that would fetch what the repository lacks', async () => {
  const { bring, write, folder, git, has } = inMemory({ 'history/own.md': 'Mine' })
  const lacking = git('rev-parse', 'HEAD:history')
  // A loose object lies in a folder named by the first two digits of its id. With the tree of
  // history/ gone, git has to look for it elsewhere.
  rmSync(join(folder, '.git/objects', lacking.slice(0, 2), lacking.slice(2)))
  const program = join(folder, '.git/fetch')
  write('.git/fetch', '#!/bin/sh\ntouch "$0-ran"\n')
  git('config', 'core.repositoryFormatVersion', '1')
  // Makes git fetch a lacking object from this remote on demand. The two addresses below would
  // each start the program: one as the transport itself, the other through `core.gitProxy`.
  git('config', 'extensions.partialClone', 'origin')
  git('config', 'protocol.allow', 'always')
  git('config', 'core.gitProxy', program)
  for (const url of [`ext::${program}`, 'git://127.0.0.1/memory']) {
    git('config', 'remote.origin.url', url)
    await expect(bring([BEES])).rejects.toThrow('not allowed')
  }
  expect(has('.git/fetch-ran')).toBe(false)
})

test('an import waits for a companion that is just saving a note', async () => {
  const { bring, write, folder, git } = inMemory({ 'notes.md': '' })
  // Git's own lock on the index. It goes after two seconds, and the import has to keep trying
  // until then.
  write('.git/index.lock', '')
  setTimeout(() => rmSync(join(folder, '.git/index.lock')), 2000)
  expect(await bring([BEES])).toMatchObject({ conversations: 1 })
  expect(git('status', '--porcelain')).toBe('')
})

test.each([
  ['git is locked', '.git/index.lock'],
  ['a file stands where a folder has to be', 'history/chatgpt-2024-03'],
])('an import is undone when %s', async (_, obstacle) => {
  // The ignored name hides the obstructing file from git's status. Otherwise planning would refuse
  // it as an unsaved change, and nothing would be there to undo.
  const { bring, git, write, has } = inMemory({ 'notes.md': '', '.gitignore': 'chatgpt-2024-03' })
  write(obstacle, '')
  await expect(bring([BEES, ARCHIVED])).rejects.toThrow('The import was undone: ')
  expect([git('status', '--porcelain'), has('MEMORY.md'), has(dirname(BEES_FILE))]).toEqual(['', false, false])
})

test('what an import left when it was cut off is taken over by the next, but nothing else is', async () => {
  const { bring, beforeCommit, folder, git, write } = inMemory()
  // The memory as a crash before the commit leaves it.
  const crashed = temporaryFolder()
  // By now the files are written and staged and the mark is set, so the copy holds all that a
  // crash would leave.
  beforeCommit(`cp -R . '${crashed}'; exit 1`)
  await expect(bring([BEES, ARCHIVED])).rejects.toThrow('The import was undone')
  // A full undo has removed the mark, so even a file at an import's own path is taken for
  // somebody's work.
  write(BEES_FILE, "Not an import's")
  await expect(bring([BEES])).rejects.toThrow('unsaved changes')
  cpSync(crashed, folder, { recursive: true, filter: path => !path.endsWith('.lock') })

  // One foreign file among the leftovers is enough to refuse the takeover.
  write('history/diary.md', 'Mine')
  await expect(bring([BEES, ARCHIVED])).rejects.toThrow('unsaved changes')
  rmSync(join(folder, 'history/diary.md'))
  // Undoing a takeover brings back the leftovers and keeps the mark, so that another attempt can
  // still take them over.
  await expect(bring([BEES, ARCHIVED])).rejects.toThrow('The import was undone')
  beforeCommit('')
  // Empty, as a write that was cut off may leave it. It still passes for the import's own, and is
  // the one file written again.
  write(BEES_FILE, '')
  expect(await bring([BEES, ARCHIVED])).toMatchObject({ conversations: 2, written: 1 })
  expect(git('status', '--porcelain')).toBe('')

  write(BEES_FILE, 'Changed by hand')
  await expect(bring([BEES])).rejects.toThrow('unsaved changes')
})

test('the quit waits for the commit, and a second import is refused meanwhile', async () => {
  const { imports, preview, beforeCommit, git, write, has } = inMemory()
  // Holds the commit open until the test writes .git/go, and tells by .git/reached that it has
  // come this far.
  beforeCommit('touch .git/reached; until [ -e .git/go ]; do sleep 0.02; done')
  const { token } = await preview([BEES])
  const running = imports.runHistoryImport(token)
  await vi.waitUntil(() => has('.git/reached'), 15_000)
  const second = imports.runHistoryImport(token)
  // Stopping refuses new imports but doesn't break off the one that is committing.
  imports.stop()
  write('.git/go', '')
  await expect(second).rejects.toThrow('This history is already being imported.')
  await imports.whenSettled()
  // Checked before `running` is awaited, to show that `whenSettled` itself waits for the commit.
  expect(git('log', '-1', '--format=%s')).toBe('Import 1 conversations from ChatGPT')
  await running
})

test('an export that was let go is read again, unless it is another by now; old previews end with a new one', async () => {
  const { imports, preview, clock, file } = inMemory()
  const { token } = await preview([BEES])
  const text = readFileSync(file)
  // Well past the five minutes that an unused export stays loaded, so the next use reads the file
  // again.
  clock.advance(31 * 60_000)
  writeFileSync(file, JSON.stringify([ARCHIVED]))
  await expect(imports.runHistoryImport(token)).rejects.toThrow('That preview has expired.')
  // The digest from the preview is kept through the failed reading, so the same bytes make the
  // token good again.
  writeFileSync(file, text)
  expect(await imports.runHistoryImport(token)).toMatchObject({ conversations: 1 })

  const old = await preview([BEES])
  clock.advance(31 * 60_000)
  const fresh = await preview([BEES])
  await expect(imports.runHistoryImport(old.token)).rejects.toThrow('That preview has expired.')
  // The fresh preview is still loaded and needs no file. All it would write is there already.
  rmSync(file)
  expect(await imports.runHistoryImport(fresh.token)).toMatchObject({ written: 0 })
})
