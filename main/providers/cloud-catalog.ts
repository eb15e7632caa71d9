// The providers that can be connected to an account on Ruror Oviva, in the order in which they are shown.
import { z } from 'zod'
import { buildValues } from '../../bridge/build-values.ts'
import type { ProviderField } from '../../bridge/records/providers.ts'

/**
 * Kept as plain data that `connectCloudProvider` and `summarize` read. An entry with `oauth` or
 * `unavailable` is still listed, but connecting it with typed fields is refused.
 */
export interface CatalogEntry {
  /**
   * Has to be unique and must not begin with `account:`, because a disconnect takes what follows
   * that prefix as the id of a provider in the account.
   */
  id: string
  name: string
  description: string
  /** What the account calls this kind. */
  providerType: string
  /** The name of the connection that is made here. */
  providerName: string
  oauth?: true
  /** Why it can't be connected there. */
  unavailable?: string
  /** Part of the address by which it's told apart from others of the same kind. */
  baseUrlIncludes?: string
  /**
   * Connecting sends only what is typed under `apiKey` and `baseUrl`. A field with another key
   * would be asked for and then dropped.
   */
  fields?: ProviderField[]
}

/**
 * One object shared by many entries, so a change here reaches them all; an entry that differs
 * spreads a copy, as `openai-compatible` does. Even a required key may stay empty when a stored
 * one is kept for the same address.
 */
const apiKey: ProviderField = { key: 'apiKey', label: 'API key', placeholder: null, secret: true, required: true }
const serverAddress: ProviderField = {
  key: 'baseUrl',
  label: 'Server address',
  placeholder: 'https://models.example.com/v1',
  secret: false,
  required: true,
}

/**
 * `providerName` must differ between entries, since a provider is matched by it first. Types may
 * repeat: the two `openai` entries are told apart by address, while the two `openrouter` entries
 * can only be told apart by name.
 */
export const CLOUD_CATALOG: CatalogEntry[] = [
  {
    id: 'codex',
    name: 'ChatGPT / Codex plan',
    description: 'Use your ChatGPT Plus or Pro plan',
    providerType: 'chatgpt_oauth',
    providerName: 'chatgpt-plus-pro',
    oauth: true,
  },
  {
    id: 'grok',
    name: 'xAI (Grok / X subscription)',
    description: 'Use your SuperGrok or X subscription',
    providerType: 'xai',
    providerName: 'lc-xai',
    oauth: true,
  },
  {
    id: 'openrouter-oauth',
    name: 'OpenRouter (sign in)',
    description: 'Sign in to your OpenRouter account',
    providerType: 'openrouter',
    providerName: 'openrouter-oauth',
    oauth: true,
  },
  {
    id: 'claude-subscription',
    name: 'Claude subscription (Pro / Max)',
    description: 'Use your Claude plan',
    providerType: 'anthropic_oauth',
    providerName: 'claude-subscription',
    unavailable:
      'Not available on Ruror Oviva. Use it with This computer or your own server instead. A Claude API key works here.',
  },
  {
    id: 'anthropic',
    name: 'Claude API',
    description: 'An Anthropic API key',
    providerType: 'anthropic',
    providerName: 'lc-anthropic',
    fields: [apiKey],
  },
  {
    id: 'openai',
    name: 'OpenAI API',
    description: 'An OpenAI API key',
    providerType: 'openai',
    providerName: 'lc-openai',
    baseUrlIncludes: new URL(buildValues.openaiApiUrl).host,
    fields: [apiKey],
  },
  {
    id: 'openai-compatible',
    name: 'OpenAI-compatible API',
    description: 'Any server that speaks the OpenAI Chat Completions API',
    providerType: 'openai',
    providerName: 'lc-openai-compatible',
    fields: [serverAddress, { ...apiKey, required: false }],
  },
  {
    id: 'gemini',
    name: 'Gemini API',
    description: 'A Google AI Studio API key',
    providerType: 'google_ai',
    providerName: 'lc-gemini',
    fields: [apiKey],
  },
  {
    id: 'openrouter',
    name: 'OpenRouter API',
    description: 'An OpenRouter API key',
    providerType: 'openrouter',
    providerName: 'lc-openrouter',
    fields: [apiKey],
  },
  {
    id: 'ollama-cloud',
    name: 'Ollama Cloud',
    description: 'An Ollama Cloud API key',
    providerType: 'ollama_cloud',
    providerName: 'lc-ollama-cloud',
    baseUrlIncludes: buildValues.ollamaCloudDomain,
    fields: [apiKey],
  },
  {
    id: 'zai',
    name: 'zAI API',
    description: 'A zAI API key',
    providerType: 'zai',
    providerName: 'lc-zai',
    fields: [apiKey],
  },
  {
    id: 'zai-coding',
    name: 'zAI Coding Plan',
    description: 'Your zAI coding plan key',
    providerType: 'zai_coding',
    providerName: 'lc-zai-coding',
    fields: [apiKey],
  },
  {
    id: 'minimax',
    name: 'MiniMax API',
    description: 'A MiniMax API key',
    providerType: 'minimax',
    providerName: 'lc-minimax',
    fields: [apiKey],
  },
  {
    id: 'moonshot',
    name: 'Moonshot AI',
    description: 'A Moonshot API key',
    providerType: 'moonshot',
    providerName: 'lc-moonshot',
    fields: [apiKey],
  },
  {
    id: 'kimi-code',
    name: 'Kimi Code',
    description: 'Your Kimi Code key',
    providerType: 'moonshot_coding',
    providerName: 'lc-kimi-code',
    fields: [apiKey],
  },
]

/**
 * The fallback works for one property at a time: an `id` of null becomes '' and the provider stays
 * in the list. An element that is no object, or an answer that is no array, still fails the whole
 * parse.
 */
const plainText = z.string().catch('')

/** Providers as the account lists them. What should be text and isn't counts as empty, so that the others are shown. */
export const accountProviders = z.array(
  z.object({ id: plainText, name: plainText, provider_type: plainText, base_url: plainText }),
)

export type AccountProvider = z.output<typeof accountProviders>[number]

/** Which entry an account's provider belongs to: it may have been connected elsewhere, under another name. */
export function matchCatalog({ name, provider_type, base_url }: AccountProvider): CatalogEntry | undefined {
  // The name outranks type and address, and it also reaches entries that are unavailable, so a
  // connection named `claude-subscription` is shown under that entry.
  const named = CLOUD_CATALOG.find(entry => entry.providerName === name)
  if (named) return named
  // Without the unavailable ones, a provider "My Claude" of type `anthropic_oauth` has no
  // candidate left and is listed by itself.
  const sameType = CLOUD_CATALOG.filter(entry => entry.providerType === provider_type && !entry.unavailable)
  const atAddress = sameType.find(({ baseUrlIncludes }) => baseUrlIncludes && base_url.includes(baseUrlIncludes))
  if (atAddress) return atAddress
  if (sameType.length === 1) return sameType[0]
  // An `openai` provider at an unfamiliar address, or without one, leaves only `openai-compatible`
  // here. For `openrouter` both entries remain, and undefined is given rather than a guess.
  const anywhere = sameType.filter(({ baseUrlIncludes }) => !baseUrlIncludes)
  return anywhere.length === 1 ? anywhere[0] : undefined
}
