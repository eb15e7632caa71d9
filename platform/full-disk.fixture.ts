// A full disk, as `writeFileSync` meets it: the file is made, and stays empty. For a test file that begins with
// `vi.mock('node:fs', { spy: true })`.
import { closeSync, openSync, writeFileSync } from 'node:fs'
import { onTestFinished, vi } from 'vitest'

/** Gives back what makes room again. */
export function fillDisk(): () => void {
  vi.mocked(writeFileSync).mockImplementation(file => {
    if (typeof file !== 'number') closeSync(openSync(file, 'w'))
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  })
  const makeRoom = () => void vi.mocked(writeFileSync).mockReset()
  onTestFinished(makeRoom)
  return makeRoom
}
