// Every companion has one main chat, which the runtime calls its "default" conversation.
import type { RuntimeScope } from '#letta-client'

const MAIN = 'main:'

export const mainChatId = (agentId: string) => `${MAIN}${agentId}`

/** The companion whose main chat this is; null for any other chat. */
export const mainChatAgent = (chatId: string) => (chatId.startsWith(MAIN) ? chatId.slice(MAIN.length) : null)

/** How the runtime names a chat. */
export function runtimeScope(chatId: string, agentId: string): RuntimeScope {
  return { agent_id: agentId, conversation_id: mainChatAgent(chatId) === null ? chatId : 'default' }
}
