import { moveInFlight, moveSettled } from '../../execution/moves/move-phases.ts'
import { beganAfter } from '../../execution/moves/stop-controls.ts'
import { stopSend } from '../../execution/stop-reason.ts'
import type { Live } from '../../live/live.ts'
import type { MessageRoad } from '../message-road.ts'
import { settleApprovals } from './live-transcript.ts'

export const STOP_GRACE_MS = 5000
export const STOPPED_BY_USER = 'Stopped by the user.'

/** Ends what runs in a chat, or is about to. Completes once the runtime was asked, not when the reply has ended. */
export async function stopTurn(road: MessageRoad, chatId: string): Promise<void> {
  const { live, execution } = road
  const { clock, destinationTurns, preparingActivity, preparingTurns, turns } = live
  // A message that waits for a busy chat is all that the person means.
  if (preparingActivity.has(chatId)) return stopPreparation(live, chatId)
  const turn = turns.get(chatId)
  const watch = live.destinationWatch(chatId)
  const runsHere = (turn && !turn.handoffBlocked) || preparingTurns.has(chatId)
  const followed = live.running.followedReply(chatId)
  followed?.stop()
  if (watch && (watch.running || !(runsHere || followed))) {
    watch.stop()
    const handedOver = destinationTurns.get(chatId)
    if (handedOver) handedOver.stopped = true
    return
  }
  if (followed && !runsHere) return
  assertNotMoved(road, chatId)
  if (destinationTurns.has(chatId) || execution.states.getExecutionState(chatId).pendingDelivery) {
    throw new Error(
      'This input belongs to its current destination. Stop it in Letta; Tallowmere will not abort an old source or replay it.',
    )
  }
  stopPreparation(live, chatId)
  // The answer of a command, or a helper.
  if (!turn && !followed) await live.running.stop(chatId)
  if (!turn || turn.stopped) return
  if (turn.handoffBlocked) {
    throw new Error(
      'This turn may be continuing on another runtime. Tallowmere cannot stop it through the old source; use its current runtime.',
    )
  }
  turn.stopped = true
  settleApprovals(live, turn, STOPPED_BY_USER)
  turn.setActivity('Stopping', 'stopping')
  clock.after(STOP_GRACE_MS, () => turn.finish())
  await turn.session.abort().catch(() => {})
}

/** What ran here before a move isn't what runs now. */
function assertNotMoved({ live, execution }: MessageRoad, chatId: string): void {
  const move = execution.moves.records.getMoveRecord(chatId)
  const turn = live.turns.get(chatId)
  if (!move || beganAfter(turn, move) || (!turn && live.preparingTurns.has(chatId))) return
  const { initiatedBy, phase, placeName } = move
  if (initiatedBy === 'tallowmere' && !moveSettled(phase)) {
    throw new Error(
      `This conversation is moving to ${placeName}. Stop can't be relied on until it lands; stop it there, or in Letta.`,
    )
  }
  if (!moveInFlight(phase) && phase !== 'failed') {
    throw new Error(`This conversation is running on ${placeName}. Stop it there, or in Letta.`)
  }
}

function stopPreparation(live: Live, chatId: string): void {
  const preparation = live.preparingTurns.get(chatId)
  if (!preparation) return
  stopSend(preparation)
  live.preparingTurns.delete(chatId)
  if (live.turns.has(chatId) && !live.intentionPreparations.has(preparation)) return
  live.preparingActivity.delete(chatId)
  live.emit({ type: 'turn.finished', conversationId: chatId, stopped: true }, { quiet: true })
  for (const watch of live.watchesOf(chatId)) watch.showAgain()
}

/** For a chat that is about to go. Never fails. */
export async function stopBeforeRemoval(road: MessageRoad, chatId: string): Promise<void> {
  const { moves } = road.execution
  const move = moves.records.getMoveRecord(chatId)
  // No sandbox is kept for it.
  if (move) moves.releaseLease(move)
  try {
    await stopTurn(road, chatId)
  } catch {
    const turn = road.live.turns.get(chatId)
    if (!turn) return
    turn.stopped = true
    if (turn.handoffBlocked) return road.execution.letGo(turn)
    // Where its chat is moving, the runtime would go on to its end.
    await turn.session.abort().catch(() => {})
    turn.finish()
  }
}
