/*
 * Checks that withExcerpts cuts a long file to 300 characters only where it lies under history in
 * a folder that FOLDER matches; the three 999-character files differ in path alone.
 */
import { expect, test } from 'vitest'
import { withExcerpts } from './with-excerpts.ts'

test("only imported conversations are cut, never the companion's own notes", () => {
  const paths = ['history/claude-2025-01/a.md', 'history/rome/a.md', 'notes/claude-undated/a.md']
  const files = paths.map(path => ({
    path,
    content: 'x'.repeat(999),
    system: false,
    size: 999,
    kind: 'markdown',
    references: [],
  }))
  expect(withExcerpts({ enabled: true, files }).files).toEqual([
    { ...files[0], content: 'x'.repeat(300), excerpt: true },
    ...files.slice(1),
  ])
})
