import type { RuntimeScope } from '#letta-client'
import { isRecord } from '../../../ground/is-record.ts'
import { harnessConnection, isFreshTime, type RuntimeStatusReply, statusesOf } from '../owner/owner-evidence.ts'

export interface HelperOwnership {
  /** The connection that runs the chat now, and so can tell of its helpers. */
  owner: string | null
  /** How new the evidence is. */
  revision: number
}

/** Who runs a chat; null when the status is older than what was accepted last (-1 for nothing yet). */
export function helperOwnership(
  reply: unknown,
  scope: RuntimeScope,
  accepted: number,
  now: number,
): HelperOwnership | null {
  const nobody = { owner: null, revision: accepted }
  const status = isRecord(reply) ? (reply as RuntimeStatusReply) : null
  const [entry, ...others] = statusesOf(status, scope.conversation_id)
  if (status?.agent_id !== scope.agent_id || !entry || others.length > 0) return nobody

  const told = entry.revision ?? status.revision
  const revision = (told ?? accepted) as number
  if (!Number.isSafeInteger(revision) || revision < (told == null ? -1 : 0)) return nobody
  if (revision < accepted) return null
  const isClear = !entry.has_conflicting_listeners && isFreshTime(entry.last_activity_at, now)
  return { owner: isClear ? harnessConnection(entry) : null, revision }
}
