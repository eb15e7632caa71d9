// Gets past a lease that an earlier run left: by itself when it is stale, and on request when nothing can own it.
import { basename } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { isPid, listProcesses, type ProcessEntry } from '../../../ground/programs/process-tree.ts'
import { probeProcess } from '../../system/programs/process-probe.ts'
import { nonceOf, quarantineGatewayLease } from './lease-quarantine.ts'
import {
  GatewayLeaseBlockedError,
  inspectGatewayLease,
  type Probe,
  readOwnerRecord,
  recordedProcessState,
} from './lease-verdict.ts'

/** A gateway ends within three seconds of its application, and takes longer on a busy computer. */
const ORPHAN_PATIENCE_MS = 10_000
const ORPHAN_LOOK_MS = 100
const APPLICATION = /^(?:tallowmere|electron)(?:\.exe)?$/
const OWNER_EXECUTABLE = /^(?:(?:tallowmere|electron|node)(?:\.exe)?$|tallowmere helper)/

export interface Processes {
  probe: Probe
  list(): Promise<ProcessEntry[]>
}

const thisComputer: Processes = { probe: probeProcess, list: listProcesses }

/** Gives a sentence on what was found and done. `assertWanted` may fail to end the wait for an orphan. */
export async function reclaimStaleGatewayLease(
  path: string,
  assertWanted: () => void,
  { probe } = thisComputer,
): Promise<string> {
  const until = performance.now() + ORPHAN_PATIENCE_MS
  let verdict = await inspectGatewayLease(path, probe)
  // Else a start right after a kill would be without its bots for minutes.
  while (verdict.kind !== 'stale' && verdict.isOrphaned && performance.now() < until) {
    await wait(ORPHAN_LOOK_MS)
    assertWanted()
    verdict = await inspectGatewayLease(path, probe)
  }
  if (verdict.kind !== 'stale') throw new GatewayLeaseBlockedError(path, verdict)
  return `${verdict.reason}; the old record was moved to ${basename(quarantineGatewayLease(path, verdict.nonce))}`
}

/** Gives where the lease lies now. `beforeMove` may fail to keep it in place. */
export async function recoverGatewayLease(
  path: string,
  beforeMove: () => void,
  processes = thisComputer,
): Promise<string> {
  const verdict = await inspectGatewayLease(path, processes.probe)
  if (verdict.kind === 'held') throw new GatewayLeaseBlockedError(path, verdict)
  const nonce = verdict.kind === 'stale' ? verdict.nonce : await proveUnowned(path, processes)
  beforeMove()
  return quarantineGatewayLease(path, nonce)
}

/** Gives the nonce of the record that was judged. */
async function proveUnowned(path: string, { list, probe }: Processes): Promise<string | null> {
  const listed = await list().catch(() => [])
  // A listing that failed reads as empty; one that worked has at least this process.
  if (!listed.some(({ pid }) => pid === process.pid)) {
    throw new Error(
      "Couldn't list the processes on this computer, so it can't be shown that nothing owns the channel service. Recovery refused.",
    )
  }
  const { owners, unknown } = classifyProcesses(listed)
  if (owners.length > 0) {
    const pids = owners.map(({ pid }) => pid).join(', ')
    throw new Error(`Something that could own the channel service is still running (process ${pids}). Close it first.`)
  }
  if (unknown.length > 0) {
    const what = unknown.length === 1 ? 'a process' : `${unknown.length} processes`
    const entries = unknown.map(({ pid, name }) => (name ? `${pid} ${name}` : pid)).join(', ')
    throw new Error(
      `Couldn't identify ${what} that could be the channel service (process ${entries}). Recovery refused.`,
    )
  }
  const nonce = nonceOf(path)
  const record = readOwnerRecord(path)
  if (typeof record === 'object' && isPid(record.ownerPid)) {
    const state = await recordedProcessState(record.ownerPid, record.startedAt, probe)
    if (state !== 'gone')
      throw new Error(`Tallowmere (process ${record.ownerPid}) may still be running. Close it first.`)
  }
  return nonce
}

function classifyProcesses(listed: ProcessEntry[]) {
  const others = listed.filter(({ pid }) => pid !== process.pid)
  const nameOf = ({ name, command }: ProcessEntry) => name?.toLowerCase() || executableName(command)
  const isOwner = (entry: ProcessEntry) => {
    if (entry.command.includes('channel-gateway')) return true
    const isHelper = entry.parent === process.pid || entry.command.includes('--type=')
    return !isHelper && APPLICATION.test(nameOf(entry))
  }
  return {
    owners: others.filter(entry => entry.command !== '' && isOwner(entry)),
    unknown: others.filter(entry => entry.command === '' && (!entry.name || OWNER_EXECUTABLE.test(nameOf(entry)))),
  }
}

function executableName(command: string): string {
  const [, ...forms] = /^(?:"([^"]*)"|'([^']*)'|(\S*))/.exec(command.trim())!
  return forms.join('').split(/[\\/]/).at(-1)!.toLowerCase()
}
