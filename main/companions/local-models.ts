// Companions of this computer need a model that is connected here. One made before there was any waits for it.
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { describeError } from '../../bridge/describe-error.ts'
import type { ModelSummary } from '../../bridge/records/agents.ts'
import { isBuiltInModel } from '../../bridge/services/built-in-model.ts'
import type { Live } from '../live/live.ts'
import { modelOf, toAgentSummary } from './agent-record.ts'
import { listAgents } from './list-agents.ts'
import { modelToAdopt } from './model-choice.ts'

/** Whether the runtime keeps its companions on its own computer; false when it can't be asked. */
export const isLocalRuntime = async (live: Live) => (await live.control.serverBackend().catch(() => null)) === 'local'

/** Gives a companion a connected model unless it has one. The built-in one does until then. */
export async function settleLocalModel(live: Live, agentId: string, listed: ModelSummary[]): Promise<void> {
  const { settings } = live
  const client = await live.connection.ensureClient()
  const agent = await client.agents.retrieve(agentId)
  const models = connectedModels(listed)
  if (models.length === 0) {
    settings.setAwaitingModel(agentId, true)
    return
  }
  const current = modelOf(agent)
  const model = modelToAdopt(models, current, settings.lastLocalModel())
  if (model) {
    const updated = await client.agents.update(agentId, { model })
    live.reviseContext(agentId)
    const why = current ? `${current} isn't connected here` : 'it has no model'
    console.log(`[agents] ${agent.name || agentId}: ${why}; using ${model}`)
    const summary = toAgentSummary(live, { ...updated, name: updated.name || agent.name })
    showInMainChat(live, summary)
    live.emit({ type: 'agent.updated', agent: summary })
  }
  settings.setAwaitingModel(agentId, false)
}

const connectedModels = (models: ModelSummary[]) => models.filter(({ handle }) => !isBuiltInModel(handle))

/**
 * When a provider is connected for the first time, everybody waits for its model who has the built-in one: there was nothing
 * else to choose. Later it is a choice like any other.
 */
export async function awaitFirstModel(live: Live): Promise<void> {
  const { settings } = live
  if (settings.hadLocalModel() || !(await isLocalRuntime(live))) return
  for (const { id, model } of await listAgents(live)) {
    if (model && isBuiltInModel(model)) settings.setAwaitingModel(id, true)
  }
  settings.noteFirstLocalModel()
}

/**
 * To be called with every new list of models: gives one to each companion that waits and may be changed. A locked one must
 * stay as it is.
 */
export async function adoptConnectedModels(
  live: Live,
  models: ModelSummary[],
  mayChange: (agentId: string) => boolean,
): Promise<void> {
  if (connectedModels(models).length === 0 || live.connection.getConnection().status !== 'ready') return
  await awaitFirstModel(live)
  const waiting = live.settings.agentsAwaitingModel()
  if (waiting.length === 0 || !(await isLocalRuntime(live))) return
  for (const agentId of waiting.filter(mayChange)) {
    try {
      await settleLocalModel(live, agentId, models)
    } catch (error) {
      const reason = describeError(error)
      if (/not found/i.test(reason)) live.settings.setAwaitingModel(agentId, false)
      else console.warn(`[agents] could not give ${agentId} a connected model: ${reason}`)
    }
  }
}

/** A companion's main chat runs with the companion's own model. */
export function showInMainChat(live: Live, { id, model, effort }: ReturnType<typeof toAgentSummary>): void {
  const chat = live.conversations.get(mainChatId(id))
  if (chat) live.conversations.set(chat.id, { ...chat, model, effort })
}
