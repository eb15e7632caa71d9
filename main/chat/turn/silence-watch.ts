import { blockHandoffControls } from '../../execution/owner/handoff.ts'
import { every } from '../../system/every.ts'
import type { MessageRoad } from '../message-road.ts'
import type { RunningTurn } from './running-turn.ts'

const TICK_MS = 30_000
const STALL_MS = 10 * 60_000
const HELD =
  'The runtime stopped reporting this turn. Its completion and ownership are uncertain; queued messages are held. Check the conversation in Letta before continuing.'

/** Gives up on a reply of which nothing has been heard for too long, while it waits for nobody here. */
export function watchSilence({ live, execution }: MessageRoad, turn: RunningTurn) {
  const { clock, connection, helpers } = live
  let lastHeard = clock.now()
  let lastTick = lastHeard
  const heard = () => {
    lastHeard = clock.now()
  }
  const end = every(clock, TICK_MS, () => {
    const now = clock.now()
    // A late tick means that the computer slept, and the runtime with it.
    lastHeard = Math.min(now, lastHeard + now - lastTick - TICK_MS)
    lastTick = now
    // It may wait behind a reply that asks somebody else.
    if (turn.approvals.size > 0 || turn.activityPhase === 'approval') heard()
    lastHeard = Math.max(lastHeard, helpers.lastHelperActivity(turn.conversationId) ?? 0)
    if (turn.finished || turn.pendingTools > 0 || now - lastHeard < STALL_MS) return
    end()
    if (connection.cloudLink) blockHandoffControls(execution, turn, HELD)
    else {
      turn.finish(
        `No reply came back for ${STALL_MS / 60_000} minutes. The connection to the runtime may have dropped; send your message again.`,
      )
    }
  })
  return { heard, end }
}
