import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { looksOf } from './lookalikes.ts'

/**
 * The path of what is there, when a model has written one that only looks the same: a Mac puts a narrow blank before "AM",
 * its "Ü" may have two parts, and phones write curved quotes.
 */
export function asOnDisk(path: string): string {
  if (!/[^\0-\x7f]|[ ']/.test(path) || existsSync(path) || dirname(path) === path) return path
  const folder = asOnDisk(dirname(path))
  const name = basename(path)
  const alike = namesIn(folder).filter(other => looksOf(other) === looksOf(name))
  return join(folder, alike.length === 1 ? alike[0]! : name)
}

/** The names in a folder; none where there is no folder. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}
