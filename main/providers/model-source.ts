// Where a model comes from and who pays for it, in words for the person.
import type { ModelSummary } from '../../bridge/records/agents.ts'
import type { Backend } from '../../bridge/records/settings.ts'

/** What the account on Ruror Oviva says about the provider of a model. */
export interface CloudProviderDetails {
  name: string
  type: string
  /** "byok" with the person's own key, "base" when Letta hosts it. */
  category: string
}

/** By the type of a provider or the first part of a handle. */
const PROVIDERS = new Map([
  ['openai', 'OpenAI'],
  ['anthropic', 'Anthropic'],
  ['google_ai', 'Google'],
  ['google_vertex', 'Google Vertex'],
  ['gemini', 'Google'],
  ['bedrock', 'Amazon Bedrock'],
  ['openrouter', 'OpenRouter'],
  ['groq', 'Groq'],
  ['xai', 'xAI'],
  ['together', 'Together'],
  ['minimax', 'MiniMax'],
  ['deepseek', 'DeepSeek'],
  ['ollama', 'Ollama'],
  ['mistral', 'Mistral'],
  ['azure', 'Azure'],
  ['lmstudio', 'LM Studio'],
  ['lmstudio_openai', 'LM Studio'],
  ['vllm', 'vLLM'],
  ['cerebras', 'Cerebras'],
  ['fireworks', 'Fireworks'],
  ['zai', 'Z.ai'],
  ['z-ai', 'Z.ai'],
  ['moonshot', 'Moonshot'],
  ['moonshotai', 'Moonshot'],
  ['letta', 'Letta'],
  ['meta', 'Meta'],
])

/** Providers that are a subscription, by name. */
const PLANS = new Map([
  ['chatgpt-plus-pro', 'Your ChatGPT plan'],
  ['claude-subscription', 'Your Claude plan'],
  ['lc-xai', 'Your xAI / X subscription'],
  ['openrouter-oauth', 'Your OpenRouter account'],
])
const PLAN_TYPES = new Map([
  ['chatgpt_oauth', 'Your ChatGPT plan'],
  ['anthropic_oauth', 'Your Claude plan'],
])

const pretty = (name: string) => PROVIDERS.get(name) ?? PROVIDERS.get(name.toLowerCase()) ?? name

/** The provider's part of a handle; empty when it has none. */
export const handlePrefix = (handle: string) => handle.slice(0, Math.max(0, handle.indexOf('/')))

export function modelSource(
  handle: string,
  backend: Backend,
  details: CloudProviderDetails | undefined,
): ModelSummary['source'] {
  const prefix = handlePrefix(handle)
  if (prefix === 'letta') {
    const routed = handle.startsWith('letta/auto')
    return {
      kind: 'letta',
      label: routed ? 'Letta picks the model for each message · Letta credits' : "Letta's own model · Letta credits",
    }
  }
  const plan = PLANS.get(details?.name ?? prefix) ?? PLAN_TYPES.get(details?.type ?? '')
  if (plan) return { kind: 'plan', label: plan }
  if (backend === 'cloud') return cloudSource(prefix, details)
  const provider = pretty(prefix || 'unknown')
  return backend === 'remote'
    ? { kind: 'server', label: `Your Letta server · ${provider}` }
    : { kind: 'key', label: `Your ${provider} connection on this computer` }
}

function cloudSource(prefix: string, details: CloudProviderDetails | undefined): ModelSummary['source'] {
  if (details?.category === 'byok') {
    return { kind: 'key', label: `Your ${pretty(details.type)} key · "${details.name}"` }
  }
  if (details?.category === 'base') {
    const routed = details.type === 'openrouter' && prefix !== 'openrouter'
    const via = routed ? `${pretty(prefix)} through OpenRouter` : pretty(details.type)
    return { kind: 'hosted', label: `${via}, hosted by Letta · Letta credits` }
  }
  return { kind: 'unknown', label: `Provider "${prefix || 'unknown'}"` }
}
