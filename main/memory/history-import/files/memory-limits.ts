import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { DEFAULT_LIMITS, type MemoryLimits, memoryLimits } from '../../../../ground/notes/memory-limits.ts'

/** Kept free in every conversation file for its header. */
const HEADER_ROOM = 2000

/** How much of a conversation goes into one file. */
export const partBudget = ({ maxFileCharacters }: MemoryLimits) => maxFileCharacters - HEADER_ROOM

export const MAX_FILE_CHARS = partBudget(DEFAULT_LIMITS)

/** What a memory on this computer allows its files. */
export function limitsOf(memoryDir: string | null): MemoryLimits {
  if (!memoryDir) return DEFAULT_LIMITS
  try {
    return memoryLimits(readFileSync(join(memoryDir, '.memfs.config.json'), 'utf8'))
  } catch {
    return DEFAULT_LIMITS
  }
}
