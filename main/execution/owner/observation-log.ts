// Lines for the log file about what was seen of chats on Ruror Oviva: shapes and ages only, no names or ids.
import type { ExecutionView } from '../../../bridge/records/execution.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { Clock } from '../../system/clock.ts'
import { IDLE, type RuntimeStatusReply, statusesOf } from './owner-evidence.ts'

const WINDOW_MS = 60_000
const MAX_LINES = 12
const MAX_SCOPES = 64
/**
 * A state outside this list is logged as "other-or-missing", so unfamiliar text from the service
 * doesn't reach the log.
 */
const SOURCE_STATES = ['IDLE', 'RUNNING', 'BUSY', 'WAITING', 'ERROR']
export const UNAVAILABLE = 'Execution observation is temporarily unavailable. Refresh to verify the location.'
/**
 * The keys must equal the detail texts of `judgeEntry` letter for letter; a reworded one would be
 * logged as "other-or-none".
 */
const DETAILS: Record<string, string> = {
  [IDLE]: 'idle-unowned',
  'No active harness.': 'unowned',
  'Conflicting listeners.': 'conflicting',
  'Runtime ownership evidence is stale or has no valid activity timestamp.': 'stale',
  [UNAVAILABLE]: 'unavailable',
}

export interface ObservationScope {
  connectionRevision: string
  agentId: string
  conversationId: string
}

export type LogObservation = (
  reply: RuntimeStatusReply | undefined,
  scope: ObservationScope,
  state: ExecutionView,
  accepted: boolean,
) => void

/** Writes a line only when something changed, and at most 12 a minute. Never fails. */
export function createExecutionObservationDiagnostics(
  write: (line: string) => void,
  now: Clock['now'] = Date.now,
): LogObservation {
  const scopes = new Map<string, { label: number; written: string }>()
  let lastLabel = 0
  // Makes the first observation open a window, whatever the clock says.
  let windowStart = Number.NEGATIVE_INFINITY
  let lines = 0
  // Counts changes dropped since the last written line. A new window doesn't reset it, so the next
  // line can report them.
  let suppressed = 0

  function known(scope: ObservationScope) {
    // Encoding the parts as a JSON array keeps them apart, whatever characters the ids contain.
    const key = JSON.stringify([scope.connectionRevision ?? null, scope.agentId, scope.conversationId])
    const found = scopes.get(key)
    if (found) return found
    // A Map keeps insertion order, so this drops the scope added first, even if it was seen a
    // moment ago. Should it return, it gets a new label and counts as changed.
    if (scopes.size >= MAX_SCOPES) scopes.delete(scopes.keys().next().value!)
    const made = { label: ++lastLabel, written: '' }
    scopes.set(key, made)
    return made
  }

  return (reply, scope, state, accepted) => {
    try {
      const time = now()
      // The first test handles a clock set back; without it a full window would last until the
      // clock had caught up again.
      if (time < windowStart || time >= windowStart + WINDOW_MS) {
        windowStart = time
        lines = 0
      }
      const record = known(scope)
      const fields = { scope: record.label, accepted, ...fieldsOf(reply, scope, state, time) }
      const signature = JSON.stringify(fields)
      // Compared before the limit, so a repeat neither uses up a line nor counts as suppressed.
      // The signature leaves out `suppressed`, which would otherwise make an unchanged state look
      // new.
      if (signature === record.written) return
      // `written` stays as it was, so a change dropped here is still a change when it's seen in a
      // later window.
      if (lines >= MAX_LINES) {
        suppressed = Math.min(suppressed + 1, 1_000_000)
        return
      }
      write(JSON.stringify({ event: 'tallowmere.execution-observation', ...fields, suppressed }))
      // Set only after `write` has returned: if that throws, the same observation is tried again
      // next time.
      record.written = signature
      lines += 1
      suppressed = 0
    } catch {
      // Nothing depends on a line of the log.
    }
  }
}

function fieldsOf(reply: RuntimeStatusReply | undefined, scope: ObservationScope, state: ExecutionView, now: number) {
  const matches = reply?.agent_id === scope.agentId ? statusesOf(reply, scope.conversationId) : []
  // With two or more matches no entry is used, so the fields below read as missing rather than
  // describing one picked by chance.
  const entry = matches.length === 1 ? matches[0] : undefined
  const runs = entry?.active_run_ids
  const harness = entry?.active_harness ?? null
  return {
    response: reply ? 'received' : 'unavailable',
    matchingStatuses: Math.min(matches.length, 2),
    sourceState: SOURCE_STATES.find(name => name === entry?.state) ?? 'other-or-missing',
    runList: Array.isArray(runs) ? 'array' : runs === undefined ? 'missing' : 'malformed',
    runCount: Array.isArray(runs) ? Math.min(runs.length, 1000) : null,
    harness: harness === null ? 'absent' : isRecord(harness) ? 'object' : 'malformed',
    activityAge: ageOf(entry?.last_activity_at, now, 120_000),
    snapshotAge: ageOf(reply?.snapshot_at, now, 30_000),
    conflicting: entry?.has_conflicting_listeners === true,
    outcome: state.status,
    reason: DETAILS[state.detail ?? ''] ?? 'other-or-none',
    selected: state.selected.kind,
    provenance: state.provenance ?? 'none',
    requiresDestination: state.requiresDestination === true,
    canMoveExecution: state.canMoveExecution === true,
    canFollowCurrentOwner: state.canFollowCurrentOwner === true,
    pendingDelivery: state.pendingDelivery !== undefined,
  }
}

/**
 * Gives a class instead of a number, because a running age would change the signature at each
 * look. With `now` 200000 and a limit of 120000, a time of 80000 is "fresh", 79999 "stale" and
 * 205001 "future".
 */
function ageOf(time: unknown, now: number, limit: number): string {
  if (typeof time !== 'number' || !Number.isFinite(time) || time < 0) return 'missing-or-invalid'
  if (time > now + 5000) return 'future'
  return now - time > limit ? 'stale' : 'fresh'
}
