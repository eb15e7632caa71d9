// A companion can move its own conversation with a tool. Its result is believed only when the service says the same.
import { describeError } from '../../../bridge/describe-error.ts'
import type { Turn } from '../../live/turn.ts'
import { accountCheck } from '../account.ts'
import type { Execution } from '../execution.ts'
import { blockHandoffControls } from '../owner/handoff.ts'
import { channelScope } from '../places/place-facts.ts'
import { moveInFlight } from './move-phases.ts'
import { parseNativeTeleportReceipt, readNativeTeleportStatus } from './teleports.ts'

const AHEAD_MS = 5000
const UNDER_WAY = 'Native handoff requested; the source is finishing accepted work.'
const ARRIVED =
  'Native handoff reached its destination; the continued task may still be running. Tallowmere cannot safely attach its approvals or Stop control. Queued messages are held.'

/** Looks at the result of a tool that succeeded. Never fails. */
export async function inspectNativeTeleport(execution: Execution, turn: Turn, content: string): Promise<void> {
  const { live, moves } = execution
  const { conversationId: chatId } = turn
  const link = live.connection.cloudLink
  const scope = link && channelScope(live, chatId)
  const claimed = scope && parseNativeTeleportReceipt(content, scope, turn.executionConnectionId)
  if (!claimed) return
  try {
    const sameAccount = accountCheck(live)
    const receipt = await readNativeTeleportStatus(link, claimed)
    if (!receipt || receipt.status === 'failed' || turn.finished || turn.stopped || !sameAccount()) return
    // A tool may as well have read an old receipt from a file.
    const { createdAt = Number.NaN } = receipt
    if (!(createdAt >= turn.startedAt && createdAt <= live.clock.now() + AHEAD_MS)) return

    const move = moves.records.recordObservedMove(chatId, receipt)
    if (move.phase === 'unobserved') execution.destinations.leaveEarlier(move)
    moves.publish(chatId)
    turn.nativeTeleportPending = true
    if (receipt.status === 'completed') {
      blockHandoffControls(execution, turn, ARRIVED, 'moving')
      return
    }
    if (move.initiatedBy === 'agent' && moveInFlight(move.phase)) moves.watchMove(move)
    turn.setActivity(UNDER_WAY, 'moving')
  } catch (error) {
    console.warn(`[teleport] ${chatId}: could not record the observed move: ${describeError(error)}`)
  }
}
