import type { ExecutionView } from '../../bridge/records/execution.ts'
import type { Turn } from '../live/turn.ts'
import type { Places } from './owner/owner-routing.ts'

/** `Execution` as its own parts know it: they change a chat's place, and have the window told. */
export interface Announcer extends Places {
  publish(chatId: string, state?: ExecutionView): ExecutionView
  /** Never fails. */
  announce(chatId: string): void
  letGo(turn: Turn): void
}
