import { fieldsOf } from '../is-record.ts'
import { parseJson } from '../parse-json.ts'

/** What a companion's memory allows its files. */
export interface MemoryLimits {
  maxFileCharacters: number
  /** How many levels of folders the memory may have. */
  maxDepth: number
}

export const DEFAULT_LIMITS: MemoryLimits = { maxFileCharacters: 20_000, maxDepth: 2 }

/** From the text of `.memfs.config.json`, when there is one. */
export function memoryLimits(config: string | null): MemoryLimits {
  const { maxFileCharacters: size, maxDepth } = fieldsOf(parseJson(config ?? ''))
  return {
    maxFileCharacters: typeof size === 'number' && size > 4000 ? size : DEFAULT_LIMITS.maxFileCharacters,
    maxDepth: typeof maxDepth === 'number' ? maxDepth : DEFAULT_LIMITS.maxDepth,
  }
}
