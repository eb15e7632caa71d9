/*
 * Checks that comparing two tellings reports notes that came or went, but none that merely gained
 * or lost its room in the prompt.
 */
import { expect, test } from 'vitest'
import type { Memory, Note } from '../../store/store.ts'
import { changedSince, notesToTell } from './told-notes.ts'

// The fake memory reads the same array at each call, so push and splice act as edits between
// tellings. An added path goes from undefined to text and counts; one crowded out goes from text
// to null and doesn't.
test('in a large memory a new note is the only change, though another gave it its room in the prompt', async () => {
  const note = (relative_path: string): Note => ({ relative_path, kind: 'markdown', content: 'Rain.' })
  const notes = ['MEMORY.md', ...Array.from({ length: 300 }, (_, day) => `diary/${100 + day}.md`)].map(note)
  const memory: Pick<Memory, 'notes'> = { notes: async (choose = files => files) => choose(notes) as Note[] }
  const told = await notesToTell(memory)
  notes.push(note('people/zoe.md'))
  expect(await changedSince(told, memory)).toEqual(['people/zoe.md'])
  const later = await notesToTell(memory)
  notes.splice(1, 1)
  expect(await changedSince(later, memory)).toEqual(['diary/100.md'])
})
