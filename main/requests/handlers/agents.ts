/*
 * Serves requests about companions and ties each to the services that a change also touches.
 * Listing joins the runtime's companions with their recovery locks, creation runs as a long work,
 * and deletion clears what other services keep for the companion. The order within deletion
 * matters, because the companion itself has to go first.
 */
import type { AgentSummary } from '../../../bridge/records/agents.ts'
import type { Handlers } from '../../../bridge/request.ts'
import type { agentRequests } from '../../../bridge/requests/agents.ts'
import { conversationAgent } from '../../companions/conversation-agent.ts'
import { listAgents } from '../../companions/list-agents.ts'
import { restoreCompanionPrompt } from '../../companions/prompt-repair.ts'
import { looksChanged } from '../serve.ts'
import type { Services } from '../services.ts'

export const agentHandlers = ({
  live,
  companions,
  intentions,
  looks,
  memory,
  road,
  schedules,
  longWorks,
  fences,
  markedCopies,
  recovery,
  freeBackupOfDeleted,
}: Services) => {
  /** A damaged record of fences refuses every reply, and hides nobody. */
  function lockOf(agentId: string): Pick<AgentSummary, 'locked' | 'openedByHand'> {
    try {
      // This is asked first, so a companion that is both fenced and opened by hand shows as
      // opened, not as locked.
      if (fences.isManualOnlyRecovery(agentId)) return { openedByHand: true }
      return fences.isAgentRecoveryFenced(agentId) ? { locked: markedCopies.whyLocked(agentId, fences) } : {}
    } catch {
      return { locked: 'copy' }
    }
  }

  return {
    async listAgents() {
      const agents = await listAgents(live)
      // Marks of copies that are free again are cleared in passing, but not during a restore. The
      // list doesn't wait for it, and a rejection is dropped.
      if (!recovery.isRestoring) void markedCopies.unmarkFreed(fences).catch(() => {})
      return agents.map(agent => ({ ...agent, ...lockOf(agent.id) }))
    },
    getAgent: agentId => companions.getAgent(agentId),
    createAgent: input =>
      longWorks.run({ request: 'createAgent', agentId: null, name: input.name }, () => companions.createAgent(input)),
    updateAgent: (agentId, update) => companions.updateAgent(agentId, update),

    async deleteAgent(agentId) {
      // If this rejects, the steps below don't run, and a companion that still exists keeps its
      // intentions, schedules, look and backup.
      const notice = await companions.deleteAgent(agentId)
      intentions.forgetCompanion(agentId)
      await schedules.forgetCompanion(agentId)
      try {
        looks.forgetLook(agentId)
      } catch (error) {
        // The companion is gone all the same.
        console.warn(`[tallowmere] the look of a deleted companion is still there: ${(error as Error).message}`)
      }
      // Sent also when forgetting failed; the window then gets the looks as they stand.
      looksChanged(looks.getLooks())
      await freeBackupOfDeleted(agentId)
      return notice
    },

    getConversationAgent: chatId => conversationAgent(live, chatId),
    restoreCompanionPrompt: (...reviewed) => restoreCompanionPrompt(live, { memory, fences: road.fences }, ...reviewed),
  } satisfies Handlers<typeof agentRequests>
}
