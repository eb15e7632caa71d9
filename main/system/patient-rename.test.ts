/*
 * Feeds a fake rename a list of error codes. Two refusals on Windows are waited out; twenty
 * outlast the six pauses (780 ms) and the seventh, last try. ENOENT, and any refusal on Linux,
 * surfaces at once.
 */
import { expect, test } from 'vitest'
import { renamePatiently } from './patient-rename.ts'

test.each([
  ['win32', ['EPERM', 'EBUSY'], 'renamed'],
  ['win32', ['ENOENT'], 'ENOENT'],
  ['win32', Array(20).fill('EPERM'), 'EPERM'],
  ['linux', ['EPERM'], 'EPERM'],
] as const)('on %s a rename that meets %j ends as %s', (platform, refusals, outcome) => {
  const left = [...refusals]
  let seen = ''
  const rename = () => {
    if (left.length > 0) throw Object.assign(new Error('Refused'), { code: left.shift() })
    seen += 'renamed'
  }
  try {
    renamePatiently('a', 'b', platform, rename)
  } catch (error) {
    seen += (error as NodeJS.ErrnoException).code
  }
  expect(seen).toBe(outcome)
})
