// On Ruror Oviva a conversation may belong to another computer. Before a reply starts, the conversation has to be free or
// belong to the place that is to run it, or the person has to have said so. All of it is asked again several times on the
// way to the send, since somebody else may take the conversation while a place is made ready.

import { mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import type { ConversationSummary } from '../../../bridge/records/chat.ts'
import type { ExecutionState } from '../../../bridge/records/execution.ts'
import { accountCheck, currentAccount } from '../../execution/account.ts'
import {
  type PreparedExecution,
  prepareCloudExecution,
  prepareDesktopListenerExecution,
  prepareRemoteExecution,
} from '../../execution/computers/prepared-execution.ts'
import { closeClient } from '../../execution/computers/registry.ts'
import type { Execution } from '../../execution/execution.ts'
import type { RuntimeStatusReply } from '../../execution/owner/owner-evidence.ts'
import { followsUnplaced, lastReplyCovers, wasTakenFrom } from '../../execution/owner/owner-routing.ts'
import { admissionOwnerForSend } from '../../execution/owner/ownership.ts'
import { throwIfStopped } from '../../execution/stop-reason.ts'
import type { Live } from '../../live/live.ts'
import type { Turn } from '../../live/turn.ts'
import type { MessageRoad } from '../message-road.ts'
import { HISTORY_READ_ONLY } from '../writable.ts'
import { destinationRequired } from './not-submitted.ts'

const CHOOSE_PLACE =
  "Choose this conversation's next destination explicitly before sending. Ownership is not consent to change destination; nothing was enqueued or started."
const OTHERS =
  'This conversation belongs to another runtime. Select its destination again explicitly before sending; opening the app does not move it.'
const SEEN_IN_CLOUD =
  'This conversation was observed in Cloud. Choose its destination explicitly before sending another message.'
const OWNER_CHANGED = 'Execution ownership changed before sending. Select the destination again; nothing was replayed.'
const ACCOUNT_CHANGED = 'Account changed before execution admission.'

/** As `accountCheck`, for a send: one that begins without a connection makes it on its way. */
function sendingAccountCheck(live: Live): () => boolean {
  const isUnchanged = accountCheck(live)
  if (live.connection.cloudLink) return isUnchanged
  const account = currentAccount(live)
  return () => currentAccount(live) === account
}

/** Fails once the send was stopped or the account is no longer the one of this moment. */
export function sourceCheck(live: Live, signal: AbortSignal): () => void {
  const isSameAccount = sendingAccountCheck(live)
  return () => {
    throwIfStopped(signal)
    if (!isSameAccount()) throw new Error(ACCOUNT_CHANGED)
  }
}

export function assertMayWriteTo(road: MessageRoad, conversation: ConversationSummary, agentId: string): void {
  const { live, fences } = road
  if (conversation.agentId !== agentId) throw new Error('This chat belongs to another companion. Nothing was sent.')
  const isRecorded =
    mainChatAgent(conversation.id) === null && live.higherRooms.isRecordedHistoryVolume(conversation.id)
  if (conversation.history || isRecorded) throw new Error(HISTORY_READ_ONLY)
  fences.assertRecoveryAdmission(agentId)
}

export interface Admission {
  /** The place of the reply when it isn't this application. Its client is the caller's to close. */
  runner: PreparedExecution | null
  /** Repeated just before the message leaves. */
  validate: Turn['validateExecutionSource']
}

/** Settles where the reply runs, or refuses it. "follow": no reply starts; the message goes to whoever has the chat. */
export async function admit(
  execution: Execution,
  chatId: string,
  isNewChat: boolean,
  signal: AbortSignal,
  justRead?: RuntimeStatusReply,
): Promise<Admission | 'follow'> {
  const { live, states } = execution
  const checkSource = sourceCheck(live, signal)
  const stateNow = () => states.getExecutionState(chatId)
  // Fresh evidence may end a hold that an earlier reply has left.
  if (stateNow().status === 'blocked') await execution.getConversationExecution(chatId)
  throwIfStopped(signal)
  const { status, detail } = stateNow()
  if (status === 'blocked') throw new Error(detail ?? 'Execution ownership is uncertain. Nothing was sent.')

  const isOnCloud = live.connection.cloudLink !== null
  const askOwner = async (known?: RuntimeStatusReply) =>
    isOnCloud ? admissionOwnerForSend(live, chatId, signal, known) : null
  const needsConsent = isOnCloud && !isNewChat
  const owner = needsConsent ? await askOwner(justRead) : null
  const state = stateNow()
  // The chat was last seen in a sandbox, and without the account nobody can tell whether it still is.
  if (
    !needsConsent &&
    state.observed?.kind === 'cloud' &&
    state.selected.kind === 'default' &&
    !states.executionTarget()
  ) {
    throw destinationRequired(SEEN_IN_CLOUD)
  }
  const isAgreed = !needsConsent || hasConsent(execution, state, owner)
  // A computer has a new connection after each of its starts. So the owner may be the chosen computer all the same, which
  // shows when its present connection is looked up below.
  const mayBeChosenPlace = state.provenance === 'selected' && state.selectedConnectionId !== undefined
  if (!isAgreed && !mayBeChosenPlace) {
    if (followsUnplaced(execution, state, owner)) return 'follow'
    throw destinationRequired(CHOOSE_PLACE)
  }

  const runner = await preparePlace(execution, state, owner, signal)
  try {
    checkSource()
    if (!isAgreed && runner?.connectionId !== owner) throw destinationRequired(CHOOSE_PLACE)
    /** Whether somebody has it whom the person didn't choose. `reported` is the connection that the session names. */
    const belongsToOthers = (now: string | null, reported?: string) => {
      // The service may still name the connection that the chosen computer had at the last reply.
      const own = runner
        ? [runner.connectionId ?? reported, state.selectedConnectionId]
        : [stateNow().desktopConnectionId, reported]
      return now !== null && now !== state.moveFrom?.connectionId && !own.includes(now)
    }
    // Preparing another place takes time, so the owner is asked again; else the answer from above still holds.
    if (belongsToOthers(runner || !needsConsent ? await askOwner() : owner)) throw new Error(OTHERS)
    const validate = async (reported?: string) => {
      checkSource()
      await runner?.validateSource()
      const now = await askOwner()
      checkSource()
      if (belongsToOthers(now, reported)) throw new Error(OWNER_CHANGED)
    }
    return { runner, validate }
  } catch (failure) {
    closeClient(runner?.client)
    throw failure
  }
}

/** Whether something that the person did covers the conversation's present owner. */
function hasConsent({ states }: Execution, state: ExecutionState, owner: string | null): boolean {
  const isFreeHere =
    owner === null && !state.pendingDelivery && states.conversationTarget(state.conversationId).kind === 'desktop'
  return wasTakenFrom(state, owner) || lastReplyCovers(state, owner) || isFreeHere
}

/** Null for this application's own runtime. A place that is away is never replaced by another. */
async function preparePlace(
  execution: Execution,
  { conversationId, status, observed, selectedConnectionId }: ExecutionState,
  owner: string | null,
  signal: AbortSignal,
): Promise<PreparedExecution | null> {
  const { live, states } = execution
  const target = states.conversationTarget(conversationId)
  switch (target.kind) {
    case 'computer':
      return prepareRemoteExecution(live, signal, target)
    case 'desktop-listener':
      return prepareDesktopListenerExecution(execution, signal)
    case 'cloud': {
      const seen = status === 'confirmed' && observed?.kind === 'cloud' ? observed.connectionId : undefined
      // The sandbox of the last reply still has the conversation for a while.
      return prepareCloudExecution(live, owner === selectedConnectionId ? owner : seen)
    }
    default:
      return null
  }
}
