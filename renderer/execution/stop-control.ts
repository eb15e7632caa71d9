/*
 * Works out whether Stop can reach the turn and what to say when it can't. Without any report the
 * answer is blocked, so Stop isn't promised where nobody has confirmed it.
 */
import type { MoveControls, MoveState } from '../../bridge/records/execution.ts'
import { isMoving } from '../store/move-phases.ts'

const AT_DESTINATION = 'This turn is running on another computer. Stop it there, or in Letta.'
const MID_MOVE = "This conversation is moving to another computer. Stop can't reach it until the move settles."
const UNKNOWN = "Tallowmere can't reach the runtime working on this chat, so it can't stop it."
const UNREPORTED =
  "Tallowmere hasn't been told which computer is working on this chat, so it can't promise Stop would reach it. Stop it in Letta."

export interface StopControl {
  state: 'available' | 'blocked' | 'pending'
  label: string
  /**
   * Present in every state but 'available'.
   */
  reason?: string
}

/** Whether Stop can reach the turn, and if not, why. */
export function stopControl(
  { controls, move }: { controls?: MoveControls; move?: MoveState },
  stopRequested: boolean,
): StopControl {
  // Comes first, so a second press isn't offered even while the controls still report Stop as
  // available.
  if (stopRequested) {
    const reason = 'Stop has been asked for. The turn ends when the runtime confirms it.'
    return { state: 'pending', label: 'Stopping…', reason }
  }
  const blocked = (reason: string): StopControl => ({ state: 'blocked', label: 'Stop', reason })
  if (controls?.stop === 'available') return { state: 'available', label: 'Stop' }
  // Stands below the check for 'available': a move doesn't block a Stop that is reported to work.
  if (isMoving(move)) return blocked(MID_MOVE)
  // An empty reason falls back to the general sentence too, hence || and not ??.
  if (controls?.stop === 'at-destination') return blocked(controls.reason || AT_DESTINATION)
  if (controls?.stop === 'unavailable') return blocked(controls.reason || UNKNOWN)
  return blocked(UNREPORTED)
}
