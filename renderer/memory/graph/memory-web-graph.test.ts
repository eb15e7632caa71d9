/*
 * Runs small hand-made memories through the graph builder and the naming helpers, and compares
 * whole results. Links, node count and category order are checked on one five-file memory, while
 * category and heading rules are tabled as plain input and output. The naming checks build a
 * one-file graph where they need a node.
 */
import { expect, test } from 'vitest'
import { sampleFile } from '../fixture/memory.ts'
import { contextLabel, memoryLabel, memoryTitle } from './memory-names.ts'
import { buildMemoryGraph, groupOf, memoryHeading } from './memory-web-graph.ts'

const nodeOf = (...file: Parameters<typeof sampleFile>) => buildMemoryGraph([sampleFile(...file)]).nodes[0]!

test('each pair of files has one link, from the file that named the other first', () => {
  // By source: in `b.md` the backslash path resolves to `notes/a.md`, `b` is the file itself, the
  // index is hidden, `missing` has no file and `notes/C.md` fails on case. In `notes/a.md`,
  // `/b.md` repeats a known pair and `c.md` fails, as references start from the root.
  const files = [
    sampleFile('MEMORY.md', { references: ['b.md'] }),
    sampleFile('b.md', { references: [' notes\\a ', 'b', 'MEMORY.md', 'missing', 'notes/C.md'] }),
    sampleFile('notes/a.md', { references: ['/b.md', './notes/c', 'c.md'] }),
    sampleFile('notes/c.md'),
    sampleFile('art/d.md'),
  ]
  const { nodes, edges, groups } = buildMemoryGraph(files, { hideRootIndex: true })
  expect(nodes).toHaveLength(4)
  expect(edges).toEqual([
    { source: 'b.md', target: 'notes/a.md' },
    { source: 'notes/a.md', target: 'notes/c.md' },
  ])
  // `notes` has two files. The other two categories have one each, so the collator decides and the
  // empty name comes before `art`.
  expect(groups).toEqual(['notes', '', 'art'])
})

test.each(
  Object.entries({
    'system/notes/x.md': 'notes',
    'system/notes.md': 'notes',
    'notes/a/b.md': 'notes',
    'system/Companion-Guidance-tone.md': 'persona',
    'notes/companion-guidance-tone.md': 'notes',
    'human.md': 'human',
    'ideas.md': '',
    system: '',
  }),
)('%s is in the category "%s"', (path, group) => expect(groupOf(path)).toBe(group))

// A fence closes only on its own mark: `~~~` leaves the backtick fence open, and four backticks
// close it because their first three match. `# #` is empty once its closing marks are cut, so the
// search goes on to `# C#`.
test.each([
  ['```\n# Code\n~~~\n# Still code\n````\r\n   # Title ##  \r\n', 'Title'],
  ['## Second\n#tag\n# #\n    # Code\n# C#', 'C'],
  ['~~~\n# Never closed', undefined],
])('the heading of %j', (content, heading) => expect(memoryHeading(content)).toBe(heading))

test('files are named by their heading, their skill or their name', () => {
  expect(memoryTitle(sampleFile('a/daily_log--notes.MD'))).toBe('Daily log notes')
  expect(memoryTitle(sampleFile('a.md', { content: 'First\n#  Tea \r\n' }))).toBe('Tea')
  expect(memoryLabel(nodeOf('skills/web-search/SKILL.md'), 210, 13)).toBe('web-search')
  // An emoji takes two UTF-16 units, so a cut in the middle of one would show up here as a broken
  // character.
  expect(memoryLabel(nodeOf('a.md', { content: `# ${'🌱'.repeat(27)}` }), 210, 13)).toBe(`${'🌱'.repeat(25)}…`)
  expect(contextLabel(nodeOf('system/skills/a.md', { system: true }))).toBe('Always in context · Skill')
})
