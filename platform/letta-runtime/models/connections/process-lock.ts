import { mkdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { patiently } from '../../../../ground/files/files-in-use.ts'
import { isAlive } from '../../system/live-process.ts'

/** Longer than any work under it takes. */
const LONGEST_MS = 60_000

/** Does the work while no other, in any process, does work under the lock at this path. */
export async function underLock<Result>(path: string, work: () => Promise<Result>): Promise<Result> {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  while (!take(path)) await wait(25)
  try {
    return await work()
  } finally {
    patiently(() => rmSync(path, { force: true }))
  }
}

function take(path: string): boolean {
  try {
    patiently(() => writeFileSync(path, String(process.pid), { flag: 'wx', mode: 0o600 }))
    return true
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  if (isLeftOver(path)) rmSync(path, { force: true })
  return false
}

function isLeftOver(path: string): boolean {
  try {
    const { mtimeMs } = statSync(path)
    // Empty: its holder is about to write its id.
    const holder = readFileSync(path, 'utf8')
    return Math.abs(Date.now() - mtimeMs) > LONGEST_MS || (holder !== '' && !isAlive(Number(holder), mtimeMs))
  } catch {
    return false // It was just let go.
  }
}
