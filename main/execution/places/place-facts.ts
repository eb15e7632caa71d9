// Everything that decides where a chat can go, read afresh.
import type { RuntimeScope } from '#letta-client'
import type { ExecutionObservation, ExecutionState } from '../../../bridge/records/execution.ts'
import type { ExecutionPlace } from '../../../bridge/requests/execution.ts'
import type { Live } from '../../live/live.ts'
import { runtimeScope } from '../../live/runtime-scope.ts'
import { listExecutionComputers } from '../computers/registry.ts'
import type { Execution } from '../execution.ts'
import { isApplication } from '../owner/owner-evidence.ts'
import { type Owner, readOwner } from '../owner/ownership.ts'
import { channelEvidence, refusalFromRoutes } from './channel-routes.ts'
import { executionPlaces, type PlaceFacts } from './place-list.ts'

/** Undefined when it couldn't be read. */
type OwnerRead = Owner | null | undefined

/** For the menu. What can't be read becomes a refusal or an absence, never a failure. */
export const listExecutionPlaces = (execution: Execution, chatId: string): Promise<ExecutionPlace[]> =>
  listPlaces(
    execution,
    chatId,
    readOwner(execution.live, chatId).catch(() => undefined),
  )

/**
 * Takes the owner as a value already read or as a promise. A promise that rejects fails the whole
 * list, so a caller who wants a menu regardless turns failure into undefined first, as
 * listExecutionPlaces does.
 */
export async function listPlaces(
  execution: Execution,
  chatId: string,
  ownerRead: OwnerRead | Promise<OwnerRead>,
): Promise<ExecutionPlace[]> {
  const { live, states } = execution
  // Both reads run side by side. A failed computer list becomes an empty one: the menu then lacks
  // other computers, and this one goes by its fallback name.
  const [owner, computers] = await Promise.all([ownerRead, listExecutionComputers(live).catch(() => [])])
  const scope = channelScope(live, chatId)
  // Without a scope there is no companion whose routes could be read, so the refusal stays null
  // and conversationIsNew becomes true below.
  const channelRefusal = scope && (await routesRefusal(execution, scope, chatId))
  const deviceId = execution.thisComputer()?.deviceId
  const listenerName = computers.find(computer => computer.deviceId === deviceId)?.name ?? 'This computer'
  // Read after the awaits, so that whatever was recorded of the chat while they ran is taken into
  // account.
  const state = states.getExecutionState(chatId)
  const running = freshlyRunning(state, owner)
  return executionPlaces({
    computers,
    listener: deviceId ? { deviceId, name: listenerName } : null,
    observedDeviceId: running?.deviceId ?? null,
    observedIsCloud: running?.kind === 'cloud',
    chosen: recordedChoice(state),
    backendIsCloud: live.settings.getConnectionConfig().backend === 'cloud',
    conversationIsNew: scope === null,
    channelRefusal,
    ownerState: ownerState(execution, chatId, owner),
    ownerTakesMessages: !isApplication(owner?.connectionId),
    heldHere: live.isHeld(chatId),
  })
}

/** How the service names the chat; null while its companion isn't known. */
export function channelScope(live: Live, chatId: string): RuntimeScope | null {
  const agentId = live.agentIdFor(chatId)
  return agentId ? runtimeScope(chatId, agentId) : null
}

async function routesRefusal(execution: Execution, scope: RuntimeScope, chatId: string): Promise<string | null> {
  const routes = await channelEvidence(execution, scope.agent_id)
  // Missing evidence isn't the same as having no routes: it blocks the move.
  if (!routes) return "Tallowmere couldn't verify this chat's channel routes. Check again before moving it."
  return refusalFromRoutes(routes, scope, chatId)
}

function ownerState({ live }: Execution, chatId: string, owner: OwnerRead): PlaceFacts['ownerState'] {
  // Undefined (unreadable) must be told apart from null (no owner) before the truthiness test
  // below, which treats both alike.
  if (owner === undefined) return 'unknown'
  if (owner && !owner.isHere) return owner.isIdle ? 'held' : 'elsewhere'
  // Reached with no owner or with one that is here. A running chat whose turn has an
  // executionClient counts as 'idle', not 'here'.
  return live.running.isRunning(chatId) && !live.turns.get(chatId)?.executionClient ? 'here' : 'idle'
}

function freshlyRunning({ observed, status }: ExecutionState, owner: OwnerRead): ExecutionObservation | null {
  // The application's own runtime has the device of this computer's listener, and is another place.
  if (isApplication(observed?.connectionId)) return null
  // With a readable owner, the observation counts only under the same connection: seen on 'conn-a'
  // but owned by 'conn-b' gives null. With an unreadable owner, a confirmed status has to do.
  const counts = owner === undefined ? status === 'confirmed' : observed?.connectionId === owner?.connectionId
  return counts ? observed : null
}

/** The place that the person chose, while that choice holds. */
function recordedChoice(state: ExecutionState): PlaceFacts['chosen'] {
  // A choice holds in three cases: following an owner with provenance 'owner', a move on record
  // (moveFrom), or a place other than the desktop that was selected and has a connection. A plain
  // 'desktop' without moveFrom therefore yields null, and no place is marked.
  const { selected, provenance, moveFrom, selectedConnectionId, pendingDelivery, status } = state
  if (pendingDelivery || status === 'blocked') return null
  if (selected.kind === 'follow-owner') return provenance === 'owner' ? selected : null
  const hasRunThere = selected.kind !== 'desktop' && provenance === 'selected' && selectedConnectionId
  return moveFrom || hasRunThere ? selected : null
}
