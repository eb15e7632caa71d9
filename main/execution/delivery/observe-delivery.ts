// What became of a message that Ruror Oviva has accepted: its super-run, then that one's first run, then the reply.
import { z } from 'zod'
import type { PendingDelivery } from '../../../bridge/records/execution.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import { callService, servicePath } from '../account.ts'
import { assertDeliverable, belongingTo, DELIVERY_LIMIT_MS, deliveryId } from './enqueue.ts'

export const COMPLETION_NOT_SAVED =
  'The destination finished, but Tallowmere could not save its completion. This input stays held while saving is retried.'

/**
 * The stage tells how far the reading came. "unavailable" means that a call failed,
 * "invalid-evidence" that what was at hand didn't fit this delivery.
 */
interface Diagnostic {
  stage: 'super-run' | 'child-run' | 'reply'
  reason: 'not-terminal' | 'approval-required' | 'invalid-evidence' | 'unavailable'
}

export interface DeliveryObservation {
  /** "unknown": this reading failed, which says nothing of the message. */
  state: 'pending' | 'completed' | 'failed' | 'unknown'
  /**
   * Set when the state is "failed" or "unknown".
   */
  error?: string
  /**
   * Set for "pending" and "unknown", and for a completed run whose reply couldn't be read.
   */
  diagnostic?: Diagnostic
}

/**
 * Null or no time is fine, but text that isn't a date makes the whole record invalid.
 */
const time = z
  .string()
  .refine(text => !Number.isNaN(Date.parse(text)))
  .nullish()
const runStatus = z.enum(['created', 'running', 'completed', 'failed', 'pending', 'cancelled', 'expired'])
const textContent = z.union([z.string(), z.array(z.object({ type: z.literal('text'), text: z.string() }))])

/** Never fails. */
export async function observeEnqueuedTurn(
  link: CloudLink,
  delivery: PendingDelivery,
  signal?: AbortSignal,
): Promise<DeliveryObservation> {
  let stage: Diagnostic['stage'] = 'super-run'
  /** Why it is when something fails at this moment. */
  let reason: Diagnostic['reason'] = 'invalid-evidence'
  // Moves the shared `stage` and `reason` along: a failure during the call counts as
  // "unavailable", one while the caller parses the reply as "invalid-evidence".
  async function read(next: Diagnostic['stage'], path: string): Promise<unknown> {
    stage = next
    reason = 'unavailable'
    const reply = await callService(link, 'GET', path, { signal, timeoutMs: DELIVERY_LIMIT_MS })
    reason = 'invalid-evidence'
    return reply
  }
  try {
    assertDeliverable(link, delivery)
    return await follow(delivery, read)
  } catch {
    // The cast is needed because the compiler knows only the first values of both variables; it
    // doesn't see that `read` changes them.
    const diagnostic = { stage, reason } as Diagnostic
    // The run is complete, whatever is wrong with its messages.
    if (diagnostic.stage === 'reply') return { state: 'completed', diagnostic }
    return { state: 'unknown', error: `Delivery observation ${stage}: ${reason}`, diagnostic }
  }
}

async function follow(
  delivery: PendingDelivery,
  read: (stage: Diagnostic['stage'], path: string) => Promise<unknown>,
): Promise<DeliveryObservation> {
  const { agentId, conversationId, clientMessageId } = delivery
  const ours = belongingTo(delivery)
  // Without a usable super-run id this throws before any request, and the observation ends as
  // "unknown".
  const superRunId = deliveryId.parse(delivery.superRunId)
  const superRun = ours
    .extend({
      id: z.literal(superRunId),
      status: z.string().min(1),
      completed_at: time,
      cancelled_at: time,
      errored_at: time,
    })
    .parse(await read('super-run', servicePath`/v1/agents/${agentId}/super-runs/${superRunId}`))
  // Cancellation and errors are looked at before the status, so a super-run that says RUN but has
  // an `errored_at` is a failure and isn't waited for.
  if (superRun.cancelled_at || superRun.status === 'CAN') return { state: 'failed', error: 'Cloud delivery cancelled' }
  if (superRun.errored_at) return { state: 'failed', error: 'Cloud delivery failed' }
  if (superRun.status !== 'COM' && !superRun.completed_at) return pending('super-run', 'not-terminal')

  // At least one run is required, and the first is the one that is followed. An empty list ends as
  // "unknown", even when the status is COM.
  const [runId] = z.tuple([deliveryId], deliveryId).parse(superRun.run_ids)
  // Parsed loosely at first: `ours` accepts a missing conversation but not null, which a main
  // chat's run has.
  const found = z.looseObject({}).parse(await read('child-run', servicePath`/v1/runs/${runId}`))
  // The run of a main chat names no conversation.
  const isMain = found.conversation_id === null && superRun.conversation_id === 'default' && found.agent_id === agentId
  const run = ours
    .extend({ id: z.literal(runId), status: runStatus })
    .parse(isMain ? { ...found, conversation_id: conversationId } : found)
  const { loop_state, runtime_status } = superRun
  // The map may be missing, but one that is there must list our message under this run: { r:
  // ['other'] } fails for "mine".
  const namesMessage = z
    .object({ [runId]: z.array(deliveryId).refine(ids => ids.includes(clientMessageId)) })
    .optional()
  // The map can sit in any of these four places. Each one found has to agree; places that hold no
  // record are passed over.
  for (const record of [superRun, run, loop_state, isRecord(runtime_status) && runtime_status.loop_state]) {
    if (isRecord(record)) namesMessage.parse(record.client_message_ids_by_run_id)
  }
  if (['failed', 'cancelled', 'expired'].includes(run.status))
    return { state: 'failed', error: `Cloud run ${run.status}` }
  // Comes before the check of the status, because a run can be "completed" and still wait for an
  // approval.
  if (run.stop_reason === 'requires_approval') return pending('child-run', 'approval-required')
  if (run.status !== 'completed') return pending('child-run', 'not-terminal')

  // Only an assistant message needs readable text; other kinds may hold any content. A message
  // that names another run makes the reply invalid.
  const message = ours
    .extend({ run_id: z.literal(runId).optional(), message_type: z.string(), seq_id: z.number().optional() })
    .refine(
      ({ message_type, content }) => message_type !== 'assistant_message' || textContent.safeParse(content).success,
    )
  // The messages are checked and not returned. From this read on a failure still counts as
  // "completed", with a diagnostic.
  z.array(message).parse(await read('reply', servicePath`/v1/runs/${runId}/messages?limit=100`))
  return { state: 'completed' }
}

const pending = (stage: Diagnostic['stage'], reason: Diagnostic['reason']): DeliveryObservation => ({
  state: 'pending',
  diagnostic: { stage, reason },
})

/**
 * "unknown" is no end: a later reading may still find out what happened.
 */
export const hasEnded = ({ state }: DeliveryObservation) => state === 'completed' || state === 'failed'

/** For the person, while the message stays held. */
export function deliveryDiagnosticDetail({ state, diagnostic }: DeliveryObservation): string | undefined {
  if (!diagnostic) return undefined
  const prefix =
    state === 'completed'
      ? 'Delivery completed; optional reply unavailable'
      : 'Delivery remains held; checking exact completion'
  return `${prefix} (${diagnostic.stage}: ${diagnostic.reason}).`
}

const RECEIPT_FIELDS = ['agentId', 'conversationId', 'clientMessageId', 'superRunId', 'workflowId'] as const

/**
 * Two absent receipts are not the same, but a field that both lack counts as equal.
 */
export const sameDeliveryReceipt = (one: PendingDelivery | undefined, other: PendingDelivery | undefined) =>
  one !== undefined && other !== undefined && RECEIPT_FIELDS.every(field => one[field] === other[field])
