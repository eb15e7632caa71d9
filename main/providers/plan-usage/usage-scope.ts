// What a plan's figures were read against. When any of it changes, they may be somebody else's.
import type { ProviderConnection, ProviderSummary } from '../../../bridge/records/providers.ts'
import { CHATGPT_PROVIDER_IDS, CHATGPT_PROVIDER_NAMES } from '../../../bridge/services/chatgpt-plan.ts'
import { sha256 } from '../../system/sha256.ts'

export interface GptUsageScope {
  /** A server of the person's own counts as "local": a runtime is asked. */
  target: 'cloud' | 'local'
  account: string
  era: number
  generation: number
}

const handle = (...parts: (string | number)[]) => sha256(parts.join('\0')).slice(0, 32)

export const viewToken = ({ target, account, era, generation }: GptUsageScope, providerName: string) =>
  handle('tallowmere-gpt-usage-view-v1', target, account, providerName, era, generation)

/** Outlasts a reconnection, and so does the chart. */
export const readingsKey = ({ target, account, era }: GptUsageScope, providerName: string) =>
  handle('tallowmere-gpt-usage-readings-v1', target, account, providerName, era)

export function findChatGptConnection(providers: ProviderSummary[]): ProviderConnection | undefined {
  const connectionsOf = (some: ProviderSummary[]) => some.flatMap(({ connections }) => connections)
  return (
    connectionsOf(providers).find(({ name }) => CHATGPT_PROVIDER_NAMES.includes(name)) ??
    connectionsOf(providers.filter(({ id }) => CHATGPT_PROVIDER_IDS.includes(id)))[0]
  )
}
