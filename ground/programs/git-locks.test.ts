/*
 * Holds a lock file, lets go of it for a moment and takes it again, to show that the retried work
 * gets done in that gap.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { despiteGitLocks } from './git-locks.ts'

test('a moment in which somebody lets go of the repository is enough', async () => {
  const lock = join(temporaryFolder(), 'index.lock')
  const work = async () => {
    if (existsSync(lock)) throw new Error(`fatal: Unable to create '${lock}': File exists.`)
    return 'done'
  }
  writeFileSync(lock, '')
  const waiting = despiteGitLocks(work)
  await wait(600)
  rmSync(lock)
  // Long enough for several looks at the lock, which come about 20 ms apart.
  await wait(150)
  writeFileSync(lock, '')
  expect(await waiting).toBe('done')
})
