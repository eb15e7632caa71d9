// What a lease that is found in place is worth. A process that can't be judged is never taken for gone.
import { readFileSync } from 'node:fs'
import { isMissing } from '../../../ground/error-code.ts'
import { isPid } from '../../../ground/programs/process-tree.ts'
import { type ProcessProbe, probeProcess } from '../../system/programs/process-probe.ts'
import { type OwnerRecord, recordPath } from './lease.ts'

/** A process that began so much later than the record says is another one with the same id. */
const REUSE_SLACK_MS = 120_000
/**
 * The bare name letta must stand between separators, quotes or the ends of the command: "/a
 * b/letta.js" matches, while "vim paletta" doesn't.
 */
const OURS =
  /tallowmere|electron|channel-gateway|@letta-ai[\\/]letta-code|(?:^|[\\/\s"'=])letta(?:\.js|\.cmd|\.exe)?(?:[\s"']|$)/i
const INCOMPLETE = "the lease's owner record is incomplete"

export type GatewayLeaseVerdict =
  /** `isOrphaned`: its Tallowmere has gone, and only the gateway stands in the way. */
  | { kind: 'held' | 'needs-recovery'; reason: string; isOrphaned?: boolean }
  /** `nonce`: what a move must still find. */
  | { kind: 'stale'; reason: string; nonce: string }

export type Probe = (pid: number) => Promise<ProcessProbe>

export class GatewayLeaseBlockedError extends Error {
  readonly verdict: GatewayLeaseVerdict

  constructor(path: string, verdict: GatewayLeaseVerdict) {
    super(
      verdict.kind === 'held'
        ? `Another Tallowmere is running the channel service: ${verdict.reason}.`
        : `The channel service's last run left a lease that needs recovery: ${verdict.reason} (${path}).`,
    )
    this.verdict = verdict
  }
}

export function readOwnerRecord(
  folder: string,
): Partial<Record<keyof OwnerRecord, unknown>> | 'missing' | 'unreadable' {
  try {
    const record = JSON.parse(readFileSync(recordPath(folder), 'utf8'))
    // An array passes as an object here; its fields are then undefined, so inspectGatewayLease
    // calls the record incomplete.
    return typeof record === 'object' && record !== null ? record : 'unreadable'
  } catch (error) {
    return isMissing(error) ? 'missing' : 'unreadable'
  }
}

/** Whether the process that a record names is still that process. */
export async function recordedProcessState(
  pid: number,
  recordedAt: unknown,
  probe: Probe,
): Promise<'present' | 'gone' | 'unknown'> {
  // This very process needs no probe, and neither the recorded time nor the command can make it
  // count as gone.
  if (pid === process.pid) return 'present'
  const { presence, command, createdAt } = await probe(pid)
  if (presence !== 'alive') return presence
  // A missing or unreadable time becomes NaN, which makes the comparison below false, so the
  // command decides instead.
  const recorded = typeof recordedAt === 'string' ? Date.parse(recordedAt) : Number.NaN
  // A start exactly 120,000 ms after the record still passes as the same process; at 121,000 ms
  // the id has been reused and the recorded process is gone.
  if (createdAt !== null && createdAt - recorded > REUSE_SLACK_MS) return 'gone'
  if (!command?.trim()) return 'unknown'
  return OURS.test(command) ? 'present' : 'gone'
}

export async function inspectGatewayLease(path: string, probe: Probe = probeProcess): Promise<GatewayLeaseVerdict> {
  const needsRecovery = (reason: string) => ({ kind: 'needs-recovery', reason }) as const
  const record = readOwnerRecord(path)
  if (record === 'missing') return needsRecovery('the lease has no owner record; a Tallowmere may still be writing it')
  if (record === 'unreadable') return needsRecovery("the lease's owner record can't be read")
  const { startNonce, ownerPid, childPid } = record
  if (typeof startNonce !== 'string' || startNonce === '' || !isPid(ownerPid)) return needsRecovery(INCOMPLETE)
  // The record is first written with a null childPid and gets the real one later, so a gateway may
  // have been started without being noted. Even a dead owner therefore doesn't make this lease
  // stale.
  if (childPid === null || childPid === undefined) {
    return needsRecovery(`Tallowmere (process ${ownerPid}) left no record of its gateway process`)
  }
  if (!isPid(childPid)) return needsRecovery(INCOMPLETE)

  const names = [`Tallowmere (process ${ownerPid})`, `its gateway (process ${childPid})`]
  // Both states keep the order of names, the owner first and the gateway second, since the lookups
  // below go by index.
  const states = await Promise.all([
    recordedProcessState(ownerPid, record.startedAt, probe),
    recordedProcessState(childPid, record.childRecordedAt, probe),
  ])
  // When no state matches, indexOf gives -1 and the name is undefined. When both match, the owner
  // is named.
  const [present, unknown] = [names[states.indexOf('present')], names[states.indexOf('unknown')]]
  const isOrphaned = states[0] === 'gone'
  // A running process outweighs an unknown one: with the owner unknown and the gateway present the
  // lease is held. It is stale when both are gone, as no other pair gets past these two checks.
  if (present) return { kind: 'held', reason: `${present} is still running`, isOrphaned }
  if (unknown) return { ...needsRecovery(`couldn't tell whether ${unknown} is still running`), isOrphaned }
  return { kind: 'stale', nonce: startNonce, reason: `${names[0]} and ${names[1]} have both exited` }
}
