import type { ModelSummary } from '../../bridge/records/agents.ts'

/** The runtime lists a model once for each of its reasoning settings. */
export interface ModelEntry {
  id: string
  handle: string
  label: string
  isDefault?: boolean
  updateArgs?: { reasoning_effort?: unknown; context_window?: unknown } | null
}

/** One record a model, in the order in which each first appears. */
export function groupModels(entries: ModelEntry[]): Omit<ModelSummary, 'source'>[] {
  return [...Map.groupBy(entries, ({ handle }) => handle)].map(([handle, ofModel]) => {
    const first = ofModel[0]!
    const window = first.updateArgs?.context_window
    const reasoning = ofModel.flatMap(({ id, updateArgs }) => {
      const effort = updateArgs?.reasoning_effort
      return typeof effort === 'string' && effort ? [{ id, effort }] : []
    })
    const usual = ofModel.find(({ isDefault }) => isDefault) ?? reasoning.find(({ effort }) => effort === 'medium')
    return {
      id: (usual ?? first).id,
      handle,
      label: first.label || handle,
      ...(typeof window === 'number' && window !== 0 && { contextWindow: window }),
      reasoning,
    }
  })
}
