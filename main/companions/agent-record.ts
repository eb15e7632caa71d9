// What the application reads out of a companion's record.
import type { AgentRecord, ModelSettings } from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { type AgentSummary, REASONING_EFFORTS, type ReasoningEffort } from '../../bridge/records/agents.ts'
import type { Live } from '../live/live.ts'

/** What is asked of a companion without its record: its name, and whether it is a recovery copy. */
export function noteName(live: Live, { id, name, tags }: AgentRecord): void {
  if (name) live.agentNames.set(id, name)
  live.agentTags.set(id, tags ?? [])
  live.running.noteChat(mainChatId(id), id)
}

/** Also notes the companion's name. */
export function toAgentSummary(live: Live, agent: AgentRecord): AgentSummary {
  noteName(live, agent)
  return {
    id: agent.id,
    name: agent.name || 'Untitled agent',
    description: agent.description ?? null,
    model: modelOf(agent),
    effort: storedEffort(agent.model_settings),
  }
}

/** The model's handle; null when the companion has none. */
export const modelOf = (agent: AgentRecord) => agent.model || agent.llm_config?.handle || null

/** The reasoning effort in a companion's or a chat's settings; null when it's none that the application knows. */
export function storedEffort(settings: ModelSettings | null | undefined): ReasoningEffort | null {
  const effort = settings?.reasoning?.reasoning_effort
  return REASONING_EFFORTS.find(known => known === effort) ?? null
}

/** The companion's own limit, or else its model's; null when neither is known. */
export function effectiveContextWindow(agent: AgentRecord): number | null {
  const sizes = [agent.context_window_limit, agent.llm_config?.context_window]
  return sizes.find(size => Number.isFinite(size) && size! >= 0) || null
}
