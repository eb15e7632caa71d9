import { execFileSync } from 'node:child_process'
import { rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../temporary-folder.fixture.ts'
import { conflictsWithAccount, REMOTE_MAIN } from './account-copy.ts'

/** Null deletes the file. */
type Files = Record<string, string | null>

const BASE = { 'tea.md': 'one\n2\n3\n4\nfive\n', 'me.png': '\0me' }
const FIRST_LINE = { 'tea.md': 'ONE\n2\n3\n4\nfive\n' }

function diverged(here: Files, there: Files): string {
  const folder = temporaryFolder()
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ana', '-c', 'user.email=ana@localhost', ...args], { cwd: folder })
  function commit(message: string, files: Files) {
    for (const [path, text] of Object.entries(files)) {
      if (text === null) rmSync(join(folder, path))
      else writeFileSync(join(folder, path), text)
    }
    git('add', '-A')
    git('commit', '-q', '--no-gpg-sign', '-m', message)
  }
  git('init', '-q', '-b', 'main')
  commit('Base', BASE)
  commit('There', there)
  git('update-ref', REMOTE_MAIN, 'HEAD')
  git('reset', '-q', '--hard', 'HEAD~')
  commit('Here', here)
  return folder
}

/** The real git, which answers the newer form of the command as one before 2.38 does. */
function playOlderGit(): void {
  const folder = temporaryFolder()
  const script = `case "$*" in *--write-tree*) echo 'usage: git merge-tree' >&2; exit 129;; esac\nPATH="\${PATH#*:}" exec git "$@"`
  writeFileSync(join(folder, 'git'), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
  onTestFinished(() => void vi.unstubAllEnvs())
}

test.each<[string, Files, Files, boolean]>([
  ['other lines', FIRST_LINE, { 'tea.md': 'one\n2\n3\n4\nFIVE\n' }, false],
  ['theirs taken over, and more', { 'tea.md': 'ONE\n2\n3\n4\nFIVE\n' }, FIRST_LINE, false],
  ['the same line', FIRST_LINE, { 'tea.md': 'uno\n2\n3\n4\nfive\n' }, true],
  ['one new name', { 'new.md': 'Mine\n' }, { 'new.md': 'Theirs\n' }, true],
  ['a deletion of what was left alone', FIRST_LINE, { 'me.png': null }, false],
  ['a deletion of what was changed here', FIRST_LINE, { 'tea.md': null }, true],
  ['a deletion of what was changed there', { 'tea.md': null }, FIRST_LINE, true],
  ['one picture', { 'me.png': '\0mine' }, { 'me.png': '\0theirs' }, true],
  ['a note about conflict marks', FIRST_LINE, { 'git.md': '<<<<<<< HEAD\n' }, false],
])('changes on both sides, with a new and an old git: %s', async (_, here, there, conflict) => {
  const folder = diverged(here, there)
  expect(await conflictsWithAccount(folder)).toBe(conflict)
  playOlderGit()
  expect(await conflictsWithAccount(folder)).toBe(conflict)
})
