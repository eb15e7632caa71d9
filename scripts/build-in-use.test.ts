import { expect, test } from 'vitest'
import { temporaryFolder } from '../platform/temporary-folder.fixture.ts'
import { holdBuild, isBuildHeld } from './build-in-use.ts'

test('a build is held as long as one of those who run from it lives', () => {
  const folder = temporaryFolder()
  expect(isBuildHeld(folder)).toBe(false)
  const [first, second] = [holdBuild(folder), holdBuild(folder)]
  first.close()
  expect(isBuildHeld(folder)).toBe(true)
  second.close()
  expect(isBuildHeld(folder)).toBe(false)
})
