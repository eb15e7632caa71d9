// Moves a lease aside, and only the very one that was judged: another Tallowmere may take a new one at any moment.
import { randomUUID } from 'node:crypto'
import { lstatSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { errorCode } from '../../../ground/error-code.ts'
import { recordPath } from './lease.ts'
import { readOwnerRecord } from './lease-verdict.ts'

const QUARANTINE_KEEP = 3

class GatewayLeaseRecoveryBusyError extends Error {
  constructor(lock: string) {
    const holder = readLock(lock)
    const by = holder ? `, held by process ${holder.pid} since ${holder.at}` : ''
    super(
      `Another Tallowmere is recovering the channel service lease, or left its recovery lock behind (${lock}${by}). If no other Tallowmere is running, remove that folder.`,
    )
  }
}

const reclaimLockPath = (path: string) => `${path}.reclaim`
const quarantinePrefix = (path: string) => `${basename(path)}.stale-`

/** Gives where it lies now. Without `expectNonce` the lease must have no record that names one. */
export function quarantineGatewayLease(path: string, expectNonce: string | null): string {
  const isUnchanged = (folder: string) => nonceOf(folder) === expectNonce
  const changed = () =>
    new Error(`Gateway ownership changed during recovery (${path}); refusing to move another owner's lease.`)

  return withReclaimLock(path, () => {
    if (!isUnchanged(path)) throw changed()
    const stamp = new Date().toISOString().replace(/[:.]/g, '-')
    const moved = join(dirname(path), `${quarantinePrefix(path)}${stamp}-${randomUUID().slice(0, 8)}`)
    renameSync(path, moved)
    if (!isUnchanged(moved)) {
      try {
        renameSync(moved, path)
      } catch (error) {
        throw new Error(
          `Gateway ownership changed during recovery and could not be restored (${moved}): ${(error as Error).message}`,
        )
      }
      throw changed()
    }
    quietly(() => prune(path))
    return moved
  })
}

/** Null also for a record that can be read and has none: no owner writes such a one, and it could else never be moved. */
export function nonceOf(folder: string): string | null {
  const record = readOwnerRecord(folder)
  return typeof record === 'object' && typeof record.startNonce === 'string' ? record.startNonce : null
}

function prune(path: string): void {
  const newestFirst = readdirSync(dirname(path))
    .filter(name => name.startsWith(quarantinePrefix(path)))
    .sort()
    .reverse()
  for (const name of newestFirst.slice(QUARANTINE_KEEP)) {
    const old = join(dirname(path), name)
    quietly(() => lstatSync(old).isDirectory() && rmSync(old, { recursive: true }))
  }
}

/** The lock is never taken over: its message tells the person which folder to remove. */
function withReclaimLock<Result>(path: string, work: () => Result): Result {
  const lock = reclaimLockPath(path)
  try {
    mkdirSync(lock)
  } catch (error) {
    throw errorCode(error) === 'EEXIST' ? new GatewayLeaseRecoveryBusyError(lock) : error
  }
  const record = { pid: process.pid, at: new Date().toISOString(), nonce: randomUUID() }
  let isNamed = false
  quietly(() => {
    writeFileSync(recordPath(lock), JSON.stringify(record), { flag: 'wx', mode: 0o600 })
    isNamed = true
  })
  try {
    return work()
  } finally {
    // On a full disk it has no record, and is ours all the same.
    if (readLock(lock)?.nonce === (isNamed ? record.nonce : undefined)) rmSync(lock, { recursive: true, force: true })
  }
}

function readLock(lock: string): { pid: number; at: string; nonce: string } | null {
  try {
    return JSON.parse(readFileSync(recordPath(lock), 'utf8'))
  } catch {
    return null
  }
}

function quietly(work: () => unknown): void {
  try {
    work()
  } catch {
    // The move doesn't depend on it.
  }
}
