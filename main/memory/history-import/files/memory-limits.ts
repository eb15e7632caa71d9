import { readFileSync } from 'node:fs'
import { join } from 'node:path'

export interface MemoryLimits {
  maxFileCharacters: number
  /** How many levels of folders the memory may have. */
  maxDepth: number
}

export const DEFAULT_LIMITS: MemoryLimits = { maxFileCharacters: 20_000, maxDepth: 2 }

/** Kept free in every conversation file for its header. */
const HEADER_ROOM = 2000

/** How much of a conversation goes into one file. */
export const partBudget = ({ maxFileCharacters }: MemoryLimits) => maxFileCharacters - HEADER_ROOM

export const MAX_FILE_CHARS = partBudget(DEFAULT_LIMITS)

/** What a memory on this computer allows its files. */
export function memoryLimits(memoryDir: string | null): MemoryLimits {
  if (!memoryDir) return DEFAULT_LIMITS
  try {
    const { maxFileCharacters: size, maxDepth } = JSON.parse(
      readFileSync(join(memoryDir, '.memfs.config.json'), 'utf8'),
    )
    return {
      maxFileCharacters: typeof size === 'number' && size > 4000 ? size : DEFAULT_LIMITS.maxFileCharacters,
      maxDepth: typeof maxDepth === 'number' ? maxDepth : DEFAULT_LIMITS.maxDepth,
    }
  } catch {
    return DEFAULT_LIMITS
  }
}
