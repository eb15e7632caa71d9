import type { RuntimeScope } from '#letta-client'
import type { CloudLink } from '../../live/cloud-link.ts'
import { accountCheck } from '../account.ts'
import type { ExecutionFacts } from '../execution-base.ts'
import {
  COMPLETION_NOT_SAVED,
  deliveryDiagnosticDetail,
  hasEnded,
  observeEnqueuedTurn,
  sameDeliveryReceipt,
} from './observe-delivery.ts'

/**
 * Looks after an accepted message that nobody follows any more, as after a restart, and frees its chat when it has
 * ended. Gives what the person should know of it.
 */
export async function recoverDelivery(
  { live, states }: ExecutionFacts,
  link: CloudLink,
  chatId: string,
  scope: RuntimeScope,
): Promise<string | undefined> {
  const { pendingDelivery: held, revision } = states.getExecutionState(chatId)
  if (!held?.superRunId || live.destinationTurns.has(chatId)) return undefined
  if (held.agentId !== scope.agent_id || held.conversationId !== scope.conversation_id) return undefined
  const sameAccount = accountCheck(live)
  const observation = await observeEnqueuedTurn(link, held)
  if (!sameAccount()) throw new Error('Connection changed during delivery recovery.')
  const state = states.getExecutionState(chatId)
  if (state.revision !== revision || !sameDeliveryReceipt(state.pendingDelivery, held)) return undefined
  try {
    if (hasEnded(observation)) states.completeExecutionDelivery(chatId)
    return deliveryDiagnosticDetail(observation)
  } catch {
    return COMPLETION_NOT_SAVED
  }
}
