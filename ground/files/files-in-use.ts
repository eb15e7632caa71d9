// Windows refuses to rename or remove what anybody has open, and a virus scanner, a search or a backup looks into each
// new file for a moment.
import { renameSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { errorCode } from '../error-code.ts'

const PAUSES_MS = [10, 20, 50, 100, 200, 400, 800]

/** Also how Windows answers for a file that is just being removed. */
const isInUse = (error: unknown, platform: NodeJS.Platform) =>
  platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(errorCode(error) ?? '')

export const renamePatiently = (from: string, to: string, platform = process.platform) =>
  onceFree(() => rename(from, to), platform)

/** Tries the work on a file again while that is in use, perhaps by this very process. */
export async function onceFree<Result>(
  work: () => Result | Promise<Result>,
  platform = process.platform,
): Promise<Result> {
  for (let tries = 0; ; tries++) {
    try {
      return await work()
    } catch (error) {
      if (!isInUse(error, platform) || tries === PAUSES_MS.length) throw error
      await wait(PAUSES_MS[tries])
    }
  }
}

/** For work on a file between which and the next step nothing else may run. */
export function patiently<Result>(work: () => Result, platform = process.platform): Result {
  for (let tries = 0; ; tries++) {
    try {
      return work()
    } catch (error) {
      if (!isInUse(error, platform) || tries === PAUSES_MS.length) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, PAUSES_MS[tries])
    }
  }
}

export const renamePatientlySync = (from: string, to: string) => patiently(() => renameSync(from, to))
