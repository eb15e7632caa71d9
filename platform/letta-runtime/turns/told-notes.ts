// The notes as they were when a model was told of them. Meanwhile another chat, a reflection or the person may change them.
import type { Memory } from '../store/store.ts'
import { filesOfPrompt } from './core-memory.ts'

export type ToldNotes = Map<string, string>

export const notesToTell = async (memory: Memory): Promise<ToldNotes> =>
  new Map(
    (await memory.notes(filesOfPrompt)).map(({ relative_path, description = '', content }) => [
      relative_path,
      `${description}\n${content}`,
    ]),
  )

/** The paths of those that are otherwise now, new ones and deleted ones too. */
export async function changedSince(told: ToldNotes, memory: Memory): Promise<string[]> {
  const now = await notesToTell(memory)
  return [...new Set([...told.keys(), ...now.keys()])].filter(path => told.get(path) !== now.get(path))
}
