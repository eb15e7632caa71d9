/*
 * Checks which paths memoryPathProblem refuses, by the word that its message must contain, and
 * which it lets through.
 */
import { expect, test } from 'vitest'
import { memoryPathProblem } from './memory-path.ts'

test.each([
  ['relative', ['/a.md', '\\a.md', 'C:/a.md', 'c:\\a.md']],
  ["'..'", ['../a.md', 'a/../b.md', 'a\\..\\b.md', '..']],
  [
    "'.git'",
    ['.git', '.git/config', 'skills/x/.GIT/hooks/post-commit', 'a\\.Git\\config', '.git./config', 'GIT~1/config'],
  ],
])('a memory path stays among the files of memory (%s)', (named, paths) => {
  for (const path of paths) expect(memoryPathProblem(path)).toContain(named)
})

test('names that only look similar are fine', () => {
  // 'C:notes.md' passes because no slash follows the colon, and '...' because only a part that is
  // exactly '..' is refused.
  for (const path of ['a..b.md', '.gitignore', 'x.git/notes.md', 'people/ann.md', 'C:notes.md', '...']) {
    expect(memoryPathProblem(path)).toBeUndefined()
  }
})
