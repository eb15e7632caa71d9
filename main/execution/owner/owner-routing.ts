// Where a chat's next message goes. On Ruror Oviva one connection at a time has a conversation: its owner. That a chat is
// open here must not take it away from another computer, which may be in the middle of something. So a message starts a
// reply here only when nobody has the conversation, or when something that the person did covers its owner.
import type { RuntimeScope } from '#letta-client'
import type { ExecutionState, ExecutionView } from '../../../bridge/records/execution.ts'
import type { ExecutionFacts } from '../execution-base.ts'
import {
  harnessConnection,
  IDLE,
  isApplication,
  isSandbox,
  type RuntimeStatusReply,
  soleStatus,
} from './owner-evidence.ts'

/**
 * Adds who the chat's next message goes to; `currentOwner` is the connection that has the conversation now. This
 * application's own runtime counts as nobody, since what it has is here, and so does another application's: the message
 * waits until that one has let go.
 */
export function withOwnerRouting(
  execution: ExecutionFacts,
  state: ExecutionState,
  currentOwner: string | null = state.status === 'confirmed' ? (state.observed?.connectionId ?? null) : null,
): ExecutionView {
  const { live, states } = execution
  const { conversationId: chatId, status, provenance, detail } = state
  const other = states.isHere(currentOwner) || isApplication(currentOwner) ? null : currentOwner
  const owner = status === 'confirmed' ? other : null
  // "Unknown" also stands for a chat that is known to be idle; its detail tells the two apart.
  const isUncertain = status === 'blocked' || (status === 'unknown' && detail !== undefined && detail !== IDLE)

  const isPlaced = wasTakenFrom(state, other) || (!isUncertain && lastReplyCovers(state, owner))
  const isFreeHere = !isUncertain && owner === null && states.conversationTarget(chatId).kind === 'desktop'
  const isToldToFollow = state.selected.kind === 'follow-owner' && provenance === 'owner'
  const followsByItself = !isUncertain && !isPlaced && followsUnplaced(execution, state, owner)
  const isPending = state.pendingDelivery !== undefined
  const isSettled = isPlaced || isFreeHere || isToldToFollow || followsByItself || isPending
  return {
    ...state,
    requiresDestination: live.connection.cloudLink !== null && !isSettled && !hasAcceptedDesktopTurn(execution, state),
    followsOwner: live.destinationTurns.has(chatId) || isPending || isToldToFollow || followsByItself,
  }
}

/** The person chose the chat's place while this very owner had the conversation; null when nobody had. */
export const wasTakenFrom = ({ moveFrom }: ExecutionState, owner: string | null): boolean =>
  moveFrom !== undefined && moveFrom.connectionId === owner

/** The chat's last message left from here, and since then nobody else has taken the conversation. */
export function lastReplyCovers(state: ExecutionState, owner: string | null): boolean {
  const { provenance, desktopConnectionId, selectedConnectionId } = state
  if (provenance === 'desktop') return owner === null || owner === desktopConnectionId
  return (
    provenance === 'selected' &&
    selectedConnectionId !== undefined &&
    (owner === null || owner === selectedConnectionId)
  )
}

/** The chat was never given a place, and a registered computer runs its conversation: its messages go there. */
export function followsUnplaced({ states }: ExecutionFacts, state: ExecutionState, owner: string | null): boolean {
  return (
    owner?.startsWith('conn-') === true &&
    state.selected.kind === 'default' &&
    !state.pendingDelivery &&
    state.status !== 'blocked' &&
    states.conversationTarget(state.conversationId).kind === 'desktop'
  )
}

/**
 * Whether the reply that runs here still counts as the conversation's owner. The service learns of a reply a little late,
 * and can't always be asked; without this the chat would demand a choice of place in the middle of its own reply.
 */
function hasAcceptedDesktopTurn({ live, states }: ExecutionFacts, state: ExecutionState): boolean {
  const { connection, control, settings } = live
  const turn = live.turns.get(state.conversationId)
  const accepted = turn?.desktopAcceptance
  if (!accepted) return false
  const stillHolds =
    state.status !== 'blocked' &&
    !state.pendingDelivery &&
    accepted.account === settings.getSettings().connectionRevision &&
    accepted.agentId === live.agentIdFor(state.conversationId) &&
    accepted.link === connection.cloudLink &&
    accepted.server === connection.server &&
    accepted.generation === control.controlGeneration()
  if (!stillHolds) {
    turn.desktopAcceptance = undefined
    return false
  }
  const { executionClient, finished, stopped, sessionClosed, handoffBlocked, submissionUnknown } = turn
  const isOver =
    finished || stopped || sessionClosed || handoffBlocked || submissionUnknown || turn.nativeTeleportPending
  const { observed } = state
  return (
    !executionClient &&
    !isOver &&
    state.provenance === 'desktop' &&
    state.desktopConnectionId === accepted.connectionId &&
    states.conversationTarget(state.conversationId).kind === 'desktop' &&
    (observed === null || (observed.kind !== 'cloud' && observed.connectionId === accepted.connectionId)) &&
    connection.getConnection().status === 'ready'
  )
}

/** Forgets that a reply was accepted here when the service says otherwise. */
export function reconcileDesktopAcceptance(
  { live, states }: ExecutionFacts,
  chatId: string,
  reply: RuntimeStatusReply,
  scope: RuntimeScope,
): void {
  const turn = live.turns.get(chatId)
  if (!turn?.desktopAcceptance) return
  const entry = soleStatus(reply, scope)
  const isConfirmed =
    entry !== null &&
    states.getExecutionState(chatId).status !== 'blocked' &&
    harnessConnection(entry) === turn.desktopAcceptance.connectionId &&
    !isSandbox(entry)
  if (!isConfirmed) turn.desktopAcceptance = undefined
}
