// Whether the application runs from the last build. A new one over it would take away the screens that it hasn't loaded
// yet, and the runtime that it may have to start again.
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { IN_USE } from './installation.mjs'

/** The system's own lock on a file: many may share it, and it ends with its holder, however that ends. */
const open = (folder: string, timeout: number) => new DatabaseSync(join(folder, 'in-use.db'), { timeout })

/** A lock that nobody keeps is let go at some time. */
const kept: DatabaseSync[] = []

/** Holds the build until this process ends. */
export function holdBuild(folder: string): DatabaseSync {
  mkdirSync(folder, { recursive: true })
  const lock = open(folder, 5_000)
  lock.exec('CREATE TABLE IF NOT EXISTS held (id); BEGIN; SELECT * FROM held')
  kept.push(lock)
  return lock
}

export function isBuildHeld(folder: string): boolean {
  mkdirSync(folder, { recursive: true })
  const lock = open(folder, 0)
  try {
    lock.exec('BEGIN EXCLUSIVE')
    return false
  } catch {
    return true
  } finally {
    lock.close()
  }
}

if (import.meta.main) process.exit(isBuildHeld(join(import.meta.dirname, '../out')) ? IN_USE : 0)
