// Where a provider's models are asked, and with whose key.

import { providerOf } from './catalogue.ts'
import type { SavedConnection } from './connections.ts'

/** Those whose models and dialect the library knows, by its names for them. */
export type Vendor = 'openai-codex' | (typeof HOSTS)[keyof typeof HOSTS]

export interface Endpoint {
  /** The first part of its models' handles. */
  name: string
  /** As a sentence begins with it. */
  title: string
  vendor: Vendor | undefined
  /** As the person gave it, without a slash at its end. */
  address: string
  /** `refused`: the key that was just turned down, for those that can be renewed. */
  key(refused?: string): Promise<string | undefined>
  /** The account's service: it knows models by their whole handle, and takes a bearer token for every interface. */
  isAccount?: boolean
}

const HOSTS = {
  'api.openai.com': 'openai',
  'api.anthropic.com': 'anthropic',
  'openrouter.ai': 'openrouter',
  'generativelanguage.googleapis.com': 'google',
  'api.deepseek.com': 'deepseek',
  'api.mistral.ai': 'mistral',
  'api.groq.com': 'groq',
  'api.together.xyz': 'together',
  'api.together.ai': 'together',
  'api.x.ai': 'xai',
  'api.z.ai': 'zai',
  'api.minimax.io': 'minimax',
  'api.moonshot.ai': 'moonshotai',
} as const

export function endpointOf({ providerId, name, apiKey, baseUrl }: SavedConnection): Endpoint {
  const provider = providerOf(providerId)
  const address = baseUrl ?? provider.baseUrl ?? ''
  const vendorAt = (url = '') => HOSTS[URL.parse(url)?.hostname as keyof typeof HOSTS] as Vendor | undefined
  return {
    name,
    title: provider.baseUrl ? provider.display_name : 'The model server',
    vendor: provider.is_oauth ? 'openai-codex' : (vendorAt(provider.baseUrl) ?? vendorAt(address)),
    address,
    key: async () => apiKey,
  }
}

const NEARBY =
  /^(?:localhost|127\.|10\.|192\.168\.|169\.254\.|172\.(?:1[6-9]|2\d|3[01])\.|100\.(?:6[4-9]|[7-9]\d|1[01]\d|12[0-7])\.|\[(?:::1?\]|f[cde]))|^[^.[]+$|\.(?:local|localdomain|lan|home|internal|arpa|fritz\.box|ts\.net)$/i

/** On the person's own computer or network, where a model may be slow and nobody else waits for the line. */
export const isNearby = (address: string) => NEARBY.test(URL.parse(address)?.hostname ?? '')

/** Where its interface may be, the likelier first: people often leave "/v1" out. */
export const addressesOf = ({ address, vendor }: Endpoint): [string, ...string[]] =>
  vendor === 'openai-codex' || /\/v\d/.test(URL.parse(address)?.pathname ?? '') ? [address] : [`${address}/v1`, address]

export function keyHeaders({ vendor, isAccount }: Endpoint, key: string | undefined): Record<string, string> {
  if (!key) return {}
  return vendor === 'anthropic' && !isAccount
    ? { 'x-api-key': key, 'anthropic-version': '2023-06-01' }
    : { authorization: `Bearer ${key}` }
}

/** The forms for servers on this computer have no place for a key. */
export const asksForKey = ({ title, name }: Endpoint) =>
  `${title} asks for a key.${
    ['ollama', 'lmstudio', 'llama-cpp'].includes(name)
      ? ' Connect it as “Other model server”, where you can enter one.'
      : ''
  }`
