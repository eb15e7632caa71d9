// The helpers of a chat that another computer runs are watched there, unless a session of ours hears of them anyway.
import type { RuntimeScope } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { observeRemoteHelpers } from '../../live/helper-feed-relay.ts'
import type { RemoteHelperObserver } from '../../live/turn.ts'
import { accountCheck } from '../account.ts'
import type { ExecutionFacts } from '../execution-base.ts'

/** `owner` is the connection that was just seen to run the chat. */
export function steerHelperObserver(
  places: ExecutionFacts,
  chatId: string,
  scope: RuntimeScope,
  owner: string | null,
): void {
  const { live, states } = places
  const { remoteHelperObservers: observers, connection } = live
  const link = connection.cloudLink
  // Any one of these already brings the news: a turn with its own execution client, a destination
  // watch on this very owner, or a session kept for the chat.
  const isHeard =
    live.turns.get(chatId)?.executionClient !== undefined ||
    live.destinationWatch(chatId)?.connectionId === owner ||
    [...live.remoteHelperSessions].some(turn => turn.conversationId === chatId)
  const isWanted = link !== null && owner !== null && !owner.startsWith('app-server') && !isHeard
  const intentNow = () => live.helperObservationIntent(states.getExecutionState(chatId))

  const known = observers.get(chatId)
  // Only the intent is renewed here. Left as it was, it would no longer equal the live intent, and
  // current() would turn false for an observer that is still wanted.
  if (isWanted && known?.owner === owner) {
    known.intent = intentNow()
    return
  }
  live.stopRemoteHelperObserver(chatId)
  if (!isWanted) return

  const sameAccount = accountCheck(live)
  const observer: RemoteHelperObserver = { owner, intent: intentNow(), retired: false, close: () => {} }
  const isRegistered = () => observers.get(chatId) === observer
  // Registered before observing starts, so the callbacks below find their observer even if one
  // runs before observeRemoteHelpers returns. Until then close does nothing.
  observers.set(chatId, observer)
  try {
    observer.close = observeRemoteHelpers(
      live.helpers,
      {
        chatId,
        agentId: scope.agent_id,
        conversationId: scope.conversation_id,
        connectionId: owner,
        baseUrl: link.baseUrl,
        token: link.token(),
        current: () => sameAccount() && isRegistered() && !observer.retired && observer.intent === intentNow(),
        // Looser than current(): a changed intent or the retired flag doesn't matter here, but an
        // observer that was replaced in the map is refused.
        canRetire: () => sameAccount() && isRegistered(),
        // A late close of a replaced observer must not remove its successor.
        closed: () => isRegistered() && observers.delete(chatId),
      },
      live.clock,
    )
  } catch (error) {
    // Without this the failed observer would stay registered, and the next call for the same owner
    // would return early instead of trying again.
    live.stopRemoteHelperObserver(chatId)
    console.warn(`[helpers] ${chatId}: can't be watched where it runs: ${describeError(error)}`)
  }
}
