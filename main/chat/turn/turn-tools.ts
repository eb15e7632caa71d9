// What the application lends to a companion for one reply.
import type { ConversationSummary, MissingTools } from '../../../bridge/records/chat.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import type { AgentTool } from '../../tools/agent-tool.ts'
import { createQuestionTool } from '../../tools/question-tool.ts'
import type { MessageRoad } from '../message-road.ts'
import type { RunningTurn } from './running-turn.ts'
import type { Send } from './send.ts'
import { questionCallback } from './turn-approvals.ts'

/** A connector that fails costs the reply only its own tools. Stop ends the wait at once; the connects go on. */
export async function connectorTools(
  road: MessageRoad,
  agentId: string,
  signal: AbortSignal,
  onMissing: (missing: MissingTools) => void,
): Promise<AgentTool[]> {
  if (road.fences.isManualOnlyRecovery(agentId)) return []
  const warn = (message: string) => console.warn(`[connectors] ${message}`)
  const gathering = road.connectorToolsFor(agentId, missing => {
    warn(`${missing.connector}: ${missing.reason}`)
    onMissing(missing)
  })
  return unlessAborted(gathering, signal).catch(error => {
    if (!signal.aborted) warn(error.message)
    return []
  })
}

/** Stop ends the wait at once. */
export async function followupTools(
  { followups, fences }: MessageRoad,
  { id, agentId }: ConversationSummary,
  { sentAt, signal }: Send,
): Promise<AgentTool[]> {
  if (fences.isManualOnlyRecovery(agentId)) return []
  return unlessAborted(followups.toolsFor(agentId, id, sentAt), signal).catch(() => [])
}

/** `gathered` are the tools that had to be waited for; they come first. */
export function turnTools(road: MessageRoad, turn: RunningTurn, agentId: string, gathered: AgentTool[]): AgentTool[] {
  // They run on this computer, with its files and its accounts; another place gets none of them.
  const lenders = turn.executionClient ? [] : road.toolLenders
  const { control } = road.live
  const generation = control.controlGeneration()
  // A session stays open for a tool that still runs, also when the runtime that would take its result is gone.
  const isLive = () => !turn.sessionClosed && control.controlGeneration() === generation
  const occasion = { agentId, conversationId: turn.conversationId, isLive }
  return [
    ...gathered,
    ...lenders.flatMap(lender => lender.toolsFor(occasion)),
    createQuestionTool(questionCallback(road, turn)),
  ].map(tool => turn.trackTool(tool))
}
