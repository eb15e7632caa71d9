/*
 * Checks which file a command's name leads to, with a folder of empty files as the search path.
 */
import { symlinkSync } from 'node:fs'
import { join, posix } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { windowsProgram } from './windows-program.ts'

test('a program that is started by its name is the one on the search path', () => {
  const folder = temporaryFolder({ npx: '', 'npx.cmd': '', 'uvx.exe': '' })
  // What Windows' Store installs lies there as a link that can't be followed.
  symlinkSync('/no/package', join(folder, 'python.exe'))
  // With `posix` the path is split at colons, so the test runs away from Windows too.
  const found = (command: string) => windowsProgram(command, { Path: `/nowhere:${folder}` }, posix)
  expect(found('npx')).toBe(join(folder, 'npx.cmd'))
  expect(found('uvx.exe')).toBe(join(folder, 'uvx.exe'))
  expect(found('python')).toBe(join(folder, 'python.exe'))
  // Found nowhere, it still gives a full path, in the first folder searched.
  expect(found('docker')).toBe('/nowhere/docker.com')
  expect(found('C:\\Tools\\notes.exe')).toBe('C:\\Tools\\notes.exe')
})
