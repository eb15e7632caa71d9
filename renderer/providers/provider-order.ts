import type { ProviderSummary } from '../../bridge/records/providers.ts'

/** What most people come for, on this computer and on Ruror Oviva. */
const FEATURED = [
  'openai-codex-oauth',
  'codex',
  'grok',
  'anthropic-oauth',
  'github-copilot',
  'anthropic',
  'openai',
  'google',
  'openrouter',
  'ollama',
  'lmstudio',
  'openai-compatible',
]

function rank({ id, connections, unavailable }: ProviderSummary): number {
  if (connections.length > 0) return 0
  if (unavailable) return 1000
  const place = FEATURED.indexOf(id)
  return place < 0 ? 100 : 1 + place
}

/** The providers in whose name and id every word of the search occurs; those in use come first. */
export function findProviders(providers: ProviderSummary[], search: string): ProviderSummary[] {
  const terms = search.toLowerCase().split(/\s+/)
  return providers
    .filter(({ name, id }) => terms.every(term => `${name} ${id}`.toLowerCase().includes(term)))
    .sort((one, other) => rank(one) - rank(other) || one.name.localeCompare(other.name))
}
