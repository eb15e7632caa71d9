/*
 * Creates, changes and deletes companions by asking the bridge first and changing the store once
 * it has answered. A creation puts the new companion on top of the list and selects it; a deletion
 * clears the drafts, chat records and unread marks kept under the companion's chats. A creation
 * that fails with the outcome "done" becomes a notice, while failed updates and deletions reach
 * the caller as errors.
 */
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { CompanionActions } from '../actions.ts'
import { clearComposer, newChatKey } from '../composer/composer.ts'
import { withCompanionModel } from '../conversation-list.ts'
import { forgetDraftsOf } from '../kept-drafts.ts'
import { refusalOf } from '../request-failure.ts'
import type { AppState } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { without } from '../unread.ts'

/** What was written in these chats and not sent would else be kept in the window's storage for ever. */
const withoutUnsent = (state: AppState, keys: string[]) => ({
  ...clearComposer(state, ...keys),
  chats: without(state.chats, keys),
  unread: without(state.unread, keys),
  finished: state.finished && keys.includes(state.finished.conversationId) ? null : state.finished,
})

export function companionActions({ bridge, get, set }: StoreTools): CompanionActions {
  return {
    async createAgent(input) {
      const { backendIdentity } = get()
      try {
        const { notice, ...agent } = await bridge.createAgent(input)
        // The person has changed the account meanwhile, and the new companion isn't on the list of this one.
        if (get().backendIdentity !== backendIdentity) return
        // The list may already hold this companion by now, so an entry with the same id is taken
        // out before the new one goes on top.
        set(({ agents }) => ({ agents: [agent, ...agents.filter(({ id }) => id !== agent.id)] }))
        if (notice) set({ notice })
        await get().selectAgent(agent.id)
      } catch (error) {
        // The list is read again whatever the outcome, before it is decided whether the error
        // becomes a notice or is thrown on.
        await get().refreshAgents()
        const { message, outcome } = refusalOf(error)
        if (outcome !== 'done') throw error
        set({ notice: message })
      }
    },

    async updateAgent(update) {
      const { agentId } = get()
      if (!agentId) throw new Error('No agent is selected.')
      const agent = await bridge.updateAgent(agentId, update)
      set(({ agents, conversations }) => ({
        agents: agents.map(known => (known.id === agentId ? agent : known)),
        ...(update.model !== undefined && { conversations: withCompanionModel(conversations, agent) }),
      }))
      return agent
    },

    async deleteAgent() {
      const { agentId, conversations } = get()
      if (!agentId) return
      // The keys are gathered before the request, while the list still shows this companion's
      // chats. For "anna" with one chat they are "new:anna", "main:anna" and "anna-chat".
      const keys = [newChatKey(agentId), mainChatId(agentId), ...conversations.map(({ id }) => id)]
      const reply = await bridge.deleteAgent(agentId)
      // A refused deletion has thrown by now, so the words are forgotten only once the companion
      // is really deleted.
      forgetDraftsOf(agentId)
      set(state => ({ ...withoutUnsent(state, keys), agentSettingsOpen: false }))
      await get().refreshAgents()
      if (reply?.notice) set({ notice: reply.notice })
    },
  }
}
