// What Ruror Oviva says about who runs a conversation, and how much of it can be believed.
import type { RuntimeScope } from '#letta-client'
import type { ExecutionObservation } from '../../../bridge/records/execution.ts'
import { isRecord } from '../../../ground/is-record.ts'

/** The runtime status of one agent. It comes from outside, so no field can be counted on. */
export interface RuntimeStatusReply {
  agent_id?: unknown
  snapshot_at?: unknown
  revision?: unknown
  statuses?: unknown
}

export interface ConversationStatus {
  conversation_id?: unknown
  revision?: unknown
  state?: unknown
  active_run_ids?: unknown
  active_harness?: unknown
  has_conflicting_listeners?: unknown
  last_activity_at?: unknown
  [field: string]: unknown
}

/** The computer that runs a conversation. */
interface Harness {
  connection_id?: unknown
  device_id?: unknown
  connection_name?: unknown
  name?: unknown
  managed_sandbox?: unknown
  type?: unknown
  kind?: unknown
}

const AHEAD_MS = 5000
export const OLDEST_EVIDENCE_MS = 120_000
/** A status that a choice of place or the end of a hold rests on is no older than this. */
export const FRESH_SNAPSHOT_MS = 30_000
export const IDLE = 'Conversation is idle; no active harness.'

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0
const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0

/** The entries about a conversation. Only a single one is evidence. */
export function statusesOf(reply: RuntimeStatusReply | null | undefined, conversationId: string): ConversationStatus[] {
  const statuses = Array.isArray(reply?.statuses) ? reply.statuses : []
  return statuses.filter(entry => isRecord(entry) && entry.conversation_id === conversationId)
}

/** The one entry about this very conversation; null when there is none, or it can't be believed. */
export function soleStatus(reply: RuntimeStatusReply, scope: RuntimeScope): ConversationStatus | null {
  const [entry, ...others] = statusesOf(reply, scope.conversation_id)
  const isClear = reply.agent_id === scope.agent_id && others.length === 0 && entry?.has_conflicting_listeners !== true
  return (isClear && entry) || null
}

export const isIdle = ({ state, active_run_ids }: ConversationStatus) => state === 'IDLE' && isEmptyList(active_run_ids)

/** Only shell commands or monitors go on: nobody has the conversation. */
export function onlyBackgroundWork(entry: ConversationStatus): boolean {
  const { active_bash_count: commands, active_monitor_count: monitors } = entry
  return (
    entry.state === 'ACTIVE_UNATTRIBUTED' &&
    entry.active_harness === null &&
    entry.loop_state === null &&
    isEmptyList(entry.active_run_ids) &&
    isEmptyList(entry.queue) &&
    entry.has_conflicting_listeners === false &&
    entry.has_active_background_subagents === false &&
    entry.pending_task_notification_count === 0 &&
    entry.active_subagent_count === 0 &&
    entry.active_workflow_count === 0 &&
    isCount(commands) &&
    isCount(monitors) &&
    commands + monitors > 0
  )
}

/** No reply runs there, whoever may hold the conversation. */
export const isQuiet = (entry: ConversationStatus) => isIdle(entry) || onlyBackgroundWork(entry)

/** A model answers there, or a tool runs. */
export const isReplying = ({ loop_state: loop }: ConversationStatus) =>
  isRecord(loop) && typeof loop.status === 'string' && loop.status !== 'WAITING_ON_INPUT'

/** Something there can't go on before somebody has allowed or refused a tool. */
export const waitsForPermission = ({ loop_state: loop }: ConversationStatus) =>
  isRecord(loop) && loop.status === 'WAITING_ON_APPROVAL'

/** Nobody runs the conversation, and nobody holds it. */
export const isUnowned = (entry: ConversationStatus) =>
  entry.active_harness === null && entry.has_conflicting_listeners !== true && isQuiet(entry)

/** How far the service's clock is ahead of this computer's; 0 when the time that the answer took explains it. */
export function serviceAheadBy(headers: Headers, askedAt: number, answeredAt: number): number {
  // Whole seconds; one that was kept on its way says for how long.
  const from = Date.parse(headers.get('date') ?? '') + Number(headers.get('age')) * 1000
  if (from > answeredAt) return from - answeredAt
  return from + 1000 < askedAt ? from + 1000 - askedAt : 0
}

export function onOurClock(reply: RuntimeStatusReply, aheadMs: number): RuntimeStatusReply {
  if (aheadMs === 0 || !isRecord(reply)) return reply
  const ours = (time: unknown) => (typeof time === 'number' ? time - aheadMs : time)
  const { snapshot_at, statuses } = reply
  return {
    ...reply,
    snapshot_at: ours(snapshot_at),
    statuses: Array.isArray(statuses)
      ? statuses.map(entry => (isRecord(entry) ? { ...entry, last_activity_at: ours(entry.last_activity_at) } : entry))
      : statuses,
  }
}

/** A time not long ago; clocks may differ a little. */
export const isFreshTime = (time: unknown, now: number) =>
  Number.isFinite(time) &&
  (time as number) >= 0 &&
  (time as number) <= now + AHEAD_MS &&
  now - (time as number) <= OLDEST_EVIDENCE_MS

/** A reply without a time counts as taken now. */
export const isFreshSnapshot = ({ snapshot_at: at }: RuntimeStatusReply, now: number, windowMs: number) =>
  at === undefined || (Number.isFinite(at) && Math.abs(now - (at as number)) <= windowMs)

export const harnessConnection = ({ active_harness: harness }: ConversationStatus): string | null =>
  isRecord(harness) && isText(harness.connection_id) ? harness.connection_id : null

/**
 * The own runtime of an application, this one's or another's. It can't be handed a message, and lets go of a conversation a
 * moment after its reply has ended.
 */
export const isApplication = (connectionId: string | null | undefined) =>
  connectionId?.startsWith('app-server') === true

/** What the person calls the computer that has the conversation. */
export function harnessName({ active_harness: harness }: ConversationStatus): string | undefined {
  if (!isRecord(harness)) return undefined
  const { connection_name, name }: Harness = harness
  return [connection_name, name].find(isText)
}

/** The conversation runs in a sandbox of Ruror Oviva, and not on a computer of the person's. */
export function isSandbox({ active_harness: harness }: ConversationStatus): boolean {
  if (!isRecord(harness)) return false
  const { managed_sandbox, type, kind }: Harness = harness
  return managed_sandbox === true || type === 'managed_sandbox' || kind === 'managed_sandbox'
}

/** What a reply says of a chat's place; `revision` is how new it is, when it tells. */
export type Verdict =
  /** Older than what is known already. */
  | { kind: 'outdated' }
  | { kind: 'unknown' | 'blocked'; detail: string; revision?: number }
  | { kind: 'confirmed'; observed: ExecutionObservation; revision?: number }

export function judgeOwner(reply: unknown, conversationId: string, knownRevision: number, now: number): Verdict {
  if (!isRecord(reply) || !Array.isArray(reply.statuses))
    return { kind: 'blocked', detail: 'Malformed runtime status.' }
  const [entry, ...others] = statusesOf(reply, conversationId)
  if (!entry || others.length > 0) return { kind: 'unknown', detail: 'No unambiguous status for this conversation.' }

  const told = entry.revision ?? reply.revision
  if (told !== undefined && told !== null && !isCount(told)) {
    return { kind: 'blocked', detail: 'Malformed runtime revision.' }
  }
  const revision = isCount(told) ? told : undefined
  if (revision !== undefined && revision < knownRevision) return { kind: 'outdated' }
  return { ...judgeEntry(entry, now), ...(revision !== undefined && { revision }) }
}

function judgeEntry(entry: ConversationStatus, now: number): Exclude<Verdict, { kind: 'outdated' }> {
  const unknown = (detail: string) => ({ kind: 'unknown', detail }) as const
  const harness = entry.active_harness ?? null
  if (entry.has_conflicting_listeners === true) return unknown('Conflicting listeners.')
  if ((isIdle(entry) && harness === null) || onlyBackgroundWork(entry)) return unknown(IDLE)
  if (!isFreshTime(entry.last_activity_at, now)) {
    return unknown('Runtime ownership evidence is stale or has no valid activity timestamp.')
  }
  if (harness === null) return unknown('No active harness.')
  if (!isRecord(harness)) return { kind: 'blocked', detail: 'Malformed active harness.' }
  const { connection_id: connectionId, device_id: deviceId }: Harness = harness
  if (!isText(connectionId)) return unknown('No listener connection identity.')
  const shownName = harnessName(entry)
  const observed: ExecutionObservation = {
    kind: isSandbox(entry) ? 'cloud' : 'computer',
    connectionId,
    ...(isText(deviceId) && { deviceId }),
    ...(shownName && { name: shownName }),
    observedAt: now,
  }
  return { kind: 'confirmed', observed }
}
