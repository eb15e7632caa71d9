import { stopSend } from '../../execution/stop-reason.ts'
import type { MessageRoad } from '../message-road.ts'
import { settleApprovals } from './live-transcript.ts'

const STOP_GRACE_MS = 5000

/** Ends what runs in a chat, or is about to. Completes once the runtime was asked, not when the reply has ended. */
export async function stopTurn({ live, execution }: MessageRoad, chatId: string): Promise<void> {
  const { clock, destinationTurns, intentionPreparations, preparingActivity, preparingTurns, turns } = live
  if (destinationTurns.has(chatId) || execution.states.getExecutionState(chatId).pendingDelivery) {
    throw new Error(
      'This input belongs to its current destination. Stop it in Letta; Tallowmere will not abort an old source or replay it.',
    )
  }
  const turn = turns.get(chatId)
  const preparation = preparingTurns.get(chatId)
  if (preparation) {
    stopSend(preparation)
    preparingTurns.delete(chatId)
    if (!turn || intentionPreparations.has(preparation)) {
      preparingActivity.delete(chatId)
      live.emit({ type: 'turn.finished', conversationId: chatId }, { quiet: true })
    }
  }
  if (!turn || turn.stopped) return
  if (turn.handoffBlocked) {
    throw new Error(
      'This turn may be continuing on another runtime. Tallowmere cannot stop it through the old source; use its current runtime.',
    )
  }
  turn.stopped = true
  settleApprovals(live, turn, 'Stopped by the user.')
  turn.setActivity('Stopping')
  clock.after(STOP_GRACE_MS, () => turn.finish())
  await turn.session.abort().catch(() => {})
}

/** For a chat that is about to go. Never fails. */
export async function stopBeforeRemoval(road: MessageRoad, chatId: string): Promise<void> {
  try {
    await stopTurn(road, chatId)
  } catch {
    const turn = road.live.turns.get(chatId)
    if (!turn) return
    turn.stopped = true
    if (turn.handoffBlocked) road.execution.letGo(turn)
    else turn.finish()
  }
}
