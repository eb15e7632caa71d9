// The notes as they were when a model was told of them. Meanwhile another chat, a reflection or the person may change them.
import type { Memory } from '../../store/store.ts'
import { filesOfPrompt } from './core-memory.ts'

/** Null: the note is there, and the prompt has no room to name it. */
export type ToldNotes = Map<string, string | null>

export async function notesToTell(memory: Pick<Memory, 'notes'>): Promise<ToldNotes> {
  const told: ToldNotes = new Map()
  const notes = await memory.notes(files => {
    for (const { relative_path } of files) told.set(relative_path, null)
    return filesOfPrompt(files)
  })
  for (const { relative_path, description = '', content } of notes)
    told.set(relative_path, `${description}\n${content}`)
  return told
}

/** The paths of those that are otherwise now, new ones and deleted ones too. One that gave its room to another is as it was. */
export async function changedSince(told: ToldNotes, memory: Pick<Memory, 'notes'>): Promise<string[]> {
  const now = await notesToTell(memory)
  return [...new Set([...told.keys(), ...now.keys()])].filter(path => {
    const [before, after] = [told.get(path), now.get(path)]
    return before !== after && before !== null && after !== null
  })
}
