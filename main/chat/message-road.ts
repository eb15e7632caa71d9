import type { ModelSummary } from '../../bridge/records/agents.ts'
import type { MissingTools } from '../../bridge/records/chat.ts'
import type { Execution } from '../execution/execution.ts'
import type { Live } from '../live/live.ts'
import type { AgentTool, ToolLender } from '../tools/agent-tool.ts'

/** Which companions may work: a recovery copy may be locked, or chat with the person without tools. */
export interface RecoveryAdmission {
  /** Refuses a locked copy. */
  assertRecoveryAdmission(agentId: string): void
  /** Refuses every copy a reply that nobody asked for in person. */
  assertRecoveryAutomationAdmission(agentId: string): void
  isManualOnlyRecovery(agentId: string): boolean
}

/** What a reply has to do with its chat's follow-ups. None of it fails. */
export interface TurnFollowups {
  /** Their tools run without asking the person. */
  toolNames: readonly string[]
  toolsFor(agentId: string, chatId: string): Promise<AgentTool[]>
  /** Notes a message as the person's own. Where messages are read, gives what is told its text once it has left. */
  markInput(agentId: string, chatId: string, otid: string, sentAt: string): ((text: string) => void) | null
}

/** What the road of a message works with, from the request to the finished reply. */
export interface MessageRoad {
  live: Live
  execution: Execution
  fences: RecoveryAdmission
  /** The rooms whose tools a reply gets, in the order in which the companion sees them. */
  toolLenders: ToolLender[]
  /** `onMissing` hears of each connector that can't be reached soon; where nobody is there to ask again, that takes longer. */
  connectorToolsFor(
    agentId: string,
    onMissing: (missing: MissingTools) => void,
    isUnattended: boolean,
  ): Promise<AgentTool[]>
  /** What a connector's tool is called where the person is asked about it. */
  titleOf(toolName: string): string | undefined
  followups: TurnFollowups
  /** Brings the person's permission mode to the bots; never fails. */
  applyChannelPermissionMode(): Promise<void>
  /** To be told when a chat was made or put away. */
  forgetListings(): void
  /** The connected models, read afresh. */
  listModels(): Promise<ModelSummary[]>
}
