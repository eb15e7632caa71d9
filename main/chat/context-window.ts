import { mainChatAgent } from '../../bridge/chat/main-chat.ts'
import type { ConversationSummary } from '../../bridge/records/chat.ts'
import { effectiveContextWindow } from '../companions/agent-record.ts'
import type { Live } from '../live/live.ts'
import { toConversationSummary } from './conversation-summary.ts'

/** Gives a chat a limit of its own; null hands it back to its companion's. */
export async function setConversationContextWindow(
  live: Live,
  chatId: string,
  limit: number | null,
): Promise<ConversationSummary> {
  if (mainChatAgent(chatId) !== null) {
    throw new Error("The main chat uses the agent's context window. Change it in Agent settings.")
  }
  const { agents, conversations } = await live.connection.ensureClient()
  live.reviseContext(chatId)
  let record = await conversations.update(chatId, { contextWindowLimit: limit })
  const kept = record.context_window_limit ?? record.model_settings?.context_window_limit
  if (limit === null && kept && record.agent_id) {
    // The backend won't let go of the limit, so the chat gets what its companion has.
    const own = effectiveContextWindow(await agents.retrieve(record.agent_id))
    if (own) record = await conversations.update(chatId, { contextWindowLimit: own })
  }
  const conversation = toConversationSummary(live, record)
  live.reviseContext(chatId)
  const contextWindow = conversation.contextWindowLimit ?? live.inheritedWindow(conversation)
  live.publishUsage(chatId, { contextWindow })
  live.emit({ type: 'conversation.updated', conversation })
  return conversation
}
