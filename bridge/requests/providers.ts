/*
 * Declares the requests about model providers, each with the rules for its arguments in the order
 * in which they are passed. The objects are strict, so an unknown key is refused, and the exported
 * types are derived from the same rules, so the two can't drift apart. A sign-in spans several
 * requests: starting it gives the session id that answering and cancelling then name.
 */
import { z } from 'zod'
import type { ModelSummary } from '../records/agents.ts'
import type { GptResetOutcome, GptUsageView } from '../records/plan-usage.ts'
import type { ProviderSummary } from '../records/providers.ts'
import { read, request } from '../request.ts'
import { bool, id, text } from '../rules.ts'

const newConnection = z.strictObject({
  providerId: id,
  /** The connection that is updated. */
  providerName: id.optional(),
  authMethodId: id.optional(),
  fields: z.record(text(100), text(4000)),
})
const connectionName = z.strictObject({ providerId: id, providerName: id.optional() })

export type NewConnection = z.output<typeof newConnection>
export type ConnectionName = z.output<typeof connectionName>

/**
 * The confirmation has to be sent word for word, so ids and a well-formed token alone don't pass.
 */
const spentReset = z.strictObject({
  providerName: id,
  resetId: id,
  token: z.string().regex(/^[0-9a-f]{32}$/),
  confirm: z.literal('use-one-reset'),
})

export type SpentReset = z.output<typeof spentReset>

const refresh = bool.optional()
const sessionId = id
const signInProvider = z.string().regex(/^[a-z0-9][a-z0-9-]{0,63}$/, 'Unknown provider.')
/**
 * A lone carriage return is refused as well as a line feed; an empty answer passes.
 */
const answer = text(4000).refine(line => !/[\r\n]/.test(line), 'One line only.')

export const providerRequests = {
  listModels: read<ModelSummary[]>().with().or(refresh),
  listProviders: read<ProviderSummary[]>().with(),
  connectProvider: request<ProviderSummary[]>().with(newConnection),
  disconnectProvider: request<ProviderSummary[]>().with(connectionName),
  getGptUsage: read<GptUsageView>().with().or(refresh),
  useGptReset: request<GptResetOutcome>().with(spentReset),
  startProviderSignIn: request<{ sessionId: string }>().with(signInProvider),
  answerProviderSignIn: request().with(sessionId, answer),
  cancelProviderSignIn: request().with(sessionId),
}
