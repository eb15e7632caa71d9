// What `Execution` is to the parts that it is made of. They can't import the class itself, since it imports them.
import type { ExecutionView } from '../../bridge/records/execution.ts'
import type { Live } from '../live/live.ts'
import type { Turn } from '../live/turn.ts'
import type { ExecutionStates } from './execution-states.ts'

export interface ExecutionFacts {
  live: Live
  states: ExecutionStates
}

export interface ExecutionBase extends ExecutionFacts {
  /** Tells the window where a chat stands. */
  publish(chatId: string, state?: ExecutionView): ExecutionView
  /** The same, in the middle of something that mustn't fail for it. */
  announce(chatId: string): void
  letGo(turn: Turn): void
}
