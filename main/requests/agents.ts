/*
 * Answers the window's requests about companions. Listing and finding a chat's companion read the
 * live runtime, while the rest goes to the companions service unchanged. The type check at the end
 * names restoreCompanionPrompt as the one request left out.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { agentRequests } from '../../bridge/requests/agents.ts'
import { conversationAgent } from '../companions/conversation-agent.ts'
import { listAgents } from '../companions/list-agents.ts'
import type { Services } from './handlers.ts'

export const agentHandlers = ({ live, companions }: Services) =>
  ({
    listAgents: () => listAgents(live),
    getAgent: agentId => companions.getAgent(agentId),
    createAgent: input => companions.createAgent(input),
    updateAgent: (agentId, update) => companions.updateAgent(agentId, update),
    deleteAgent: agentId => companions.deleteAgent(agentId),
    getConversationAgent: chatId => conversationAgent(live, chatId),
  }) satisfies Handlers<typeof agentRequests, 'restoreCompanionPrompt'>
