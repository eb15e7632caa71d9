/*
 * Makes the computer listener first, since the execution takes it, then sorts their functions by
 * who calls them: lower rooms while running, and the two steps of quitting. The listener's
 * functions are handed over detached, so they must work without being called on the listener.
 */
import type { Live } from '../live/live.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { ComputerListener } from './computers/computer-listener.ts'
import { Execution } from './execution.ts'
import type { ChannelRoutes } from './places/channel-routes.ts'

interface Needs {
  live: Live
  program: LettaProgram
  channels: ChannelRoutes
}

export function createExecution({ live, program, channels }: Needs) {
  const listener = new ComputerListener(program, live.clock)
  const execution = new Execution(live, { listener, channels })
  return {
    execution,
    computerListener: listener,
    forLowerRooms: {
      setComputerListener: listener.setComputerListener,
      releaseAllMoveDestinations: (reason: string) => execution.moves.releaseAllMoveDestinations(reason),
      resumeMoveWatching() {
        // The permission mode may have been chosen while the account was out of reach, or another backend in use.
        void execution.permissions.applyMode()
        // Watching resumes without waiting for the mode to be applied.
        return execution.moves.resumeMoveWatching()
      },
    },
    atQuit: { cancel: [listener.shutdownComputerListener], close: [listener.computerListenerStopped] },
  }
}
