import { renameSync } from 'node:fs'
import { errorCode } from './error-code.ts'

const PAUSES_MS = [10, 20, 50, 100, 200, 400]
const IN_USE = ['EPERM', 'EACCES', 'EBUSY']

/** Windows refuses while anybody has either file open, and a virus scanner looks into each new one for a moment. */
export function renamePatiently(from: string, to: string, platform = process.platform, rename = renameSync): void {
  for (const pause of platform === 'win32' ? PAUSES_MS : []) {
    try {
      rename(from, to)
      return
    } catch (error) {
      if (!IN_USE.includes(errorCode(error) ?? '')) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause)
    }
  }
  rename(from, to)
}
