// A model and a chat in the library's terms.
import type { Api, Message, Model, ModelThinkingLevel, ProviderStreams } from '@earendil-works/pi-ai'
import { clampThinkingLevel } from '@earendil-works/pi-ai/models'
import type { StoredMessage } from '../../store/store.ts'
import type { Vendor } from '../connections/endpoint.ts'
import { entryOf, reasonsAtOpenAi } from '../listing/library-catalogue.ts'
import type { Lessons } from '../listing/model-facts.ts'
import type { ModelList } from '../listing/model-list.ts'

/** Each brings a vendor's client with it; a person needs one or two. */
const INTERFACES = {
  'openai-completions': () => import('@earendil-works/pi-ai/api/openai-completions'),
  'openai-responses': () => import('@earendil-works/pi-ai/api/openai-responses'),
  'openai-codex-responses': () => import('@earendil-works/pi-ai/api/openai-codex-responses'),
  'anthropic-messages': () => import('@earendil-works/pi-ai/api/anthropic-messages'),
}
type Interface = keyof typeof INTERFACES

export const interfaceOf = async ({ api }: Model<Api>) => (await INTERFACES[api as Interface]()) as ProviderStreams

const LEVELS = ['off', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
const FREE = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 }
const MISTRAL = /(?:mi|magi|mini|code|dev)stral|pixtral/i

function usualInterface(vendor: Vendor | undefined, name: string): Interface {
  if (vendor === 'openai-codex') return 'openai-codex-responses'
  if (vendor === 'anthropic') return 'anthropic-messages'
  return vendor === 'openai' && (entryOf(vendor, name) || reasonsAtOpenAi(name))
    ? 'openai-responses'
    : 'openai-completions'
}

export function libraryModel(list: ModelList, name: string, lessons: Lessons): Model<Api> {
  const { endpoint, known, address } = list
  const { vendor } = endpoint
  const api = lessons.api ?? usualInterface(vendor, name)
  const { efforts, longestAnswer = 8_192 } = known.listed(name)
  const found = vendor && entryOf(vendor, name)
  // Its switches hold for the interface that the catalogue names.
  const entry = found?.api === api ? found : undefined
  const levels = LEVELS.map(level => [level, efforts.find(effort => effort === (level === 'off' ? 'none' : level))])
  return {
    id: endpoint.isAccount ? `${endpoint.name}/${name}` : name,
    name,
    api,
    provider: vendor ?? 'server',
    baseUrl: api === 'anthropic-messages' ? address.replace(/\/v1$/, '') : address,
    reasoning: entry?.reasoning ?? efforts.length > 0,
    thinkingLevelMap: entry
      ? (entry.thinkingLevelMap ?? {})
      : Object.fromEntries(levels.map(([level, effort]) => [level, effort ?? null])),
    input: ['text', 'image'],
    cost: FREE,
    // The turn sees to the size. The library would leave a small model a single token for its answer.
    contextWindow: 0,
    maxTokens: Math.min(longestAnswer, 64_000, Math.round(known.window(name) * 0.15)),
    compat: {
      // Unless it is told otherwise, this interface has a model fill in every optional argument.
      ...(api === 'openai-responses' && { supportsStrictMode: true }),
      ...entry?.compat,
      // The person chose this model, and no other answers in its name.
      allowedFallbackModels: [],
      supportsMaxOutputTokens: false,
      supportsStore: false,
      // An answer may end with "[DONE]" alone; whether it was whole is seen afterwards.
      supportsFinishReason: false,
      ...(MISTRAL.test(name) && { requiresAssistantAfterToolResult: true }),
      ...(vendor === 'openrouter' && /^~?anthropic\//.test(name) && { cacheControlFormat: 'anthropic' }),
    },
  } as Model<Api>
}

/** The nearest that the model takes: a chat may still have the effort of its former model. */
export function levelFor(model: Model<Api>, effort: string | null) {
  const level = clampThinkingLevel(model, (effort === 'none' ? 'off' : (effort ?? 'medium')) as ModelThinkingLevel)
  return level === 'off' ? undefined : level
}

export function libraryMessages(messages: StoredMessage[], model: Model<Api>): Message[] {
  const usage = { ...FREE, totalTokens: 0, cost: { ...FREE, total: 0 } }
  return messages.map(message => {
    if (message.role !== 'assistant') return message
    if (message.api !== model.api) return { ...message, usage }
    // The effort of each answer is part of what some providers have cached.
    const { effort } = (message.metadata?.provider ?? {}) as { effort?: string }
    return { ...message, usage, provider: model.provider, model: model.id, providerThinkingLevel: effort }
  }) as Message[]
}
