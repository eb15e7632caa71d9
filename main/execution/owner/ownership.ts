// Who has a conversation on Ruror Oviva at this moment: asked before and just before anything is sent there.

import { setTimeout as wait } from 'node:timers/promises'
import type { RuntimeScope } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import type { Live } from '../../live/live.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import { accountCheck, callService, isRefusal, servicePath } from '../account.ts'
import { stopReason } from '../stop-reason.ts'
import {
  harnessConnection,
  isApplication,
  isFreshSnapshot,
  isFreshTime,
  isQuiet,
  isUnowned,
  OLDEST_EVIDENCE_MS,
  onlyBackgroundWork,
  onOurClock,
  type RuntimeStatusReply,
  serviceAheadBy,
  soleStatus,
  statusesOf,
} from './owner-evidence.ts'

const ADMISSION_RETRY_MS = [600, 1500]
const JUST_FINISHED_MS = 20_000
const ADMISSION_RETRY_BUDGET_MS = 8000

/** Who has the conversation isn't settled for now; asking again later may help. */
export class AdmissionUnsettled extends Refusal {
  constructor(message: string, options?: ErrorOptions) {
    super(message, { ...options, reason: 'retry-later' })
  }
}

/** How the backend names the chat. */
export async function executionScope(live: Live, chatId: string): Promise<RuntimeScope> {
  const known = live.agentIdFor(chatId)
  if (known) return runtimeScope(chatId, known)
  const client = await live.connection.ensureClient()
  const { id, agent_id } = await client.conversations.retrieve(chatId)
  if (id !== chatId) throw new Error('Letta returned a different conversation.')
  return runtimeScope(chatId, agent_id ?? '')
}

/** With its times as this computer's clock has them, which may be minutes off. */
export async function readRuntimeStatus(link: CloudLink, scope: RuntimeScope): Promise<RuntimeStatusReply> {
  const path = servicePath`/v1/agents/${scope.agent_id}/runtime-status`
  let aheadMs = 0
  const timed: typeof fetch = async (...request) => {
    const asked = Date.now()
    const response = await fetch(...request)
    aheadMs = serviceAheadBy(response.headers, asked, Date.now())
    return response
  }
  const call = { query: { conversation_ids: scope.conversation_id } }
  return onOurClock(await callService<RuntimeStatusReply>(link, 'GET', path, call, timed), aheadMs)
}

/** Refused for a reason that the person has to mend, so that asking again is no use. */
export const statusReadNeedsThePerson = isRefusal

/**
 * Whether somebody else works in the conversation, by its status, or has done so until a moment ago. What runs here has its
 * own queue, unless the message is for another computer (`leaves`). `takenFrom` is the connection from which the person has
 * called the idle conversation away.
 */
export async function isBusyElsewhere(
  live: Live,
  reply: RuntimeStatusReply,
  scope: RuntimeScope,
  { takenFrom, leaves }: { takenFrom?: string | null | undefined; leaves?: boolean } = {},
): Promise<boolean> {
  const [entry] = statusesOf(reply, scope.conversation_id)
  if (!entry || onlyBackgroundWork(entry)) return false
  const owner = harnessConnection(entry)
  const isHere = owner !== null && (await live.running.isHere(owner))
  if (isHere && !leaves) return false
  if (!isHere && isApplication(owner) && owner !== takenFrom) return true
  const { state, active_run_ids: runs } = entry
  return state !== 'IDLE' || (Array.isArray(runs) && runs.length > 0)
}

/** Who has a conversation. */
export interface Owner {
  connectionId: string
  /** It is this application's own runtime. */
  isHere: boolean
  /** Nothing runs: the conversation is only held. */
  isIdle: boolean
}

/** The connection of somebody else that has the chat's conversation; null when nobody else has it. */
export async function admissionOwner(live: Live, chatId: string, known?: RuntimeStatusReply): Promise<string | null> {
  const owner = await readOwner(live, chatId, known)
  return owner && !owner.isHere ? owner.connectionId : null
}

/** Null when the conversation is idle and nobody's. `known` is a status that was read just now. */
export async function readOwner(live: Live, chatId: string, known?: RuntimeStatusReply): Promise<Owner | null> {
  const link = live.connection.cloudLink
  const isSameAccount = accountCheck(live)
  if (!link) throw new Error('Cloud ownership cannot be checked.')
  const scope = await executionScope(live, chatId)
  const reading = known ? Promise.resolve(known) : readRuntimeStatus(link, scope)
  const reply = await reading.catch(failure => {
    if (statusReadNeedsThePerson(failure) || !isSameAccount()) throw failure
    throw new AdmissionUnsettled(describeError(failure), { cause: failure })
  })
  if (!isSameAccount()) throw new Error('Cannot verify execution ownership; nothing was sent.')
  const owner = ownerIn(reply, scope, live.clock.now())
  return owner && { ...owner, isHere: await live.running.isHere(owner.connectionId) }
}

function ownerIn(reply: RuntimeStatusReply | null, scope: RuntimeScope, now: number): Omit<Owner, 'isHere'> | null {
  if (reply?.agent_id !== scope.agent_id || !Array.isArray(reply.statuses)) {
    throw new AdmissionUnsettled('Cannot verify execution ownership; nothing was sent.')
  }
  const entry = soleStatus(reply, scope)
  if (!entry || !isFreshSnapshot(reply, now, OLDEST_EVIDENCE_MS)) {
    throw new AdmissionUnsettled('Execution ownership is missing, conflicting or stale; nothing was sent.')
  }
  if (isUnowned(entry)) return null
  if (!isFreshTime(reply.snapshot_at ?? entry.last_activity_at, now)) {
    throw new AdmissionUnsettled('Execution ownership is stale; nothing was sent.')
  }
  const connectionId = harnessConnection(entry)
  if (connectionId === null) {
    throw new AdmissionUnsettled('Execution ownership has no verified listener identity; nothing was sent.')
  }
  return { connectionId, isIdle: isQuiet(entry) }
}

/** Asks again for a moment after a reply of this chat ended here: the service may still report that one. */
export async function admissionOwnerForSend(
  live: Live,
  chatId: string,
  signal: AbortSignal,
  known?: RuntimeStatusReply,
): Promise<string | null> {
  const { clock, turnEndedAt } = live
  const began = clock.now()
  for (let attempt = 0; ; attempt++) {
    try {
      return await admissionOwner(live, chatId, attempt === 0 ? known : undefined)
    } catch (failure) {
      const pause = ADMISSION_RETRY_MS[attempt]
      const now = clock.now()
      const justFinished = now - (turnEndedAt.get(chatId) ?? Number.NEGATIVE_INFINITY) < JUST_FINISHED_MS
      const mayAskAgain = failure instanceof AdmissionUnsettled && justFinished && pause !== undefined
      if (!mayAskAgain || now - began + pause > ADMISSION_RETRY_BUDGET_MS) throw failure
      await wait(pause, undefined, { signal }).catch(() => {
        throw stopReason(signal)
      })
    }
  }
}
