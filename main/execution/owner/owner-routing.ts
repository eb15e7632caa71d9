// Whether a chat's next message may start a reply here, or the person has to choose a place first.
import type { ExecutionState, ExecutionView } from '../../../bridge/records/execution.ts'
import type { Live } from '../../live/live.ts'
import { isRecord } from '../../system/is-record.ts'
import type { ExecutionStates } from '../execution-states.ts'
import { harnessConnection, IDLE, type RuntimeStatusReply, statusesOf } from './owner-evidence.ts'

/** What the rules of this room look at. */
export interface Places {
  live: Live
  states: ExecutionStates
}

/** Adds who the chat's next message goes to; `currentOwner` is the connection that has the conversation now. */
export function withOwnerRouting(
  places: Places,
  state: ExecutionState,
  currentOwner: string | null = state.status === 'confirmed' ? (state.observed?.connectionId ?? null) : null,
): ExecutionView {
  const { live, states } = places
  const { conversationId: chatId, status, provenance, moveFrom, selectedConnectionId } = state
  const owner = status === 'confirmed' ? currentOwner : null
  const uncertain =
    status === 'blocked' || (status === 'unknown' && state.detail !== undefined && state.detail !== IDLE)
  const isFree = (own: string | undefined) => !uncertain && (owner === null || owner === own)

  const explicitMove = moveFrom !== undefined && moveFrom.connectionId === currentOwner
  const localOwner = provenance === 'desktop' && isFree(state.desktopConnectionId)
  const selectedOwner = provenance === 'selected' && selectedConnectionId !== undefined && isFree(selectedConnectionId)
  const explicitFollow = state.selected.kind === 'follow-owner' && provenance === 'owner'
  const unownedHere = !uncertain && owner === null && states.conversationTarget(chatId).kind === 'desktop'
  const placed = localOwner || selectedOwner || explicitMove
  const unplacedFollow = !uncertain && !placed && followsUnplaced(places, state, owner)
  const isPending = state.pendingDelivery !== undefined
  const isSettled = placed || explicitFollow || unownedHere || unplacedFollow || isPending
  return {
    ...state,
    requiresDestination: live.connection.cloudLink !== null && !isSettled && !hasAcceptedDesktopTurn(places, state),
    followsOwner: live.destinationTurns.has(chatId) || isPending || explicitFollow || unplacedFollow,
  }
}

/** The chat was never given a place, and a registered computer runs its conversation: its messages go there. */
export function followsUnplaced({ states }: Places, state: ExecutionState, owner: string | null): boolean {
  return (
    owner?.startsWith('conn-') === true &&
    state.selected.kind === 'default' &&
    !state.pendingDelivery &&
    state.status !== 'blocked' &&
    states.conversationTarget(state.conversationId).kind === 'desktop'
  )
}

/** Whether the reply that runs here still counts as the conversation's owner. */
function hasAcceptedDesktopTurn({ live, states }: Places, state: ExecutionState): boolean {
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
  { live, states }: Places,
  chatId: string,
  reply: RuntimeStatusReply,
  scope: { agent_id: string; conversation_id: string },
): void {
  const turn = live.turns.get(chatId)
  if (!turn?.desktopAcceptance) return
  const [entry, ...others] = statusesOf(reply, scope.conversation_id)
  const harness = entry?.active_harness
  const confirmed =
    states.getExecutionState(chatId).status !== 'blocked' &&
    reply.agent_id === scope.agent_id &&
    entry !== undefined &&
    others.length === 0 &&
    entry.has_conflicting_listeners !== true &&
    harnessConnection(entry) === turn.desktopAcceptance.connectionId &&
    isRecord(harness) &&
    harness.managed_sandbox !== true &&
    harness.type !== 'managed_sandbox' &&
    harness.kind !== 'managed_sandbox'
  if (!confirmed) turn.desktopAcceptance = undefined
}
