// One text may name a model in four ways: by one of its reasoning tiers, its id, its handle or its short name.
import { type ModelSummary, REASONING_EFFORTS, type ReasoningEffort } from '../../bridge/records/agents.ts'
import { capitalized } from './capitalized.ts'
import type { AppState } from './state.ts'

type Tier = ModelSummary['reasoning'][number]

const EFFORT_LABELS: Record<string, string> = {
  none: 'Off',
  minimal: 'Minimal',
  low: 'Low',
  medium: 'Medium',
  high: 'High',
  xhigh: 'Extra high',
  max: 'Max',
}

export const effortLabel = (effort: string) => EFFORT_LABELS[effort] ?? capitalized(effort)

/** A message can name these; any other effort is reached through its tier alone. */
const isSessionEffort = (effort: string): effort is ReasoningEffort =>
  (REASONING_EFFORTS as readonly string[]).includes(effort)

const shortName = (handle: string) => handle.slice(handle.lastIndexOf('/') + 1)

function findTier(value: string, models: ModelSummary[]): { model: ModelSummary; effort: string } | undefined {
  for (const model of models) {
    const tier = model.reasoning.find(({ id }) => id === value)
    if (tier) return { model, effort: tier.effort }
  }
}

export interface ResolvedModel {
  model: ModelSummary
  /** What the value says of it, when it says anything. */
  effort: string | null
}

export function resolveModel(value: string | null | undefined, models: ModelSummary[]): ResolvedModel | undefined {
  if (!value) return
  const tier = findTier(value, models)
  if (tier) return tier
  const named = models.find(({ id, handle }) => id === value || handle === value)
  if (named) return { model: named, effort: null }
  const [model, another] = models.filter(({ handle }) => shortName(handle) === shortName(value))
  return model && !another ? { model, effort: null } : undefined
}

export function modelLabel(value: string | null | undefined, models: ModelSummary[]): string {
  if (!value) return 'Default model'
  return resolveModel(value, models)?.model.label ?? shortName(value)
}

/** What a message carries for a value that was picked for it. */
export function sessionModel(
  value: string,
  models: ModelSummary[],
): { model: string; reasoningEffort?: ReasoningEffort } {
  const tier = findTier(value, models)
  if (!tier || !isSessionEffort(tier.effort)) return { model: value }
  return { model: tier.model.handle, reasoningEffort: tier.effort }
}

/** The value for a picked model: it keeps the level in force when the model offers it. */
export const valueForModel = (model: ModelSummary, currentEffort: string | null | undefined): string =>
  model.reasoning.find(({ effort }) => effort === currentEffort)?.id ?? model.id

/** One tier for each level; of several the selected one, else the first. */
export function reasoningOptions(model: ModelSummary, selected: string | null | undefined): Tier[] {
  const options = new Map<string, Tier>()
  for (const tier of model.reasoning) {
    const key = isSessionEffort(tier.effort) ? tier.effort : tier.id
    if (!options.has(key) || tier.id === selected) options.set(key, tier)
  }
  return [...options.values()]
}

/** What the reasoning menu is called, and which of its tiers is ticked. */
export function reasoningChoice(
  model: ModelSummary,
  effort: string | null,
  selected: string | null | undefined,
): { label: string; id: string | null } {
  if (!effort) return { label: 'Reasoning', id: null }
  const offered = reasoningOptions(model, selected).filter(tier => tier.effort === effort)
  const chosen = offered.find(({ id }) => id === selected) ?? offered[0]
  return { label: effortLabel(effort), id: chosen?.id ?? null }
}

/** The value that a message's model was picked by; nothing when it went with its chat's own. */
export function pickedModel(
  { conversations, models }: Pick<AppState, 'conversations' | 'models'>,
  key: string,
  { model, reasoningEffort }: { model?: string; reasoningEffort?: ReasoningEffort },
): string | undefined {
  const chat = conversations.find(({ id }) => id === key)
  if (!model || (chat?.model === model && (!reasoningEffort || reasoningEffort === chat.effort))) return undefined
  const known = resolveModel(model, models)
  return known ? valueForModel(known.model, reasoningEffort ?? known.effort) : model
}

type Choices = Pick<AppState, 'modelOverrides' | 'models' | 'conversations' | 'agents' | 'agentId'>

const chatOf = ({ conversations }: Choices, key: string) => conversations.find(({ id }) => id === key)
const companionOf = ({ agents, agentId }: Choices) => agents.find(({ id }) => id === agentId)

/** The model that a composer shows: the one picked there, else the chat's own, else the companion's. */
export const selectModel = (state: Choices, key: string): string | null =>
  state.modelOverrides[key] ?? chatOf(state, key)?.model ?? companionOf(state)?.model ?? null

export function selectEffort(state: Choices, key: string): string | null {
  const picked = state.modelOverrides[key]
  if (picked) return resolveModel(picked, state.models)?.effort ?? null
  const chat = chatOf(state, key)
  if (chat?.effort || chat?.model) return chat.effort
  return companionOf(state)?.effort ?? null
}
