/*
 * Builds small git repositories with one commit on either side of a shared base, runs
 * `mergeAccountCopy` on them and compares the files left on disk. `diverged` makes the history,
 * `merged` merges it and reads the result. The last test calls `diverged` itself, because it has
 * to disturb the folder before the merge.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../temporary-folder.fixture.ts'
import { mergeAccountCopy, REMOTE_MAIN } from './account-copy.ts'

/** Null deletes the file. */
type Files = Record<string, string | null>

/**
 * `list.md` has no final line break, so adding a line below `- a` also changes that line for git.
 * The zero byte makes `me.png` binary.
 */
const BASE = {
  'tea.md': 'one\n2\n3\n4\nfive\n',
  'me.png': '\0me',
  'list.md': '- a',
  'windows.md': 'one\r\n2\r\n',
  'windows-list.md': '- a\r\n',
}
const FIRST_LINE = { 'tea.md': 'ONE\n2\n3\n4\nfive\n' }

/**
 * `here` and `there` are changes to `BASE`, not whole folders. Each must change something, or `git
 * commit` fails.
 */
function diverged(here: Files, there: Files): string {
  const folder = temporaryFolder()
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder })
  function commit(message: string, files: Files) {
    for (const [path, text] of Object.entries(files)) {
      if (text === null) rmSync(join(folder, path))
      else {
        mkdirSync(dirname(join(folder, path)), { recursive: true })
        writeFileSync(join(folder, path), text)
      }
    }
    git('add', '-A')
    git('commit', '-q', '--no-gpg-sign', '-m', message)
  }
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', 'Ana')
  git('config', 'user.email', 'ana@localhost')
  commit('Base', BASE)
  commit('There', there)
  // Takes the place of a fetch: the remote's ref is set by hand to There. Going back one commit
  // then makes Here its sibling, with Base as their merge base.
  git('update-ref', REMOTE_MAIN, 'HEAD')
  git('reset', '-q', '--hard', 'HEAD~')
  commit('Here', here)
  return folder
}

/** What lies in the folder afterwards. */
async function merged(here: Files, there: Files): Promise<Record<string, string>> {
  const folder = diverged(here, there)
  await mergeAccountCopy(folder)
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' })
  expect(git('status', '--porcelain')).toBe('')
  expect(git('log', '--format=%s').split('\n')).toEqual(expect.arrayContaining(['Here', 'There']))
  const paths = git('ls-files').trim().split('\n')
  return Object.fromEntries(paths.map(path => [path, readFileSync(join(folder, path), 'utf8')]))
}

// The last column is what differs from `BASE` afterwards, null for a file that is gone. In the row
// with `- A`, only this side rewrote the old line, so its wording stays and the `- c` added there
// follows it.
test.each<[string, Files, Files, Files]>([
  ['other lines', FIRST_LINE, { 'tea.md': 'one\n2\n3\n4\nFIVE\n' }, { 'tea.md': 'ONE\n2\n3\n4\nFIVE\n' }],
  ['a line more at the end', { 'list.md': '- a\n- b\n' }, { 'list.md': '- a\n- c' }, { 'list.md': '- a\n- b\n- c\n' }],
  [
    'the same and another line',
    { 'list.md': '- a\n- b' },
    { 'list.md': '- a\n- b\n- c' },
    { 'list.md': '- a\n- b\n- c\n' },
  ],
  ['the last line, and one below it', { 'list.md': '- A' }, { 'list.md': '- a\n- c\n' }, { 'list.md': '- A\n- c\n' }],
  [
    'a new index',
    { 'x/MEMORY.md': '# X\n- b\n' },
    { 'x/MEMORY.md': '# X\n- c\n' },
    { 'x/MEMORY.md': '# X\n- b\n- c\n' },
  ],
  [
    'a new name, and new words',
    { 'tea.md': null, 'green.md': BASE['tea.md'] },
    FIRST_LINE,
    { 'tea.md': null, 'green.md': FIRST_LINE['tea.md'] },
  ],
  ['a deletion of what was changed here', FIRST_LINE, { 'tea.md': null }, FIRST_LINE],
  ['a deletion of what was changed there', { 'tea.md': null }, FIRST_LINE, FIRST_LINE],
  [
    'one picture',
    { 'me.png': '\0mine' },
    { 'me.png': '\0theirs' },
    { 'me.png': '\0mine', 'me-other-version.png': '\0theirs' },
  ],
  ['a file and a folder', { x: 'x' }, { 'x/a.md': 'a' }, { 'x-other-version': 'x', 'x/a.md': 'a' }],
])('both sides are brought together: %s', async (_, here, there, expected) => {
  const files = Object.entries({ ...BASE, ...expected }).filter(([, text]) => text !== null)
  expect(await merged(here, there)).toEqual(Object.fromEntries(files))
})

test('where both sides contradict each other, the other version becomes a note that says so', async () => {
  const tea = (about: string, text: string) => `---\nname: Tea\ndescription: ${about}\n---\n\n${text}\n`
  const mine = { 'tea.md': 'uno\n2\n3\n4\nfive\n', 'new.md': tea('Tea', 'Mine') }
  const theirs = { 'tea.md': 'ONE\n2\n3\n4\nFIVE\n', 'new.md': tea('Tea', 'Theirs'), 'new-other-version.md': 'Taken\n' }
  const files = await merged(mine, theirs)
  // `uno` and `ONE` contradict each other, so this side's line stays; `FIVE` was changed there
  // alone and is merged in. The note beside it holds the whole text from there.
  expect(files).toMatchObject({ ...mine, 'tea.md': 'uno\n2\n3\n4\nFIVE\n', 'new-other-version.md': 'Taken\n' })
  expect(files['tea-other-version.md']).toMatch(
    /^---\nname: tea \(other version\)\ndescription: The other version of tea\.md, .*\n---\n\nONE\n2\n3\n4\nFIVE\n$/,
  )
  // `new-other-version.md` is already taken by a file from there, so the search for a free name
  // goes on to 2.
  expect(files['new-other-version-2.md']).toMatch(/\n---\n\nTheirs\n$/)
})

test('no note ever holds git’s marks, whatever its line ends and its words are', async () => {
  // As long as the marks that the merge itself writes, so this note's first line looks like the
  // start of a contradiction.
  const marked = `${'<'.repeat(99)} ours\nONE\n`
  const mine = { 'windows.md': 'uno\r\n2\r\n', 'windows-list.md': '- a\r\n- b\r\n', ...FIRST_LINE }
  const theirs = { 'windows.md': 'ONE\r\n2\r\n', 'windows-list.md': '- a\r\n- c', 'tea.md': marked }
  const files = await merged(mine, theirs)
  expect(files).toMatchObject({ ...mine, 'windows-list.md': '- a\r\n- b\r\n- c\r\n' })
  expect(files['windows-other-version.md']).toContain(theirs['windows.md'])
})

test('a change that nobody has committed only delays it, and a merge that was left is begun anew', async () => {
  const folder = diverged(FIRST_LINE, { 'tea.md': 'uno\n2\n3\n4\nFIVE\n' })
  const tea = () => readFileSync(join(folder, 'tea.md'), 'utf8')
  // The merge would have to overwrite this text, so git refuses to move the branch and names the
  // file.
  writeFileSync(join(folder, 'tea.md'), 'Unfinished')
  await expect(mergeAccountCopy(folder)).rejects.toThrow('tea.md')
  expect(tea()).toBe('Unfinished')
  writeFileSync(join(folder, 'tea.md'), FIRST_LINE['tea.md'])
  // A plain merge stops at `ONE` against `uno` with a failing exit code, and leaves its marks in
  // the file and the merge open. `mergeAccountCopy` has to abort that before it starts from the
  // commit Here.
  expect(() => execFileSync('git', ['merge', '-q', REMOTE_MAIN], { cwd: folder, stdio: 'ignore' })).toThrow()
  expect(tea()).toContain('<<<<<<<')
  await mergeAccountCopy(folder)
  expect(tea()).toBe('ONE\n2\n3\n4\nFIVE\n')
})
