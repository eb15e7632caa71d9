// Asked before something changes that replies depend on.
import type { Live } from '../live/live.ts'

/** `change` names what restarts the runtime, as in "switching mods on or off". */
export function assertNoReplyRunning({ turns, destinationTurns, preparingTurns }: Live, change: string): void {
  const isRunning =
    preparingTurns.size > 0 ||
    [...turns.values()].some(turn => !turn.handoffBlocked) ||
    [...destinationTurns.values()].some(turn => !turn.acceptanceUnknown)
  if (!isRunning) return
  throw new Error(
    `A reply is still being written, and ${change} restarts the runtime it is running in. Wait for it to finish, or stop it, then try again.`,
  )
}

/** For a change of the computer on which new replies run. */
export function assertExecutionTargetIdle(live: Live): void {
  if (live.recoveryHasActiveTurns() || live.remoteHelperSessions.size > 0) {
    throw new Error(
      'Stop or finish active replies and wait for their background helpers before changing the execution computer.',
    )
  }
  if (live.commandsRunning.size > 0) {
    throw new Error('A mod command is running. Wait for it to finish before changing the execution computer.')
  }
}
