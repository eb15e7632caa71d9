import type { Execution } from '../execution.ts'
import { MessageWait } from '../owner/message-wait.ts'
import { stopReason, throwIfStopped } from '../stop-reason.ts'
import type { MovePhase } from './move-phases.ts'
import type { MoveRecord } from './move-records.ts'

const LOOK_MS = 1000
/** Of a move that may never have begun nobody knows when it ends. */
const SURELY_MOVING: MovePhase[] = ['requested', 'waiting-source', 'starting']

const isMoving = (move: MoveRecord | null) => move?.initiatedBy === 'tallowmere' && SURELY_MOVING.includes(move.phase)

/** Whoever moves a chat and writes in it at once means the new place. So the message waits until the chat is there. */
export async function awaitMove(execution: Execution, chatId: string, signal: AbortSignal): Promise<void> {
  const { moves } = execution
  const move = () => moves.records.getMoveRecord(chatId)
  const waiting = new MessageWait(execution, chatId)
  // The first look may already find that it has failed.
  const wasMoving = isMoving(move())
  try {
    await moves.catchUp(chatId)
    for (let now = move(); now && isMoving(now); now = move()) {
      await waiting.pause(`Getting ${now.placeName} ready. Your message goes there.`, LOOK_MS, signal).catch(() => {
        throw stopReason(signal)
      })
      await moves.catchUp(chatId)
      throwIfStopped(signal)
    }
    const after = move()
    if ((wasMoving || waiting.hasBegun) && after?.phase === 'failed') {
      throw new Error(`This chat couldn't be moved to ${after.placeName}. Nothing was sent.`)
    }
    waiting.goOn()
  } finally {
    waiting.end()
  }
}
