// Which model a choice means: it may be a handle, a model's id, or the id of one of its reasoning tiers.
import type { AgentUpdate } from '#letta-client'
import type { ModelSummary } from '../../bridge/records/agents.ts'

interface DefaultModel {
  handle: string
  effort?: string
}

const withTier = (models: ModelSummary[], id: string) => {
  for (const { handle, reasoning } of models) {
    const tier = reasoning.find(tier => tier.id === id)
    if (tier) return { handle, effort: tier.effort }
  }
  return undefined
}

const named = (models: ModelSummary[], value: string) =>
  models.find(({ id, handle }) => id === value || handle === value)

function agentDefaultFor(models: ModelSummary[], value: string): DefaultModel | undefined {
  const tier = withTier(models, value)
  if (tier) return tier
  const handle = named(models, value)?.handle ?? (value.includes('/') ? value : undefined)
  return handle === undefined ? undefined : { handle }
}

/** What to store in a companion on this computer; undefined for a choice that means no model. */
export function localModelFields(
  models: ModelSummary[],
  value: string,
): Pick<AgentUpdate, 'model' | 'modelSettings'> | undefined {
  const choice = agentDefaultFor(models, value)
  if (!choice) return undefined
  const { handle: model, effort } = choice
  return { model, ...(effort && { modelSettings: { reasoning: { reasoning_effort: effort } } }) }
}

/** The handle under which a new companion asks for its model. */
export function handleForModel(models: ModelSummary[], value: string): string | undefined {
  if (value.includes('/')) return value
  const isMeant = ({ id, handle, reasoning }: ModelSummary) =>
    id === value || handle === value || reasoning.some(tier => tier.id === value)
  return models.find(isMeant)?.handle
}

/** The model for a companion whose own isn't connected; undefined when it keeps what it has. */
export function modelToAdopt(models: ModelSummary[], current: string | null, lastUsed: string | null) {
  const isConnected = (handle: string | null) => handle !== null && models.some(model => model.handle === handle)
  if (models.length === 0 || isConnected(current)) return undefined
  return isConnected(lastUsed) ? agentDefaultFor(models, lastUsed!)?.handle : models[0]!.handle
}
