// What the application lends to a companion for one reply.
import type { ConversationSummary, MissingTools } from '../../../bridge/records/chat.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import type { AgentTool, ToolOccasion } from '../../tools/agent-tool.ts'
import { createQuestionTool, LINE_LOST } from '../../tools/question-tool.ts'
import type { MessageRoad } from '../message-road.ts'
import type { RunningTurn } from './running-turn.ts'
import type { Send } from './send.ts'
import { freeTools, questionCallback } from './turn-approvals.ts'

/** A connector that fails costs the reply only its own tools. Stop ends the wait at once; the connects go on. */
export async function connectorTools(
  road: MessageRoad,
  agentId: string,
  isUnattended: boolean,
  signal?: AbortSignal,
  onMissing?: (missing: MissingTools) => void,
): Promise<AgentTool[]> {
  if (road.fences.isManualOnlyRecovery(agentId)) return []
  const warn = (message: string) => console.warn(`[connectors] ${message}`)
  const note = (missing: MissingTools) => {
    warn(`${missing.connector}: ${missing.reason}`)
    onMissing?.(missing)
  }
  const gathering = road.connectorToolsFor(agentId, note, isUnattended)
  return unlessAborted(gathering, signal).catch(error => {
    if (!signal?.aborted) warn(error.message)
    return []
  })
}

/** Stop ends the wait at once. */
export async function followupTools(
  { followups, fences }: MessageRoad,
  { id, agentId }: ConversationSummary,
  { signal }: Send,
): Promise<AgentTool[]> {
  if (fences.isManualOnlyRecovery(agentId)) return []
  return unlessAborted(followups.toolsFor(agentId, id), signal).catch(() => [])
}

/** `gathered` are the tools that had to be waited for; they come first. */
export function turnTools(road: MessageRoad, turn: RunningTurn, agentId: string, gathered: AgentTool[]): AgentTool[] {
  const isLive = untilRuntimeEnds(road)
  // A session stays open for a tool that still runs, also when the runtime that would take its result is gone.
  const occasion = { agentId, conversationId: turn.conversationId, isLive: () => !turn.sessionClosed && isLive() }
  const tools = [
    ...gathered,
    // They run on this computer, with its files and its accounts; another place gets none of them.
    ...(turn.executionClient ? [] : ownTools(road, occasion)),
    createQuestionTool(questionCallback(road, turn)),
  ]
  return withFreedom(road, tools).map(tool => turn.trackTool(tool))
}

/**
 * The same for what runs without a reply of this application: a schedule, a command, the answer to a report, and helpers that
 * have outlived their reply. Other tools than in a reply would have the model read the whole chat anew, and again after it:
 * so the question comes along, though nobody waits there to answer it.
 */
export async function toolsToLend(
  road: MessageRoad,
  agentId: string,
  chatId: string,
  isUnattended: boolean,
): Promise<AgentTool[]> {
  const { followups, fences } = road
  if (fences.isManualOnlyRecovery(agentId)) return []
  const occasion = { agentId, conversationId: chatId, isLive: untilRuntimeEnds(road) }
  const gathered = await Promise.all([followups.toolsFor(agentId, chatId), connectorTools(road, agentId, isUnattended)])
  const question = createQuestionTool(async () => ({ behavior: 'deny', message: LINE_LOST }))
  return withFreedom(road, [...gathered.flat(), ...ownTools(road, occasion), question])
}

const ownTools = ({ toolLenders }: MessageRoad, occasion: ToolOccasion) =>
  toolLenders.flatMap(lender => lender.toolsFor(occasion))

function withFreedom(road: MessageRoad, tools: AgentTool[]): AgentTool[] {
  const free = freeTools(road)
  return tools.map(tool => (free.has(tool.name) ? { ...tool, needsNoPermission: true } : tool))
}

function untilRuntimeEnds({ live: { control } }: MessageRoad): () => boolean {
  const generation = control.controlGeneration()
  return () => control.controlGeneration() === generation
}
