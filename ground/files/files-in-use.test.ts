/*
 * Runs the asynchronous and the blocking retry against the same scripted refusals, for a platform
 * that is passed in, so that the rules for Windows are tried on any computer.
 */
import { rename } from 'node:fs/promises'
import { expect, test, vi } from 'vitest'
import { patiently, renamePatiently } from './files-in-use.ts'

vi.mock('node:fs/promises', () => ({ rename: vi.fn() }))

// Twenty refusals outlast the seven pauses: the eighth try throws.
test.each([
  ['win32', ['EPERM', 'EBUSY'], 'done'],
  ['win32', ['ENOENT'], 'ENOENT'],
  ['win32', Array(20).fill('EPERM'), 'EPERM'],
  ['linux', ['EPERM'], 'EPERM'],
] as const)('on %s work on a file that meets %j ends as %s', async (platform, refusals, outcome) => {
  // The list is copied at each call, as `shift` empties it.
  const refusing = (left = [...refusals]) => {
    return () => {
      if (left.length > 0) throw Object.assign(new Error('Refused'), { code: left.shift() })
    }
  }
  const ended = (work: () => unknown) =>
    Promise.resolve()
      .then(work)
      .then(
        () => 'done',
        error => error.code,
      )
  const renaming = refusing()
  vi.mocked(rename).mockImplementation(async () => renaming())
  expect(await ended(() => renamePatiently('a', 'b', platform))).toBe(outcome)
  expect(await ended(() => patiently(refusing(), platform))).toBe(outcome)
})
