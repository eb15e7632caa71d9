import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { looksAlike, looksOf } from '../lookalikes.ts'
import { portableName } from './portable-name.ts'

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
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/**
 * The name under which a folder has a note or a folder of notes. "People" is its "people": on many disks they are one, and a
 * second one would be lost there. What is new has a name that all of them can hold.
 */
export function keptName(folder: string, name: string): string {
  const names = namesIn(folder)
  const like = (wanted: string) => names.find(other => looksAlike(other, wanted))
  const portable = portableName(name)
  return names.includes(name) ? name : (like(name) ?? like(portable) ?? portable)
}
