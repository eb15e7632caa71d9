import type { CompanionActions } from '../actions.ts'
import { withCompanionModel } from '../conversation-list.ts'
import type { StoreTools } from '../store-tools.ts'

export function companionActions({ bridge, get, set }: StoreTools): CompanionActions {
  return {
    async createAgent(input) {
      const { backendIdentity } = get()
      try {
        const agent = await bridge.createAgent(input)
        // It belongs to the account that it was made in.
        if (get().backendIdentity !== backendIdentity) return
        set(({ agents }) => ({ agents: [agent, ...agents.filter(({ id }) => id !== agent.id)] }))
        await get().selectAgent(agent.id)
      } catch (error) {
        await get().refreshAgents()
        throw error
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
      const { agentId } = get()
      if (!agentId) return
      const reply = await bridge.deleteAgent(agentId)
      set({ agentSettingsOpen: false })
      await get().refreshAgents()
      if (reply?.notice) set({ notice: reply.notice })
    },
  }
}
