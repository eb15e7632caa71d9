// A provider as the runtime lists it, made into the record that the screens show.
import type { ProviderField, ProviderSummary, SavedProviderCheck } from '../../bridge/records/providers.ts'

type RuntimeField = Pick<ProviderField, 'key' | 'label'> & Partial<ProviderField>

/** One provider in the runtime's list, connected or not. */
export interface RuntimeProvider {
  id: string
  display_name: string
  description: string
  is_oauth?: boolean
  fields?: RuntimeField[]
  auth_methods?: { id: string; label: string; description: string; fields?: RuntimeField[] }[]
  provider_name?: string
  connected_providers?: {
    is_connected: boolean
    provider_name?: string
    auth_type?: 'oauth' | 'api'
    base_url?: string
  }[]
}

const CLAUDE_SUBSCRIPTION_NOTE =
  "Anthropic only lets Claude Pro/Max be used through Claude Code, so this sign-in doesn't work. A Claude Code option is coming to Tallowmere. A Claude API key works today."
const NEEDS_TERMINAL_NOTE =
  "This sign-in asks a question part-way through that Tallowmere can't answer for it yet, so it can't be finished from here."
const OPENROUTER_KEY_NOTE = ' An OpenRouter API key works today.'

export const connectedOf = (entry: RuntimeProvider) =>
  (entry.connected_providers ?? []).filter(({ is_connected }) => is_connected)

/** `storedCheck` is what is known of a provider that was connected on this computer; null on any other backend. */
export function toProviderSummary(
  entry: RuntimeProvider,
  storedCheck: ((providerId: string) => SavedProviderCheck) | null,
): ProviderSummary {
  const connected = connectedOf(entry)
  const unavailable = entry.is_oauth ? unavailableNote(entry.id.toLowerCase()) : undefined
  const summary: ProviderSummary = {
    id: entry.id,
    name: entry.display_name,
    description: entry.description,
    oauth: entry.is_oauth ?? false,
    fields: (entry.fields ?? []).map(toField),
    authMethods: (entry.auth_methods ?? []).map(({ id, label, description, fields = [] }) => ({
      id,
      label,
      description,
      fields: fields.map(toField),
    })),
    connections: connected.map(({ provider_name, auth_type, base_url }) => ({
      name: provider_name ?? entry.provider_name ?? entry.id,
      authType: auth_type ?? null,
      baseUrl: base_url ?? null,
    })),
    ...(unavailable && { unavailable }),
  }
  if (!storedCheck || connected.length === 0) return summary
  const signedIn = connected.every(({ auth_type }) => auth_type === 'oauth')
  return { ...summary, check: signedIn ? 'verified' : storedCheck(entry.id) }
}

const toField = ({ key, label, placeholder, secret, required }: RuntimeField): ProviderField => ({
  key,
  label,
  placeholder: placeholder ?? null,
  secret: secret ?? false,
  required: required ?? false,
})

function unavailableNote(id: string): string | undefined {
  if (id.startsWith('github-copilot')) return NEEDS_TERMINAL_NOTE
  if (id.startsWith('openrouter')) return NEEDS_TERMINAL_NOTE + OPENROUTER_KEY_NOTE
  return /^(?:anthropic|claude)/.test(id) ? CLAUDE_SUBSCRIPTION_NOTE : undefined
}
