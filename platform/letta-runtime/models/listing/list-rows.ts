// Reads a row of a provider's list of models. Each provider has its own words for the same few things.
import { titleOf } from '../model.ts'
import type { ModelFacts } from './model-facts.ts'

export interface Row {
  id?: unknown
  type?: string
  owned_by?: string
  display_name?: string
  context_length?: number
  context_window?: number
  max_context_length?: number
  max_model_len?: number
  max_input_tokens?: number
  max_tokens?: number
  meta?: { n_ctx?: number } | null
  top_provider?: { context_length?: number | null }
  architecture?: { input_modalities?: string[]; output_modalities?: string[] }
  supported_parameters?: string[]
  capabilities?: { completion_chat?: boolean; function_calling?: boolean; vision?: boolean }
  pricing?: { completion?: string }
}

const OTHER_WORK =
  /embed|rerank|whisper|tts|dall-e|moderation|transcribe|image|audio|realtime|sora|veo-|lyria|-ocr|-live\b|guard|\baqa$|:batch$/i
/** Only by these names: "instruct" in another maker's name is a model that chats. */
const NO_CHAT_AT_OPENAI = /^(?:davinci|babbage|computer-use|gpt-.*-instruct|(?:gpt|o\d).*-(?:search|deep-research))/
const OTHER_TYPES = [
  'embedding',
  'embeddings',
  'image',
  'audio',
  'video',
  'transcribe',
  'moderation',
  'rerank',
  'language',
]

/** Providers list everything they have in one list. */
const canChat = (name: string) => !OTHER_WORK.test(name) && !NO_CHAT_AT_OPENAI.test(name)

export const size = (...told: unknown[]) => told.map(Number).find(tokens => tokens > 0)

/** Undefined for what doesn't chat. */
export function factsIn(row: Row): ModelFacts | undefined {
  const { id, architecture, capabilities, supported_parameters: takes } = row
  if (typeof id !== 'string' || !canChat(titleOf(id)) || OTHER_TYPES.includes(row.type ?? '')) return undefined
  if (capabilities?.completion_chat === false || architecture?.output_modalities?.includes('text') === false) {
    return undefined
  }
  const price = Number(row.pricing?.completion) * 1_000_000
  return {
    name: id,
    label: row.display_name,
    window: size(
      row.meta?.n_ctx,
      row.top_provider?.context_length,
      row.context_length,
      row.context_window,
      row.max_context_length,
      row.max_model_len,
      row.max_input_tokens,
    ),
    longestAnswer: size(row.max_tokens),
    efforts: takes?.includes('reasoning') ? ['low', 'medium', 'high'] : [],
    tools: takes?.includes('tools') ?? capabilities?.function_calling,
    pictures: architecture?.input_modalities?.includes('image') ?? capabilities?.vision,
    price: price >= 0 ? price : undefined,
  }
}
