/*
 * Checks a program that is there and one that isn't.
 */
import { expect, test } from 'vitest'
import { checkPrograms } from './check-programs.ts'

test('every name gets its answer', async () => {
  expect(await checkPrograms(['git', 'no-such-program'])).toEqual({ git: true, 'no-such-program': false })
})
