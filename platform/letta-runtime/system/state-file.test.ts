/*
 * Checks that `change` fails, and leaves the path as it was, when reading fails for another reason
 * than a missing file.
 */
import { lstatSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { StateFile } from './state-file.ts'

test('a file that can’t be read just now is not taken for an empty one and replaced', () => {
  const path = join(temporaryFolder(), 'crons.json')
  // No permissions keep root from reading; a link to itself does.
  symlinkSync(path, path)
  expect(() => new StateFile<string[]>(path, []).change(tasks => tasks.push('new'))).toThrow('ELOOP')
  // `lstatSync` looks at the link itself; `statSync` would follow it and fail.
  expect(lstatSync(path).isSymbolicLink()).toBe(true)
})
