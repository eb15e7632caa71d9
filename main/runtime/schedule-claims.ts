// A runtime fires schedules only while it owns them, and a runtime that died still stands as their owner. Before a
// launch the claims of dead owners are taken out of the schedule file that all runtimes of a home share.
import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { uptime } from 'node:os'
import { join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'
import { fieldsOf, recordOrNull } from '../../ground/is-record.ts'
import { commandLine, isPid, processExists } from '../../ground/programs/process-tree.ts'

type Fields = Record<string, unknown>

/** Written into the lock, so that one left by a crash is known as the application's own. */
const LOCK_MARK = 'tallowmere'

const LETTA_COMMAND = /(?:^|[/\\\s"'=])letta(?:\.(?:js|cmd|exe))?(?:$|[\s"'])|@letta-ai[/\\]letta-code/i

/** Clears stale claims in `.letta` of a runtime's home; gives whether the schedule file was changed. */
export async function clearStaleClaims(
  lettaFolder: string,
  isLive: (owner: unknown) => Promise<boolean> = ownerIsLive,
): Promise<boolean> {
  const file = join(lettaFolder, 'crons.json')
  const lock = join(lettaFolder, 'crons.lock')
  removeAbandonedLock(lock)

  const before = readFields(file)
  if (!before) return false
  const staleOwner = before.scheduler_owner && !(await isLive(before.scheduler_owner)) ? before.scheduler_owner : null
  const staleScopes: [string, unknown][] = []
  for (const [scope, owner] of Object.entries(fieldsOf(before.scheduler_owners))) {
    if (owner && !(await isLive(owner))) staleScopes.push([scope, owner])
  }
  if (!staleOwner && staleScopes.length === 0) return false

  return withLock(lock, token => {
    // A runtime may have taken over meanwhile: only what is still the same dead owner goes.
    const now = readFields(file)
    if (!now) return false
    let changed = false
    if (staleOwner && isDeepStrictEqual(now.scheduler_owner, staleOwner)) {
      now.scheduler_owner = null
      changed = true
    }
    const scopes = fieldsOf(now.scheduler_owners)
    for (const [scope, owner] of staleScopes) {
      if (!isDeepStrictEqual(scopes[scope], owner)) continue
      delete scopes[scope]
      changed = true
    }
    if (changed) {
      writeFileAtomically(file, JSON.stringify(now, null, 2), { temporary: `${file}.tallowmere-${token}.tmp` })
    }
    return changed
  })
}

/** Whether a claim's process is still a Letta program; another one may have got its id since. */
export async function ownerIsLive(owner: unknown): Promise<boolean> {
  const pid = recordOrNull(owner)?.pid
  if (!isPid(pid) || !processExists(pid)) return false
  const command = await commandLine(pid)
  return command === null || LETTA_COMMAND.test(command)
}

/** Runs the work while nobody else writes the schedule file; false when it's being written, or when something fails. */
function withLock(lock: string, work: (token: string) => boolean): boolean {
  const token = randomBytes(16).toString('hex')
  try {
    mkdirSync(lock)
  } catch {
    return false
  }
  let named = false
  try {
    const owner = { pid: process.pid, token, acquired_at: Date.now(), application: LOCK_MARK }
    writeFileSync(join(lock, 'owner.json'), JSON.stringify(owner), { flag: 'wx' })
    named = true
    return work(token)
  } catch {
    return false
  } finally {
    if (!named || readFields(join(lock, 'owner.json'))?.token === token) remove(lock)
  }
}

/** Only the application's own lock, and only when the process that made it is gone. */
function removeAbandonedLock(lock: string): void {
  const isAbandoned = (folder: string) => {
    const owner = readFields(join(folder, 'owner.json'))
    if (owner?.application !== LOCK_MARK || !isPid(owner.pid)) return false
    const started = Date.now() - uptime() * 1000
    const beforeThisBoot = typeof owner.acquired_at === 'number' && owner.acquired_at < started
    return beforeThisBoot || owner.pid === process.pid || !processExists(owner.pid)
  }
  if (!isAbandoned(lock)) return
  // Moved before it's removed: should another process have renewed it in between, it goes back.
  const aside = `${lock}.stale-${randomBytes(4).toString('hex')}`
  try {
    renameSync(lock, aside)
    if (isAbandoned(aside)) remove(aside)
    else renameSync(aside, lock)
  } catch {
    // Somebody else was quicker.
  }
}

function readFields(path: string): Fields | null {
  try {
    return recordOrNull(JSON.parse(readFileSync(path, 'utf8')))
  } catch {
    return null
  }
}

function remove(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true })
  } catch {
    // The next launch tries again.
  }
}
