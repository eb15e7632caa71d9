/*
 * Runs the clearing of stale schedule claims against real files and real processes. The first four
 * tests call clearStaleClaims on a folder and compare the flag it returns with what is left on
 * disk, including locks and temporary files. The last two ask ownerIsLive directly, with started
 * processes and with malformed owners.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { clearStaleClaims, ownerIsLive } from './schedule-claims.ts'

/**
 * A string is written as it is, so a test can supply broken JSON; without `lockOwner` no lock
 * exists.
 */
function home(crons: unknown, lockOwner?: unknown) {
  const folder = temporaryFolder()
  const file = join(folder, 'crons.json')
  const lock = join(folder, 'crons.lock')
  writeFileSync(file, typeof crons === 'string' ? crons : JSON.stringify(crons))
  if (lockOwner !== undefined) {
    mkdirSync(lock)
    writeFileSync(join(lock, 'owner.json'), JSON.stringify(lockOwner))
  }
  return { folder, file, lock, read: () => JSON.parse(readFileSync(file, 'utf8')) }
}

/**
 * Node reports the exit after collecting the child, so the id no longer names a process, not even
 * a zombie.
 */
async function deadPid(): Promise<number> {
  const child = spawn('true')
  await once(child, 'exit')
  return child.pid!
}

test('the claims of dead owners go, everything else stays', async () => {
  const dead = { pid: await deadPid(), since: 1 }
  // A live process that is no Letta program has got a dead owner's id.
  const reused = { pid: process.pid }
  // The path becomes the shell's `$0` and so shows in its command line; the loop keeps the shell
  // itself running.
  const letta = spawn('sh', ['-c', 'while :; do sleep 0.05; done', '/usr/bin/letta.js'])
  const alive = { pid: letta.pid }
  const tasks = [{ id: 't', anything: { at: 'all' } }]
  const { folder, read } = home({ tasks, scheduler_owner: dead, scheduler_owners: { local: reused, cloud: alive } })
  expect(await clearStaleClaims(folder)).toBe(true)
  // The single owner becomes null, while a stale scope loses its key.
  expect(read()).toEqual({ tasks, scheduler_owner: null, scheduler_owners: { cloud: alive } })
  expect(readdirSync(folder)).toEqual(['crons.json'])
  expect(await clearStaleClaims(folder)).toBe(false)
  letta.kill('SIGKILL')
})

test('a runtime that took over between the two looks stays the owner', async () => {
  const { folder, file, read } = home({ scheduler_owner: { pid: 1 }, scheduler_owners: { local: { pid: 2 } } })
  const taken = { scheduler_owner: { pid: 3 }, scheduler_owners: { local: { pid: 4 } } }
  // The liveness check runs before the lock is taken, so writing here plays a takeover between the
  // two reads.
  const changed = await clearStaleClaims(folder, async () => {
    writeFileSync(file, JSON.stringify(taken))
    return false
  })
  expect(changed).toBe(false)
  expect(read()).toEqual(taken)
  expect(readdirSync(folder)).toEqual(['crons.json'])
})

test('a lock is waited for by nobody and taken from nobody, but for the application’s own after a crash', async () => {
  const pid = await deadPid()
  const crons = { scheduler_owner: { pid } }
  // Without the application's mark the lock stays, even though its process is dead.
  const foreign = home(crons, { pid, token: 'x', acquired_at: Date.now() })
  expect(await clearStaleClaims(foreign.folder)).toBe(false)
  expect(foreign.read()).toEqual(crons)
  expect(existsSync(foreign.lock)).toBe(true)

  const own = home(crons, { pid, token: 'x', acquired_at: Date.now(), application: 'tallowmere' })
  expect(await clearStaleClaims(own.folder)).toBe(true)
  expect(readdirSync(own.folder)).toEqual(['crons.json'])

  // The parent process is alive; this process's own id would count as abandoned.
  const held = home(crons, { pid: process.ppid, token: 'x', acquired_at: Date.now(), application: 'tallowmere' })
  expect(await clearStaleClaims(held.folder)).toBe(false)
  expect(existsSync(held.lock)).toBe(true)
})

test('a missing or broken schedule file is left alone', async () => {
  expect(await clearStaleClaims('/nowhere')).toBe(false)
  const { folder, file } = home('{"scheduler_owner":')
  expect(await clearStaleClaims(folder)).toBe(false)
  expect(readFileSync(file, 'utf8')).toBe('{"scheduler_owner":')
})

// The name must stand alone: in `letta.json` the match fails because `on` follows `.js`.
test.each([
  ['node /opt/letta.js server', true],
  ['"C:\\bin\\letta.exe" server', true],
  ['/usr/bin/LETTA', true],
  ['node /x/@letta-ai/letta-code/dist/index', true],
  ['vim letta.json', false],
  ['node /opt/palette.js', false],
])('%s is a Letta program: %s', async (command, expected) => {
  // `read x` waits on the open stdin pipe, so the process lives until it is killed.
  const child = spawn('sh', ['-c', 'read x'], { argv0: command })
  await expect.poll(() => ownerIsLive({ pid: child.pid })).toBe(expected)
  child.kill()
})

// Zero and negative numbers address process groups in a POSIX kill, so they can't pass as an
// owner's id.
test.each([null, {}, { pid: 0 }, { pid: -5 }, { pid: '12' }])('%j owns nothing', async owner => {
  expect(await ownerIsLive(owner)).toBe(false)
})
