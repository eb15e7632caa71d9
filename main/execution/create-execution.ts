import type { Channels } from '../channels/create-channels.ts'
import type { ChatRuntime } from '../live/chat-runtime.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { ComputerListener } from './computers/computer-listener.ts'
import { Execution } from './execution.ts'

interface Needs {
  live: ChatRuntime
  program: LettaProgram
  channels: Channels
}

export function createExecution({ live, program, channels }: Needs) {
  const listener = new ComputerListener(program, live.clock)
  const execution = new Execution(live, { listener, channels })
  live.connection.serve({
    setComputerListener: listener.setComputerListener,
    releaseAllMoveDestinations: reason => execution.moves.releaseAllMoveDestinations(reason),
    resumeMoveWatching: () => execution.moves.resumeMoveWatching(),
  })
  return {
    execution,
    computerListener: listener,
    atQuit: { cancel: [listener.shutdownComputerListener], close: [listener.computerListenerStopped] },
  }
}
