// Ruror Oviva calls the move of a running conversation a teleport, and gives a receipt for it.
import { z } from 'zod'
import type { RuntimeScope } from '#letta-client'
import { isRecord } from '../../../ground/is-record.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import { callService, isRefusal, servicePath } from '../account.ts'
import { nonBlank } from '../stored-states.ts'
import type { MovePhase } from './move-phases.ts'

const identity = z.object({
  id: nonBlank,
  agentId: nonBlank,
  conversationId: nonBlank,
  sourceConnectionId: nonBlank,
  targetConnectionId: nonBlank,
  targetDeviceId: nonBlank,
  targetConnectionName: nonBlank,
})
/**
 * Taken from the schema, so a field added to `identity` is compared in `readNativeTeleportStatus`
 * as well.
 */
const identityKeys = identity.keyof().options

/**
 * An unknown status or a missing `error` makes the whole receipt invalid, though `error` may be
 * null. A malformed `createdAt` only becomes undefined.
 */
const receipt = identity.extend({
  status: z.enum(['waiting_for_source', 'starting_destination', 'completed', 'failed']),
  error: z.string().nullable(),
  createdAt: z.number().optional().catch(undefined),
})

type TeleportIdentity = z.output<typeof identity>
export type TeleportReceipt = z.output<typeof receipt>

type TeleportOutcome =
  | { outcome: 'accepted'; receipt: TeleportReceipt }
  /** "unknown": the move may have begun all the same. */
  | { outcome: 'refused' | 'unknown'; reason: string }

/**
 * A completed receipt maps to "connecting" and not to an end state: the move has landed, but
 * approvals and Stop at the destination still have to be taken over.
 */
export const PHASE_FOR_STATUS: Record<TeleportReceipt['status'], MovePhase> = {
  waiting_for_source: 'waiting-source',
  starting_destination: 'starting',
  completed: 'connecting',
  failed: 'failed',
}

/** A repeated `idempotencyKey` starts no second move. */
export async function requestNativeTeleport(
  link: CloudLink,
  scope: RuntimeScope,
  body: { targetConnectionId: string; idempotencyKey: string },
): Promise<TeleportOutcome> {
  try {
    const path = servicePath`/v1/environments/runtimes/${scope.agent_id}/${scope.conversation_id}/teleport`
    const found = receiptFor(await callService(link, 'POST', path, { body }), scope)
    // A receipt for another target doesn't prove this request. The call did come back, though, so
    // the outcome is "unknown" and not "refused": a move may be under way.
    if (found?.targetConnectionId === body.targetConnectionId) return { outcome: 'accepted', receipt: found }
    return { outcome: 'unknown', reason: 'Letta accepted the move but its reply could not be read.' }
  } catch (failure) {
    const reason = failure instanceof Error ? failure.message.trim() : ''
    // Only a failure that `isRefusal` recognises counts as a no. Anything else, such as a lost
    // connection, leaves open whether the request arrived. `||` also replaces a message that is
    // blank after trimming.
    if (isRefusal(failure)) return { outcome: 'refused', reason: reason || 'Letta refused the move.' }
    return { outcome: 'unknown', reason: reason || 'The move request did not come back.' }
  }
}

/** The receipt of this very move as it stands now; null when it can't be read. */
export async function readNativeTeleportStatus(
  link: CloudLink,
  accepted: TeleportIdentity,
): Promise<TeleportReceipt | null> {
  const { agentId, conversationId, id } = accepted
  const path = servicePath`/v1/environments/runtimes/${agentId}/${conversationId}/teleports/${id}`
  // A failed call becomes null, which the schema rejects, so a network failure and an unreadable
  // answer both end as null instead of throwing.
  const found = receipt.safeParse(await callService(link, 'GET', path).catch(() => null)).data
  // All six identity fields must equal those of the accepted receipt, so a reply about another
  // move of the same conversation isn't taken for this one.
  return found && identityKeys.every(key => found[key] === accepted[key]) ? found : null
}

/** The receipt that a tool's result is, or that a command printed. */
export function parseNativeTeleportReceipt(
  content: string,
  scope: RuntimeScope,
  sourceConnectionId?: string,
): TeleportReceipt | null {
  // Every result of every tool passes here.
  if (!content.includes('targetConnectionId')) return null
  // Covers both parses below: text that merely mentions the field name and isn't JSON ends as
  // null.
  try {
    const result: unknown = JSON.parse(content)
    // A command's result such as {"stdout":"{…}"} is parsed a second time to reach the receipt.
    // Any other JSON is tried as the receipt itself.
    const found = receiptFor(
      isRecord(result) && typeof result.stdout === 'string' ? JSON.parse(result.stdout) : result,
      scope,
    )
    // Without a `sourceConnectionId` this check is skipped, and agent and conversation alone have
    // to match.
    return sourceConnectionId && found?.sourceConnectionId !== sourceConnectionId ? null : found
  } catch {
    return null
  }
}

/**
 * `safeParse` doesn't throw; on a mismatch `data` is undefined, which gives null here.
 */
function receiptFor(value: unknown, scope: RuntimeScope): TeleportReceipt | null {
  const found = receipt.safeParse(value).data
  return found?.agentId === scope.agent_id && found.conversationId === scope.conversation_id ? found : null
}
