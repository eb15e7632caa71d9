// Model servers on the person's computer often run a model with far less than it could take. Each tells in its own way
// what is in force; where an older version doesn't, the facts stay as they are.
import { size } from './list-rows.ts'
import type { ModelFacts, ServerKind } from './model-facts.ts'

/** Gives the JSON at a path below the server's root, or undefined; with a body it posts. */
export type AskServer = <Answer>(path: string, body?: object) => Promise<Answer | undefined>

/** What Ollama runs a model with unless it is told otherwise. */
const OLLAMA_WINDOW = 4_096

/** By the `owned_by` in their lists, for one that was connected as any other server. */
export const SERVER_OF_OWNER: Record<string, ServerKind> = {
  library: 'ollama',
  organization_owner: 'lmstudio',
  llamacpp: 'llama-cpp',
}

export const WHERE_TO_RAISE: Record<ServerKind, string> = {
  ollama: 'raise the context length in Ollama’s settings (or OLLAMA_CONTEXT_LENGTH)',
  lmstudio: 'load it with a larger context length in LM Studio',
  'llama-cpp': 'start llama.cpp with a larger --ctx-size',
}

/** Ollama only passes these on to its own service: they are never loaded here. */
export const runsElsewhere = (name: string) => /[:-]cloud$/.test(name)

interface Shown {
  capabilities?: string[]
  parameters?: string
  model_info?: Record<string, unknown>
}

async function loadedByOllama(ask: AskServer) {
  const { models = [] } = (await ask<{ models?: { name: string; context_length?: number }[] }>('/api/ps')) ?? {}
  return (model: string) => models.find(({ name }) => name === model || name === `${model}:latest`)
}

/** `ours`: the size with which a model was last loaded for us; `before`: what its list said last. */
export async function asOllamaRuns(
  ask: AskServer,
  models: ModelFacts[],
  ours: (name: string) => number | undefined,
  before: (name: string) => number | undefined,
): Promise<ModelFacts[]> {
  const [loaded, shown] = await Promise.all([
    loadedByOllama(ask),
    Promise.all(models.map(({ name }) => ask<Shown>('/api/show', { model: name }))),
  ])
  return models.flatMap((model, index) => {
    const { name } = model
    const { capabilities: can, parameters = '', model_info = {} } = shown[index] ?? {}
    if (can && !can.includes('completion')) return []
    const most = Object.entries(model_info).find(([key]) => key.endsWith('.context_length'))?.[1]
    const window = runsElsewhere(name)
      ? size(most)
      : size(
          ours(name),
          loaded(name)?.context_length,
          /^num_ctx\s+(\d+)/m.exec(parameters)?.[1],
          before(name),
          OLLAMA_WINDOW,
        )
    // Only one family has degrees of thinking; the others think or don't.
    const efforts = name.includes('gpt-oss') ? ['low', 'medium', 'high'] : ['none', 'medium']
    const abilities = { tools: can?.includes('tools'), pictures: can?.includes('vision') }
    return [{ ...model, ...abilities, window, efforts: can?.includes('thinking') ? efforts : [] }]
  })
}

/**
 * Ollama tells the size of loaded models alone; the turn would have to wait for the loading anyway. Another program may
 * have loaded this one with more, which the next question through `/v1` ends without a word: so it is loaded as that will
 * have it, unless it runs with `ours`. Undefined when Ollama can't load it.
 */
export async function loadInOllama(
  ask: AskServer,
  model: string,
  ours: number | undefined,
): Promise<{ context_length?: number } | undefined> {
  const loaded = ours && (await loadedByOllama(ask))(model)
  if (loaded && loaded.context_length === ours) return loaded
  await ask('/api/generate', { model })
  return (await loadedByOllama(ask))(model)
}

interface StudioModel {
  key: string
  type?: string
  max_context_length?: number
  loaded_instances?: { id?: string; config?: { context_length?: number } }[]
  capabilities?: { vision?: boolean }
}

/** It loads a model mostly as it did the last time, which is what `before` knows, and with far less than it could take. */
export async function asLmStudioRuns(
  ask: AskServer,
  models: ModelFacts[],
  before: (name: string) => number | undefined,
): Promise<ModelFacts[]> {
  const { models: known = [] } = (await ask<{ models?: StudioModel[] }>('/api/v1/models')) ?? {}
  const loaded: ModelFacts[] = []
  const others: ModelFacts[] = []
  for (const model of models) {
    const found = known.find(({ key }) => key === model.name)
    if (found?.type === 'embedding') continue
    const inForce = size(found?.loaded_instances?.[0]?.config?.context_length)
    // It offers tools also to a model that wasn't trained for them, so they are worth a try.
    const facts = {
      ...model,
      window: size(inForce, before(model.name), found?.max_context_length),
      pictures: found?.capabilities?.vision,
      isLoaded: found?.loaded_instances && found.loaded_instances.length > 0,
    }
    ;(inForce ? loaded : others).push(found ? facts : model)
  }
  return [...loaded, ...others]
}
