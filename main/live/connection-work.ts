// What ends with a runtime or with the whole connection. All of it happens in one step of the event loop, so that
// nothing new begins in between.
import type { LiveChats } from './live-chats.ts'
import type { RunningChats } from './running-chats.ts'
import type { Turn } from './turn.ts'

export type Work = LiveChats & { readonly running: Pick<RunningChats, 'leaveAll'> }

/** Replies that run at other places go on. */
export function endWorkOfLostRuntime(chats: Work): void {
  chats.cancelPreparingTurns()
  chats.endConnectionLifetimes()
  for (const turn of [...chats.turns.values()]) {
    if (turn.executionClient) continue
    // The person reads what happened even where they had asked for a stop.
    turn.stopped = false
    turn.finish('The Letta runtime restarted. Send your message again.')
  }
  chats.running.leaveAll('The Letta runtime restarted, so this reply was cut off.')
}

/** Replies go on at the person's own server, and are found again with it. */
export function leaveWorkAtServer(chats: Work): void {
  chats.cancelPreparingTurns()
  chats.endConnectionLifetimes()
  chats.running.leaveAll()
}

/** What other places run goes on there, unwatched. */
export function stopWatchingOtherPlaces(chats: Work): void {
  for (const chatId of [...chats.remoteHelperObservers.keys()]) chats.stopRemoteHelperObserver(chatId)
  for (const { observer, controller } of chats.destinationTurns.values()) {
    observer?.()
    controller.abort()
  }
  chats.destinationTurns.clear()
  chats.remoteHelperEvidence.clear()
}

/** With a `reason`, the replies that this cuts off end with that sentence. */
export function endWorkOfConnection(chats: Work, reason?: string): void {
  for (const turn of [...chats.remoteHelperSessions]) turn.closeSession()
  chats.cancelPreparingTurns()
  for (const turn of [...chats.turns.values()]) endTurn(turn, reason)
  chats.running.leaveAll(reason)
  for (const stopWatching of chats.helperWatches.values()) stopWatching()
  chats.endConnectionLifetimes()
  for (const known of [
    chats.helperWatches,
    chats.conversations,
    chats.admittedInputs,
    chats.turnEndedAt,
    chats.usageByConversation,
    chats.lastReplies,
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
