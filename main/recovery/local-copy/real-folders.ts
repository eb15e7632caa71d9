import { lstatSync, mkdirSync } from 'node:fs'
import { join, parse, resolve, sep } from 'node:path'

/** Fails unless every folder on the way is a real one, and no link. With `create`, the missing ones are made. */
export function directory(path: string, create = false): string {
  const absolute = resolve(path)
  let reached = parse(absolute).root
  for (const name of absolute.slice(reached.length).split(sep).filter(Boolean)) {
    reached = join(reached, name)
    if (create && !lstatSync(reached, { throwIfNoEntry: false })) mkdirSync(reached, { mode: 0o700 })
    if (!lstatSync(reached).isDirectory()) throw new Error(`Unsafe recovery directory: ${reached}`)
  }
  return absolute
}

export const isCopyId = (id: unknown): id is string => typeof id === 'string' && /^agent-local-[A-Za-z0-9-]+$/.test(id)

/** Where a restore keeps those of its records that would be too large for the copy's memory. */
export const recordsFolderOf = (runtimeHome: string, id: string) =>
  join(runtimeHome, '.letta', 'tallowmere-recovery', id)
