// The state folder: small JSON files that are replaced whole.
import { readFileSync } from 'node:fs'
import { writeWhole } from '../letta-runtime/system/state-file.ts'

/** What the file holds, or `fallback` when there is none yet. A damaged file is an error, never an empty state. */
export function readJson<T>(path: string, fallback: T): T {
  let text: string
  try {
    text = readFileSync(path, 'utf8')
  } catch (error) {
    // A file where a folder should be was put there by somebody else, as file managers do.
    if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return fallback
    throw error
  }
  return JSON.parse(text) as T
}

export const writeJson = (path: string, value: unknown) => writeWhole(path, JSON.stringify(value))
