import type { AgentSummary } from '../../bridge/records/agents.ts'
import type { ConversationSummary } from '../../bridge/records/chat.ts'

/** Puts a chat into the list: the main chat leads, then the newest. */
export function upsertConversation(list: ConversationSummary[], chat: ConversationSummary): ConversationSummary[] {
  const others = list.filter(({ id }) => id !== chat.id)
  return [chat, ...others].sort(
    (a, b) => Number(b.main === true) - Number(a.main === true) || b.updatedAt - a.updatedAt,
  )
}

/** The main chat has no model of its own: it shows its companion's. */
export const withCompanionModel = (
  list: ConversationSummary[],
  { id, model = null, effort = null }: AgentSummary,
): ConversationSummary[] => list.map(chat => (chat.main && chat.agentId === id ? { ...chat, model, effort } : chat))
