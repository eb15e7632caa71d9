import { z } from 'zod'
import type { ModelSummary } from '../records/agents.ts'
import { read, request } from '../request.ts'
import { bool, id, text } from '../rules.ts'

export interface ProviderField {
  key: string
  label: string
  placeholder: string | null
  secret: boolean
  required: boolean
}

export interface ProviderSummary {
  id: string
  name: string
  description: string
  /** Connected by signing in, not with typed fields. */
  oauth: boolean
  fields: ProviderField[]
  authMethods: { id: string; label: string; description: string; fields: ProviderField[] }[]
  connections: { name: string; authType: 'oauth' | 'api' | null; baseUrl: string | null }[]
  check?: 'verified' | 'unchecked' | 'unreachable'
  /** Why it can't be used from here. */
  unavailable?: string
}

const connection = z.strictObject({
  providerId: id,
  authMethodId: id.optional(),
  fields: z.record(text(100), text(4000)),
})

const spentReset = z.strictObject({
  providerName: id,
  resetId: id,
  token: z.string().regex(/^[0-9a-f]{32}$/),
  confirm: z.literal('use-one-reset'),
})

const refresh = bool.optional()
const sessionId = id
const signInProvider = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/, 'Unknown provider.')
const answer = text(4000).refine(line => !/[\r\n]/.test(line), 'One line only.')

export const providerRequests = {
  listModels: read<ModelSummary[]>().with().or(refresh),
  listProviders: read<ProviderSummary[]>().with(),
  connectProvider: request<ProviderSummary[]>().with(connection),
  disconnectProvider: request<ProviderSummary[]>().with(
    z.strictObject({ providerId: id, providerName: id.optional() }),
  ),
  getGptUsage: read<unknown>().with().or(refresh),
  useGptReset: request<unknown>().with(spentReset),
  startProviderSignIn: request<{ sessionId: string }>().with(signInProvider),
  answerProviderSignIn: request().with(sessionId, answer),
  cancelProviderSignIn: request().with(sessionId),
}
