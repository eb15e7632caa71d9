/*
 * Checks how changed files and named places turn into a list of tests, each time in temporary
 * folders. The first two tests need only tiny files, since these are read as text or found by path
 * and never run. The third makes two real git repositories, one cloned from the other, so that
 * there is an upstream to compare with.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../platform/temporary-folder.fixture.ts'
import { changesHere, placeOf, testsAt, testsReachedBy } from './reach.ts'

test('a change reaches the tests that load it or start it as a program, and one walk', () => {
  const root = temporaryFolder({
    'main/plan.ts': "import type { Note } from '../bridge/note.ts'",
    'main/plan.test.ts': "import { plan } from './plan.ts'",
    'bridge/note.ts': '',
    'platform/program.ts': "export * from './part.ts'",
    'platform/part.ts': '',
    'platform/start.fixture.ts': "join(import.meta.dirname, 'program.ts')",
    'platform/start.test.ts': "import './start.fixture.ts'",
    'platform/electron/index.ts': '',
    'main/window.test.ts': "import { app } from 'electron'",
    'e2e/chatting.test.ts': "import '../main/plan.ts'",
    'e2e/memory.test.ts': "import '../main/plan.ts'\nimport './fixture/axe.ts'",
    'e2e/fixture/axe.ts': '',
  })
  const reached = (...changed: string[]) => testsReachedBy(changed, root)
  const walk = 'e2e/chatting.test.ts'
  expect(reached('main/plan.ts')).toEqual([walk, 'main/plan.test.ts'])
  // `plan.ts` names the note in an `import type` line, which is dropped before the quoted names
  // are read, so only the one walk is reached.
  expect(reached('bridge/note.ts')).toEqual([walk])
  expect(reached('platform/part.ts')).toEqual([walk, 'platform/start.test.ts'])
  expect(reached('platform/electron/index.ts')).toEqual([walk, 'main/window.test.ts'])
  // A change inside `e2e` doesn't add the walk that stands for all, only the tests that load it.
  // The README is no source, and a test that is gone is filtered out at the end.
  expect(reached('e2e/fixture/axe.ts', 'README.md', 'main/gone.test.ts')).toEqual(['e2e/memory.test.ts'])
})

test('a folder, a test, or a file with the test beside it can be named', () => {
  const tests = ['main/plan.test.ts', 'main/plan/day.test.tsx', 'main/planet.test.ts']
  const root = temporaryFolder(Object.fromEntries(['main/plan.ts', ...tests].map(path => [path, ''])))
  const at = (named: string) => testsAt([placeOf(named)], root).sort()
  expect(at('./main/')).toEqual(tests)
  expect(at('main\\plan')).toEqual(tests)
  // `placeOf` makes this `main/plan.`, whose dot keeps out `main/plan/` and `main/planet`. Without
  // an ending, as in the line above, the prefix matches all three.
  expect(at('main/plan.ts')).toEqual(['main/plan.test.ts'])
  expect(at('main/plan/day.test.tsx')).toEqual(['main/plan/day.test.tsx'])
  expect(at('main/gone.ts')).toEqual([])
})

test('what others do not have yet is changed, committed or not', () => {
  const theirs = temporaryFolder({ 'a.ts': '', 'b.ts': '', 'c.ts': '' })
  const own = temporaryFolder()
  const git = (folder: string, ...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Ann', '-c', 'user.email=ann@example.org', ...args], {
      cwd: folder,
      stdio: 'ignore',
    })
  git(theirs, 'init')
  git(theirs, 'add', '.')
  git(theirs, 'commit', '-m', 'First')
  git(own, 'clone', theirs, '.')
  for (const name of ['a.ts', 'b.ts', 'new.ts']) writeFileSync(join(own, name), 'changed')
  expect(changesHere(own)).toEqual(['a.ts', 'b.ts', 'new.ts'])
  git(own, 'commit', '-m', 'Second', 'a.ts')
  // The commit moves HEAD but not the point shared with the upstream, so `a.ts` still differs from
  // it.
  expect(changesHere(own)).toEqual(['a.ts', 'b.ts', 'new.ts'])
})
