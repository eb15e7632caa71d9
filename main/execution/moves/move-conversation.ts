// What the person chose in the menu: for a chat that nobody has, the place of its next replies; else a move.
import type { RuntimeScope } from '#letta-client'
import type { ExecutionTarget, MoveState } from '../../../bridge/records/execution.ts'
import type { ExecutionPlace, MoveReply } from '../../../bridge/requests/execution.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import { accountCheck } from '../account.ts'
import type { Execution } from '../execution.ts'
import { readOwner } from '../owner/ownership.ts'
import { channelEvidence, refusalFromRoutes } from '../places/channel-routes.ts'
import type { ChoiceOptions } from '../places/choose-place.ts'
import { channelScope, listPlaces } from '../places/place-facts.ts'
import { placeDeviceId } from '../places/place-ids.ts'
import { NEEDS_CLOUD } from '../places/place-list.ts'
import { CONNECTION_CHANGED, resolvePlace } from '../places/resolve-place.ts'
import { moveInFlight } from './move-phases.ts'
import type { MoveRecord } from './move-records.ts'
import { PHASE_FOR_STATUS, requestNativeTeleport } from './teleports.ts'

/**
 * Reads the owner and the places anew, then either stores a target for the chat or hands over to
 * startMove. Reasons for refusing are thrown, so a returned reply means the choice was taken up.
 */
export async function moveConversation(execution: Execution, chatId: string, placeId: string): Promise<MoveReply> {
  const { live, states } = execution
  if (states.getExecutionState(chatId).pendingDelivery) {
    throw new Error(
      'Delivery is unresolved. Reconcile the retained input IDs in Letta before changing where this chat runs; choosing a place cannot acknowledge or replay it.',
    )
  }
  // Taken before the first wait, so that a change of connection during readOwner or listPlaces is
  // noticed below.
  const sameAccount = accountCheck(live)
  const owner = await readOwner(live, chatId)
  // What the menu showed may be long out of date.
  const place = (await listPlaces(execution, chatId, owner)).find(({ id }) => id === placeId)
  // Comes before the check for a missing place, since a changed connection may be why the place is
  // missing, and choosing again would be the wrong advice.
  if (!sameAccount()) throw new Error(CONNECTION_CHANGED)
  if (!place) throw new Error('That place is no longer available. Refresh and choose again.')
  if (place.moveBlocked) throw new Error(place.moveBlocked)

  const choose = async (target: ExecutionTarget, options?: ChoiceOptions): Promise<MoveReply> => ({
    kind: 'destination',
    execution: await execution.setConversationExecution(chatId, target, options),
  })
  if (place.kind === 'follow') return choose({ kind: 'follow-owner' })
  if (place.kind === 'app') return choose({ kind: 'desktop' })
  // An owner that is here and idle counts as none, so a target is enough. An owner elsewhere needs
  // a move even when idle, and so does one here that is busy.
  if (owner && !(owner.isHere && owner.isIdle))
    return { kind: 'moved', move: await startMove(execution, chatId, place) }
  // The owner read above may be out of date by the time the target is stored, so the conditions
  // are passed along with it.
  return choose(placeTarget(place), { requireUnowned: true, assertStillValid: () => assertNoRoutes(execution, chatId) })
}

/**
 * The follow and app places were dealt with by the caller, so whatever is neither this PC nor the
 * cloud is taken for a computer.
 */
function placeTarget({ id, kind, name }: ExecutionPlace): ExecutionTarget {
  if (kind === 'this-pc') return { kind: 'desktop-listener' }
  return kind === 'cloud' ? { kind } : { kind: 'computer', deviceId: placeDeviceId(id), name }
}

async function assertNoRoutes(execution: Execution, chatId: string): Promise<void> {
  const scope = channelScope(execution.live, chatId)
  const routes = scope && (await channelEvidence(execution, scope.agent_id))
  // Not knowing the routes is treated as a refusal, not as having none.
  if (!routes) throw new Error("Cannot verify this chat's channel routes.")
  const refusal = refusalFromRoutes(routes, scope, chatId)
  if (refusal) throw new Error(refusal)
}

async function startMove(execution: Execution, chatId: string, place: ExecutionPlace): Promise<MoveState> {
  const { live, moves } = execution
  const link = live.connection.cloudLink
  const scope = channelScope(live, chatId)
  if (!scope) throw new Error('This conversation has no identity in Letta yet, so there is nothing to move.')
  if (!link) throw new Error(NEEDS_CLOUD)
  // Asked for again, a move keeps its key, its target and its lease.
  const move = moves.records.moveUnderWay(chatId, place.id) ?? (await recordMove(execution, link, chatId, place, scope))
  // Published before the request, so the move can be seen while the service has yet to answer.
  moves.publish(chatId)

  const { targetConnectionId, idempotencyKey } = move
  // The companion's own move was never ours to ask for.
  if (move.initiatedBy === 'tallowmere' && moveInFlight(move.phase)) {
    const answer = await requestNativeTeleport(link, scope, { targetConnectionId, idempotencyKey })
    // Records are replaced, so the one in hand still shows the phase from before the request. If
    // the latest is gone, the lease is released here before the error is thrown.
    const latest = moves.latestOf(move)
    if (!latest) {
      moves.releaseLease(move)
      throw new Error("Tallowmere's connection to Letta changed while this conversation was moving. Check it in Letta.")
    }
    // A move asked for again may have been followed further meanwhile. Once it is connecting, say,
    // a slower answer must not set it back.
    if (moveInFlight(latest.phase)) takeAnswer(execution, latest, answer)
  }
  return moves.current(chatId)!
}

/**
 * Turns the place into a connection and writes the record of a new move. The lease from
 * resolvePlace belongs to this method until holdLease takes it; a changed connection, a move found
 * under way or a failed save leaves the flag false, and the lease is released at the end.
 */
async function recordMove(
  execution: Execution,
  link: CloudLink,
  chatId: string,
  place: ExecutionPlace,
  scope: RuntimeScope,
): Promise<MoveRecord> {
  const { live, moves } = execution
  const sameAccount = accountCheck(live)
  const { connectionId, deviceId, name, release } = await resolvePlace(execution, link, place, scope)
  let isLeaseHeld = false
  try {
    if (!sameAccount()) throw new Error(CONNECTION_CHANGED)
    // A sandbox takes its time, and a second request may have come first.
    const underWay = moves.records.moveUnderWay(chatId, place.id)
    if (underWay) return underWay
    const target = { placeId: place.id, placeName: name, targetConnectionId: connectionId, targetDeviceId: deviceId }
    // Nothing is awaited between the look for a move under way and this save, so two requests
    // can't both begin one.
    const move = moves.records.beginMove(chatId, scope, target)
    if (release) moves.holdLease(move, release)
    isLeaseHeld = true
    return move
  } finally {
    if (!isLeaseHeld) release?.()
  }
}

function takeAnswer(
  { moves }: Execution,
  move: MoveRecord,
  answer: Awaited<ReturnType<typeof requestNativeTeleport>>,
): void {
  if (answer.outcome === 'refused') {
    // Recorded before the throw: a failed move is settled, so it doesn't stand in the way of the
    // next one.
    moves.advance(move, { phase: 'failed', error: answer.reason })
    throw new Error(answer.reason)
  }
  if (answer.outcome === 'accepted') {
    const { id: teleportId, status, sourceConnectionId, targetConnectionName: placeName, error } = answer.receipt
    moves.advance(move, { phase: PHASE_FOR_STATUS[status], teleportId, sourceConnectionId, placeName, error })
  } else {
    // No clear answer doesn't mean no move. This phase still counts as in flight, so another place
    // is refused until the outcome is known.
    moves.advance(move, { phase: 'unconfirmed', error: answer.reason })
  }
  // An accepted receipt may itself report failure, so the phase is read back from the record. An
  // unconfirmed move is watched too.
  if (moves.latestOf(move)?.phase !== 'failed') moves.watchMove(move)
}
