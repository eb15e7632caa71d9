import type { ModelSummary } from '../../bridge/records/agents.ts'
import type { Execution } from '../execution/execution.ts'
import type { ChatRuntime } from '../live/chat-runtime.ts'

/** Which companions may work: a recovery copy may be locked, or chat with the person without tools. */
export interface RecoveryAdmission {
  /** Refuses a locked copy. */
  assertRecoveryAdmission(agentId: string): void
  isManualOnlyRecovery(agentId: string): boolean
}

/** What the road of a message works with, from the request to the finished reply. */
export interface MessageRoad {
  live: ChatRuntime
  execution: Execution
  fences: RecoveryAdmission
  /** To be told when a chat was made or put away. */
  forgetListings(): void
  /** The connected models, read afresh. */
  listModels?(): Promise<ModelSummary[]>
}
