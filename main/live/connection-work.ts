// What ends with a runtime or with the whole connection. All of it happens in one step of the event loop, so that
// nothing new begins in between.
import type { ChatRuntime } from './chat-runtime.ts'
import type { Turn } from './turn.ts'

/** Replies that run at other places go on. */
export function endWorkOfLostRuntime(live: ChatRuntime): void {
  live.cancelPreparingTurns()
  live.endConnectionLifetimes()
  for (const turn of [...live.turns.values()]) {
    if (turn.executionClient) continue
    // The person reads what happened even where they had asked for a stop.
    turn.stopped = false
    turn.finish('The Letta runtime restarted. Send your message again.')
  }
}

/** With a `reason`, the replies that this cuts off end with that sentence. */
export function endWorkOfConnection(live: ChatRuntime, reason?: string): void {
  for (const chatId of [...live.remoteHelperObservers.keys()]) live.stopRemoteHelperObserver(chatId)
  for (const { observer, controller } of live.destinationTurns.values()) {
    observer?.()
    controller.abort()
  }
  for (const turn of [...live.remoteHelperSessions]) turn.closeSession()
  live.cancelPreparingTurns()
  for (const turn of [...live.turns.values()]) endTurn(turn, reason)
  for (const stopWatching of live.helperWatches.values()) stopWatching()
  live.endConnectionLifetimes()
  for (const known of [
    live.destinationTurns,
    live.remoteHelperEvidence,
    live.helperWatches,
    live.conversations,
    live.admittedInputs,
    live.turnEndedAt,
    live.usageByConversation,
    live.lastReplies,
  ]) {
    known.clear()
  }
}

function endTurn(turn: Turn, reason: string | undefined): void {
  if (turn.handoffBlocked) {
    turn.detach()
    return
  }
  const cutOff = reason !== undefined && !turn.stopped && !turn.executionClient
  if (!cutOff) turn.stopped = true
  turn.finish(cutOff ? reason : undefined)
  turn.stopped = true
  turn.closeSession()
}
