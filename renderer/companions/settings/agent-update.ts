import type { AgentDetails } from '../../../bridge/records/agents.ts'
import type { AgentUpdate } from '../../../bridge/requests/agents.ts'

/** What the form says of a companion; `model` as it was loaded or picked. */
export interface AgentFields {
  name: string
  description: string
  model: string | null
  system: string | null
  contextWindow: number | null
}

export const fieldsOf = ({ name, description, model, system, contextWindow }: AgentDetails): AgentFields => ({
  name,
  description: description ?? '',
  model,
  system,
  contextWindow,
})

/** The fields that differ from what is stored: a value that is there already is never sent again. */
export function changesOf(edited: AgentFields, saved: AgentFields): AgentUpdate {
  const { name, description, model, system, contextWindow } = edited
  return {
    ...(name.trim() !== saved.name && { name }),
    ...(description.trim() !== saved.description && { description }),
    ...(model && model !== saved.model && { model }),
    ...(system !== null && system !== saved.system && { system }),
    ...(contextWindow !== null && contextWindow !== saved.contextWindow && { contextWindowLimit: contextWindow }),
  }
}
