// What the library knows of the vendors' models. Large, and so imported only when it is needed.
import type { Api, Model } from '@earendil-works/pi-ai'
import { getSupportedThinkingLevels } from '@earendil-works/pi-ai/models'
import { ANTHROPIC_MODELS } from '@earendil-works/pi-ai/providers/anthropic.models'
import { DEEPSEEK_MODELS } from '@earendil-works/pi-ai/providers/deepseek.models'
import { GOOGLE_MODELS } from '@earendil-works/pi-ai/providers/google.models'
import { GROQ_MODELS } from '@earendil-works/pi-ai/providers/groq.models'
import { MINIMAX_MODELS } from '@earendil-works/pi-ai/providers/minimax.models'
import { MISTRAL_MODELS } from '@earendil-works/pi-ai/providers/mistral.models'
import { MOONSHOTAI_MODELS } from '@earendil-works/pi-ai/providers/moonshotai.models'
import { OPENAI_MODELS } from '@earendil-works/pi-ai/providers/openai.models'
import { OPENAI_CODEX_MODELS } from '@earendil-works/pi-ai/providers/openai-codex.models'
import { OPENROUTER_MODELS } from '@earendil-works/pi-ai/providers/openrouter.models'
import { TOGETHER_MODELS } from '@earendil-works/pi-ai/providers/together.models'
import { XAI_MODELS } from '@earendil-works/pi-ai/providers/xai.models'
import { ZAI_MODELS } from '@earendil-works/pi-ai/providers/zai.models'
import type { Vendor } from '../connections/endpoint.ts'
import type { ModelFacts } from './model-facts.ts'

const CATALOGUES: Record<Vendor, Record<string, Model<Api>>> = {
  openai: OPENAI_MODELS,
  'openai-codex': OPENAI_CODEX_MODELS,
  anthropic: ANTHROPIC_MODELS,
  openrouter: OPENROUTER_MODELS,
  google: GOOGLE_MODELS,
  deepseek: DEEPSEEK_MODELS,
  mistral: MISTRAL_MODELS,
  groq: GROQ_MODELS,
  together: TOGETHER_MODELS,
  xai: XAI_MODELS,
  zai: ZAI_MODELS,
  minimax: MINIMAX_MODELS,
  moonshotai: MOONSHOTAI_MODELS,
}

/** Their models have the same names and sizes behind any address that passes requests on to them. */
const MAKERS: Vendor[] = ['openai', 'anthropic', 'google', 'deepseek', 'xai']

/** OpenAI still lists these, and the library no longer does. */
const OLDER: [RegExp, Partial<ModelFacts>][] = [
  [/^gpt-3\.5/, { window: 16_385, pictures: false }],
  [/^gpt-4(?:-0\d{3})?$/, { window: 8_192, pictures: false }],
  [/^gpt-4\.1/, { window: 1_047_576 }],
  [/^o\d/, { window: 200_000 }],
]

/** Of OpenAI, and so also those that are newer than the library. */
export const reasonsAtOpenAi = (name: string) => /^(?:o\d|gpt-(?:[5-9]|\d\d))/.test(name) && !name.includes('chat')

export const namesOf = (vendor: Vendor) => Object.keys(CATALOGUES[vendor])

export function entryOf(vendor: Vendor | undefined, name: string): Model<Api> | undefined {
  const plain = name.replace(/^models\//, '')
  const undated = plain.replace(/-\d{4}-?\d\d-?\d\d$/, '')
  for (const catalogue of (vendor ? [vendor] : MAKERS).map(one => CATALOGUES[one])) {
    const id = [plain, undated].find(id => Object.hasOwn(catalogue, id))
    if (id) return catalogue[id]
  }
  return undefined
}

/** What a list said, and from the catalogue what it didn't. */
export function completed(vendor: Vendor | undefined, told: ModelFacts): ModelFacts {
  const entry = entryOf(vendor, told.name)
  if (!entry) {
    const older = OLDER.find(([pattern]) => pattern.test(told.name))?.[1]
    const efforts = reasonsAtOpenAi(told.name) ? ['low', 'medium', 'high'] : told.efforts
    return { ...told, window: told.window ?? older?.window, pictures: told.pictures ?? older?.pictures, efforts }
  }
  return {
    ...told,
    // A dated version keeps its own name: else two would read the same.
    label: told.label ?? (told.name.endsWith(entry.id) ? entry.name : undefined),
    window: told.window ?? entry.contextWindow,
    longestAnswer: told.longestAnswer ?? entry.maxTokens,
    pictures: told.pictures ?? entry.input.includes('image'),
    price: told.price ?? entry.cost.output,
    efforts: effortsOf(entry, vendor),
  }
}

function effortsOf(entry: Model<Api>, vendor: Vendor | undefined): string[] {
  if (!entry.reasoning) return []
  const levels = getSupportedThinkingLevels(entry).filter(level => level !== 'max')
  const isOwnInterface = vendor && (entry.api === 'openai-completions' || /^(?:openai|anthropic)/.test(vendor))
  if (isOwnInterface || vendor === 'openrouter' || entry.provider === 'openai') {
    // With these "minimal" is only another word for "low".
    const { forceAdaptiveThinking } = (entry.compat ?? {}) as { forceAdaptiveThinking?: boolean }
    const hasMinimal = entry.thinkingLevelMap?.minimal !== 'low' && !forceAdaptiveThinking
    return levels.filter(level => level !== 'minimal' || hasMinimal).map(level => (level === 'off' ? 'none' : level))
  }
  // The others are asked through their compatible address, where only Google is known to take an effort.
  return entry.provider === 'google' ? levels.filter(level => ['low', 'medium', 'high'].includes(level)) : []
}
