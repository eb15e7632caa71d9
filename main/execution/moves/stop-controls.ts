// Whether Stop reaches what runs in a chat, and why not.
import type { MoveControls } from '../../../bridge/records/execution.ts'
import type { Turn } from '../../live/turn.ts'
import type { ExecutionFacts } from '../execution-base.ts'
import { moveInFlight } from './move-phases.ts'
import type { MoveRecord } from './move-records.ts'
import type { Moves } from './moves.ts'

/**
 * One shared object stands for every case in which Stop works, so it carries no reason.
 */
const AVAILABLE: MoveControls = { stop: 'available' }

/** A reply that began after a move isn't that move's business. */
export const beganAfter = (turn: Turn | undefined, move: MoveRecord) =>
  turn !== undefined && turn.startedAt > move.startedAt

/**
 * The first match wins. A wait or a run that can be stopped here answers before any move is looked
 * at; then the move record decides, and only a chat without one falls through to the plain
 * attachments.
 */
export function stopControls({ live, states, moves }: ExecutionFacts & { moves: Moves }, chatId: string): MoveControls {
  // A wait without a limit can always be ended.
  if (live.preparingActivity.has(chatId)) return AVAILABLE
  if (live.running.canStop(chatId)) return AVAILABLE
  const turn = live.turns.get(chatId)
  // A turn whose reply went on elsewhere, or that was already stopped, still sits in `live.turns`
  // but no longer gives Stop anything to reach.
  const sourceAttached = turn !== undefined && !turn.handoffBlocked && !turn.stopped
  const destinationAttached = live.destinationWatch(chatId) !== undefined
  const move = moves.records.getMoveRecord(chatId)
  if (move) {
    // A move at 100 and a turn at 150 give "available", even if that move failed. With equal times
    // the turn still belongs to the move.
    if (sourceAttached && beganAfter(turn, move)) return AVAILABLE
    return moveControls(move, sourceAttached, destinationAttached)
  }
  if (destinationAttached) return AVAILABLE
  // Once a turn exists, it alone decides: a blocked one isn't rescued by an entry in
  // `preparingTurns`. That entry counts only without a cloud link.
  const reaches = turn ? sourceAttached : !live.connection.cloudLink && live.preparingTurns.has(chatId)
  const isElsewhere = live.destinationTurns.has(chatId) || states.getExecutionState(chatId).pendingDelivery
  return reaches && !isElsewhere ? AVAILABLE : { stop: 'unavailable' }
}

function moveControls(
  { phase, placeName, initiatedBy }: MoveRecord,
  sourceAttached: boolean,
  destinationAttached: boolean,
): MoveControls {
  const unless = (reaches: boolean, reason: string): MoveControls =>
    reaches ? AVAILABLE : { stop: 'at-destination', reason }
  // This has to come before the general in-flight case, which would answer "unavailable" even
  // while the source turn is still attached.
  if (moveInFlight(phase) && initiatedBy === 'agent') {
    const reason = `This conversation is moving to ${placeName} on the agent's own request. Stop it there, or in Letta.`
    return unless(sourceAttached, reason)
  }
  if (moveInFlight(phase)) {
    const reason = `This conversation is moving to ${placeName}. Stop can't be relied on until it lands.`
    return { stop: 'unavailable', reason }
  }
  if (phase === 'connecting') {
    return { stop: 'unavailable', reason: `Connecting to ${placeName} to take over approvals and Stop.` }
  }
  if (phase === 'failed') {
    // Where it stayed may be the watched destination of the move before.
    const reason = 'The move failed and the conversation stayed where it was. Stop it from there, or in Letta.'
    return unless(sourceAttached || destinationAttached, reason)
  }
  // Here only a watch on the destination counts. A turn newer than the move was already answered
  // in `stopControls`, so an attached source turn says nothing about the reply that moved.
  return unless(destinationAttached, `This conversation is running on ${placeName}. Stop it there, or in Letta.`)
}
