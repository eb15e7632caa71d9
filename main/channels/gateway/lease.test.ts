/*
 * Checks the gateway lease from its taking to its recovery, on real folders in a temporary home.
 * Most tests write an owner.json by hand and pass in made-up processes, so that a verdict depends
 * on the record and the probe answers alone. Refusals are told apart by their messages, and some
 * tests also look at which folders are left. One test asks the computer itself about a real child
 * process, and the last one runs the same steps on a full disk.
 */
import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listProcesses, type ProcessEntry } from '../../../ground/programs/process-tree.ts'
import { fillDisk } from '../../../platform/full-disk.fixture.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { systemClock } from '../../system/clock.ts'
import { type ProcessProbe, probeProcess } from '../../system/programs/process-probe.ts'
import { acquireGatewayLease, gatewayLeasePath } from './lease.ts'
import { quarantineGatewayLease } from './lease-quarantine.ts'
import { reclaimStaleGatewayLease, recoverGatewayLease } from './lease-recovery.ts'
import { inspectGatewayLease } from './lease-verdict.ts'

// With spy the real file functions still run, but each is wrapped so that a test can change what
// it does.
vi.mock('node:fs', { spy: true })

const AT = '2026-01-01T00:00:00.000Z'
/**
 * With both processes gone this record makes a stale lease; the cases below change one thing at a
 * time.
 */
const RECORD = { ownerPid: 11, startNonce: 'n', startedAt: AT, childPid: 12, childRecordedAt: AT }
const GONE: ProcessProbe = { presence: 'gone', command: null, createdAt: null }
/**
 * laterBy is how many milliseconds after the recorded time the process began.
 */
const alive = (command: string | null, laterBy = 0): ProcessProbe => ({
  presence: 'alive',
  command,
  createdAt: Date.parse(AT) + laterBy,
})

/**
 * An object is written as JSON and a string just as it is, which allows broken records; null
 * leaves the lease folder empty.
 */
function leaseWith(record: object | string | null): string {
  const home = temporaryFolder()
  const path = gatewayLeasePath(home)
  mkdirSync(path)
  if (record) writeFileSync(join(path, 'owner.json'), typeof record === 'string' ? record : JSON.stringify(record))
  return path
}

test.each<[object | string | null, Record<number, ProcessProbe>, string]>([
  [null, {}, 'needs-recovery: the lease has no owner record'],
  ['{', {}, "needs-recovery: the lease's owner record can't be read"],
  ['[]', {}, "needs-recovery: the lease's owner record is incomplete"],
  [{ ...RECORD, childPid: null }, {}, 'needs-recovery: Tallowmere (process 11) left no record'],
  [{ ...RECORD, ownerPid: process.pid }, {}, 'held: Tallowmere'],
  [RECORD, { 11: alive(null), 12: alive('node "/a b/letta.js" x') }, 'held: its gateway (process 12) is still running'],
  [RECORD, { 11: alive('Tallowmere.exe', 120_000) }, 'held: Tallowmere (process 11)'],
  [RECORD, { 11: alive(null) }, "needs-recovery: couldn't tell whether Tallowmere (process 11)"],
  [
    RECORD,
    { 11: alive('Tallowmere.exe', 121_000), 12: alive('vim paletta') },
    'stale: Tallowmere (process 11) and its',
  ],
])('the lease %j with the processes %j is %s', async (record, probes, verdict) => {
  // A process that a case doesn't list counts as gone.
  const { kind, reason } = await inspectGatewayLease(leaseWith(record), async pid => probes[pid] ?? GONE)
  expect(`${kind}: ${reason}`).toContain(verdict)
})

test("a start waits for a killed application's gateway to end, but neither for a living application nor past a stop", async () => {
  const reclaim = (looks: Record<number, ProcessProbe[]>, assertWanted = () => {}) =>
    reclaimStaleGatewayLease(leaseWith(RECORD), assertWanted, {
      // Each look at a process takes the next answer from its list, and once the list is used up
      // the process is gone.
      probe: async pid => looks[pid]?.shift() ?? GONE,
      list: listProcesses,
    })
  const gateway = alive('node letta.js channel-gateway')
  // The gateway is seen running twice, then can't be judged, and is gone at the fourth look. The
  // unknown state must prolong the wait too, as the owner has already gone.
  expect(await reclaim({ 12: [gateway, gateway, alive(null)] })).toContain('have both exited')
  // The living owner makes the lease not orphaned, so it is refused at the first look.
  await expect(reclaim({ 11: [alive('Tallowmere.exe')] })).rejects.toThrow('Tallowmere (process 11) is still running')
  await expect(reclaim({ 12: [gateway] }, () => expect.fail('Stopped.'))).rejects.toThrow('Stopped.')
})

const entry = (pid: number, command: string, more = {}): ProcessEntry => ({
  pid,
  parent: 1,
  group: 0,
  command,
  ...more,
})
/**
 * A list without this process is taken for a failed listing, so the lists that should be judged
 * start with it.
 */
const self = entry(process.pid, 'tallowmere')
const recover = (path: string, listed: ProcessEntry[], beforeMove = () => {}, owner = GONE) =>
  recoverGatewayLease(path, beforeMove, { list: async () => listed, probe: async () => owner })

// The quoted path has a space in it and must still give tallowmere.exe. An entry without a command
// is judged by its name, in lower case, and one with neither can't be ruled out.
test.each<[ProcessEntry[], string]>([
  [[], "Couldn't list the processes"],
  [[self, entry(5, '"C:\\My Apps\\Tallowmere.exe" --hidden'), entry(6, 'node x channel-gateway')], '(process 5, 6)'],
  [
    [self, entry(5, '', { name: 'Node.exe' }), entry(6, '')],
    'identify 2 processes that could be the channel service (process 5 Node.exe, 6)',
  ],
])('recovery is refused with the processes %j', async (listed, refusal) => {
  const path = leaseWith(null)
  await expect(recover(path, listed)).rejects.toThrow(refusal)
  expect(existsSync(path)).toBe(true)
})

test('recovery moves only the lease that it judged, and keeps the last three', async () => {
  const path = leaseWith({ ...RECORD, childPid: null })
  // None of these can be an owner: a nameable system process without a command, a helper with
  // --type=, and a node that doesn't run the gateway.
  const harmless = [self, entry(2, '', { name: 'kthreadd' }), entry(3, 'electron --type=gpu'), entry(4, 'node a.js')]
  // The owner is alive but its command can't be read, which is not proof that it has gone.
  await expect(recover(path, harmless, undefined, alive(null))).rejects.toThrow('(process 11) may still be running')
  // Runs after the nonce n was read and before the move, so the quarantine finds new in its place
  // and refuses.
  const replace = () => writeFileSync(join(path, 'owner.json'), '{"startNonce":"new"}')
  await expect(recover(path, harmless, replace)).rejects.toThrow('changed during recovery')
  // An empty lock folder is enough to block a recovery, even without a record of its holder.
  mkdirSync(`${path}.reclaim`)
  await expect(recover(path, harmless)).rejects.toThrow('left its recovery lock behind')
  rmSync(`${path}.reclaim`, { recursive: true })

  writeFileSync(`${path}.stale-0`, '')
  // Newest first, the moved lease (its stamp begins with the year), 13 and 12 are the three to
  // keep. That leaves 11, which is deleted, and stale-0, which stays because it is a file and
  // pruning takes folders only.
  for (const old of [1, 2, 3]) mkdirSync(`${path}.stale-1${old}`)
  const moved = await recover(path, harmless)
  const left = [`${path}.stale-0`, `${path}.stale-12`, `${path}.stale-13`, moved].map(kept => basename(kept))
  expect(readdirSync(dirname(path)).sort()).toEqual(left)
  acquireGatewayLease(path, systemClock)
  expect(() => acquireGatewayLease(path, systemClock)).toThrow('already held')
})

test('on this computer a process is read whole with its start, and none is without a name', async () => {
  // The long padding stands before the last argument, so a command that was cut short would lose
  // the-end.
  const child = spawn(process.execPath, ['-e', `setInterval(() => {}, 1000) // ${'x'.repeat(3000)}`, 'the-end'])
  onTestFinished(() => void child.kill())
  const { presence, command, createdAt } = await probeProcess(child.pid!)
  expect([presence, command?.endsWith('the-end')]).toEqual(['alive', true])
  expect(Math.abs(createdAt! - Date.now())).toBeLessThan(60_000)
  expect((await listProcesses()).filter(({ command, name }) => !command && !name)).toEqual([])
})

test('a start on a full disk leaves no lease and no lock in the way of the next', () => {
  const path = leaseWith(RECORD)
  const makeRoom = fillDisk()
  const moved = quarantineGatewayLease(path, RECORD.startNonce)
  expect(() => acquireGatewayLease(path, systemClock)).toThrow('Could not record gateway ownership')
  // The recovery lock had no record and the new lease couldn't write one, yet both folders are
  // gone and just the moved lease remains.
  expect(readdirSync(dirname(path))).toEqual([basename(moved)])
  makeRoom()
  acquireGatewayLease(path, systemClock)
})
