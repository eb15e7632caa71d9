import { given, mergedSettings } from './conversation-file.ts'
import type { Agent, AgentUpdate, NewAgent, Settings } from './store.ts'

/** What an agent's file holds; no other key may stand there. */
export interface AgentFile {
  id: string
  name: string
  description?: string | null
  system: string
  tags: string[]
  model: string
  model_settings: Settings
  hidden?: boolean
  compaction_settings?: Settings | null
}

/** Stands in the file of an agent that waits for a model; no provider serves it. */
const NO_MODEL = 'unset/unset'
/** The file has no key for the agent's own limit, so it lies among the model settings. */
const LIMIT = 'context_window_limit'

/** `managedPrompts`: the texts of the managed default prompt, the current one first. */
export function agentOf(
  file: AgentFile,
  managedPrompts: readonly string[],
  more: { created_at: string; message_ids: string[] },
): Agent {
  const { [LIMIT]: limit, ...model_settings } = file.model_settings
  return {
    id: file.id,
    name: file.name,
    description: file.description ?? null,
    model: file.model === NO_MODEL ? null : file.model,
    model_settings,
    context_window_limit: typeof limit === 'number' ? limit : null,
    system: managedPrompts.includes(file.system) ? null : file.system,
    tags: file.tags,
    hidden: file.hidden === true,
    compaction_settings: file.compaction_settings ?? null,
    ...more,
  }
}

export function newAgentFile(id: string, agent: NewAgent, managedPrompts: readonly string[]): AgentFile {
  const empty: AgentFile = {
    id,
    name: '',
    system: managedPrompts[0]!,
    tags: [],
    model: NO_MODEL,
    model_settings: {},
    hidden: false,
  }
  return changedAgent(empty, agent, managedPrompts)
}

export function changedAgent(file: AgentFile, update: AgentUpdate, managedPrompts: readonly string[]): AgentFile {
  const { name, description, hidden, compaction_settings } = update
  const tags = update.tags?.filter(tag => tag !== '')
  const changed: AgentFile = { ...file, ...given({ name, description, tags, hidden, compaction_settings }) }
  if (changed.name.trim() === '') throw new Error('An agent needs a name.')
  if (update.model !== undefined) changed.model = update.model || NO_MODEL
  if (update.system !== undefined) changed.system = update.system ?? managedPrompts[0]!
  changed.model_settings = mergedSettings(file.model_settings, {
    ...update.model_settings,
    [LIMIT]: update.context_window_limit,
  })
  if (changed.model_settings[LIMIT] === null) delete changed.model_settings[LIMIT]
  return changed
}
