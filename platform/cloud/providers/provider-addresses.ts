// Where the kinds of providers that take a key are reached.

const ADDRESSES: Record<string, string> = {
  openai: 'https://api.openai.com/v1',
  anthropic: 'https://api.anthropic.com/v1',
  google_ai: 'https://generativelanguage.googleapis.com/v1beta/openai',
  openrouter: 'https://openrouter.ai/api/v1',
  xai: 'https://api.x.ai/v1',
  ollama_cloud: 'https://ollama.com/v1',
  zai: 'https://api.z.ai/api/paas/v4',
  zai_coding: 'https://api.z.ai/api/coding/paas/v4',
  minimax: 'https://api.minimax.io/v1',
  moonshot: 'https://api.moonshot.ai/v1',
  moonshot_coding: 'https://api.kimi.com/coding/v1',
}

export type Endpoint = { provider_type: string; api_key: string; base_url?: string | undefined }

/** Without "/" at its end; undefined for a kind that has no such interface. */
export const addressOf = ({ provider_type, base_url }: Endpoint): string | undefined =>
  (base_url ?? ADDRESSES[provider_type])?.replace(/\/+$/, '')

export function headersOf({ provider_type, api_key }: Endpoint): Record<string, string> {
  if (api_key === '') return {}
  const bearer = { authorization: `Bearer ${api_key}` }
  return provider_type === 'anthropic' ? { ...bearer, 'x-api-key': api_key, 'anthropic-version': '2023-06-01' } : bearer
}
