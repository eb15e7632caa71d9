/*
 * Builds notes in memory and checks the prompt text made of them, mostly by patterns in that text.
 * The window sets the budget for notes and lists, so the same notes are tried with a large and a
 * small one. The last test feeds the output of `filesOfPrompt` into `coreMemory`, as both must
 * agree on what is shown.
 */
import { expect, test } from 'vitest'
import { estimateTokens } from '../../store/message-size.ts'
import type { Note } from '../../store/store.ts'
import { coreMemory, filesOfPrompt } from './core-memory.ts'

const note = (relative_path: string, length: number): Note => ({
  relative_path,
  kind: 'markdown',
  description: `About ${relative_path}`,
  content: 'abc '.repeat(length / 4),
})

test('a core memory beyond its budget leaves room for the chat, names what is missing, and says so', () => {
  // Each is below the 20,000 characters from which a file is cut, so a topic is shown whole or
  // only named: 6 and 26 make the 32.
  const many = Array.from({ length: 32 }, (_, number) => note(`topic-${number}.md`, 19_000))
  const list: Note = { relative_path: 'list.txt', kind: 'other', content: 'Tea' }
  const notes = [note('MEMORY.md', 400), note('persona.md', 2_000), ...many, note('people/ana.md', 100), list]
  const core = coreMemory(notes, 128_000)
  expect(estimateTokens(core)).toBeLessThan(128_000 / 3)
  expect(core).toMatch(/<memory_file path="persona\.md">/)
  expect(core.match(/<memory_file path="topic/g)).toHaveLength(6)
  expect(core.match(/^- topic-.*: About topic/gm)).toHaveLength(26)
  expect(core).toContain('there is room for about 128000 characters')
  expect(core).toMatch(/Further files:\n- list\.txt\n- people\/ana\.md/)

  const small = coreMemory(notes, 4_096)
  expect(estimateTokens(small)).toBeLessThan(2_000)
  // Notes of identity are weighed as 0 and shortened to a quarter of the budget, so they come
  // before the topics.
  expect(small).toMatch(/<memory_file path="persona\.md">\nabc/)
  const journal = note('journal.md', 30_000)
  expect(coreMemory([note('MEMORY.md', 400), journal], 128_000)).toMatch(/abc \n\(This is the beginning .* 30000 char/)
  expect(coreMemory([note('MEMORY.md', 400), note('tea.md', 400)], 128_000)).not.toMatch(/there is room|beginning/)
})

test('what a companion learns after its whole memory was cleared is a part of its prompt', () => {
  expect(coreMemory([note('human.md', 400)], 128_000)).toContain('<memory_file path="human.md">')
  // Without `MEMORY.md`, a note in `system/` makes that folder the core, and `human.md` beside it
  // is only listed.
  expect(coreMemory([note('human.md', 400), note('system/human.md', 400)], 128_000)).toMatch(/^- human\.md/m)
})

test('of thousands of notes only those are read that a prompt can show, of each folder some', () => {
  const many = Array.from({ length: 1000 }, (_, number) => note(`diary/${1000 + number}.md`, 400)).concat(
    note('people/ana.md', 4),
  )
  const rooted = [note('MEMORY.md', 400), note('history/index.md', 4), ...many, note('skills/tea/SKILL.md', 4)]
  for (const notes of [rooted, [note('system/human.md', 400), ...many]]) {
    const chosen = filesOfPrompt(notes) as Note[]
    // One note of the core and 201 others: 200 can be listed, and one more keeps the line that
    // tells of more.
    expect(chosen).toHaveLength(202)
    expect(coreMemory(chosen, 128_000)).toBe(coreMemory(notes, 128_000))
    // `people/ana.md` stands behind a thousand diary notes, but is the first of its folder, so it
    // is listed before the room runs out.
    expect(coreMemory(chosen, 8_000)).toMatch(/^- diary\/1000\.md[\s\S]*^- people\/ana\.md/m)
  }
})
