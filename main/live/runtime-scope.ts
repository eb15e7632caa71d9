import type { RuntimeScope } from '#letta-client'
import { mainChatAgent } from '../../bridge/chat/main-chat.ts'

/** How the runtime names a chat: a main chat is its companion's "default" conversation. */
export function runtimeScope(chatId: string, agentId: string): RuntimeScope {
  return { agent_id: agentId, conversation_id: mainChatAgent(chatId) === null ? chatId : 'default' }
}
