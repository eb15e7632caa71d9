/*
 * Checks the lock on a build in two ways: directly, with two holders in one process, and through a
 * copy of `run.mjs` in a temporary project, where packages may be replaced only once the lock is
 * gone. The second test holds the lock here while child processes look for it, so it covers the
 * lock between processes too.
 */
import { spawnSync } from 'node:child_process'
import { chmodSync, cpSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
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

test.skipIf(process.platform === 'win32')('nobody replaces the packages that the running application needs', () => {
  const folder = temporaryFolder()
  for (const made of ['node_modules/node/bin', 'bin', 'scripts']) mkdirSync(join(folder, made), { recursive: true })
  for (const name of ['run.mjs', 'installation.mjs', 'build-in-use.ts'])
    cpSync(join(import.meta.dirname, name), join(folder, 'scripts', name))
  for (const name of ['start', 'build']) writeFileSync(join(folder, `scripts/${name}.ts`), `console.log('${name}')`)
  const lock = { packages: { 'node_modules/node': { version: process.version.slice(1) } } }
  writeFileSync(join(folder, 'package-lock.json'), JSON.stringify(lock))
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}')
  symlinkSync(process.execPath, join(folder, 'node_modules/node/bin/node'))
  // This npm only prints its first argument and leaves `node_modules` alone, so the linked Node is
  // still there to run the command afterwards.
  writeFileSync(join(folder, 'bin/npm'), '#!/bin/sh\necho npm "$1"\n')
  chmodSync(join(folder, 'bin/npm'), 0o755)
  const run = (command: string) => {
    const env = { ...process.env, PATH: `${join(folder, 'bin')}${delimiter}${process.env.PATH}` }
    const args = [join(folder, 'scripts/run.mjs'), command]
    return spawnSync(process.execPath, args, { env, encoding: 'utf8' }).stdout
  }
  const running = holdBuild(join(folder, 'out'))
  // No `.installed-lock.json` exists yet, so the packages count as out of date. `start` goes on
  // without installing, while `build` exits with its message on stderr, which leaves stdout empty.
  expect(run('start')).toBe('start\n')
  expect(run('build')).toBe('')
  running.close()
  expect(run('start')).toBe('Installing packages …\nnpm ci\nstart\n')
})
