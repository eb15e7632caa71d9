// How much of the connected ChatGPT plan is used, and which resets it has: asked of the account, or of the runtime.
import { isDeepStrictEqual } from 'node:util'
import type { Frame } from '#letta-client'
import type { GptResetList, GptUsageError, GptUsageSnapshot, GptUsageView } from '../../../bridge/records/plan-usage.ts'
import { CHATGPT_PROVIDER_NAMES, USUAL_PLAN_NAME } from '../../../bridge/services/chatgpt-plan.ts'
import type { Live } from '../../live/live.ts'
import { foreignWords } from '../../system/without-secrets.ts'
import type { Providers } from '../providers.ts'
import type { CloudUsage } from './cloud-usage.ts'
import type { UsageReadings } from './usage-readings.ts'
import { findChatGptConnection, type GptUsageScope, readingsKey, viewToken } from './usage-scope.ts'
import { failed, got, type Read, readResets, readSnapshot, refusal } from './usage-wire.ts'

/**
 * Holds for each request to the runtime that goes through askRuntime, the spending of a reset
 * included.
 */
const READ_TIMEOUT_MS = 25_000

/**
 * Just the error half of a Read, so that it fits a view's usageError as well as a spend's
 * refreshFailure.
 */
export const CONNECTION_CHANGED = failed(
  'connection_changed',
  'The connection changed while this was being read, so nothing from the one before it is shown. Try again.',
).error

export interface PlanServices {
  live: Live
  providers: Providers
  cloud: CloudUsage
  readings: UsageReadings
}

type Target = GptUsageScope['target']
/**
 * Passed as a value so that a spend can put its list read and its request on one lease.
 */
export type Send = (type: string, body: Record<string, unknown>, timeoutMs: number) => Promise<Frame>
export type Figures = Pick<GptUsageView, 'usage' | 'usageError' | 'resets' | 'resetsError'>

export class PlanUsage {
  readonly #services: PlanServices
  readonly #send: Send

  constructor(services: PlanServices) {
    this.#services = services
    // Looks up control at each call rather than keeping it from the start.
    this.#send = (...request) => services.live.control.requestAllowingFailure(...request)
  }

  /** Never fails: what went wrong stands in the view. */
  async getGptUsage(refresh: boolean): Promise<GptUsageView> {
    const { providers, readings } = this.#services
    // Taken before the first wait; everything read later is shown only if the scope is still equal
    // to this one.
    const opened = this.currentScope()
    // Compared by content, since currentScope builds a new object each time and !== would always
    // be true.
    const hasChanged = () => !isDeepStrictEqual(this.currentScope(), opened)
    const source = { target: opened.target, providerName: null, where: this.whereText(opened.target) }

    const listed = await providers.listProviders().then(got, error => {
      const message = error?.message || "Tallowmere couldn't check which plans are connected."
      return failed('providers_unavailable', foreignWords(message))
    })
    if (listed.error) return emptyView(source, listed.error)
    // Comes before the search for a connection, so that a list from the earlier connection can't
    // retire any history.
    if (hasChanged()) return emptyView(source, CONNECTION_CHANGED)
    const connection = findChatGptConnection(listed.value)
    if (!connection) {
      // With no plan connected, the histories under all the known names are closed, so a plan
      // connected later starts with no old readings.
      for (const name of CHATGPT_PROVIDER_NAMES) readings.retireReadingScope(readingsKey(opened, name))
      return emptyView(source, null)
    }

    // Each half comes back as a Read, so one may fail while the other is still shown.
    const [usage, resets] = await Promise.all([
      this.readUsage(opened.target, connection.name, refresh),
      this.readCredits(opened.target, connection.name, refresh),
    ])
    // Nothing has been recorded up to here, so figures read across a change leave no trace in the
    // history.
    if (hasChanged()) return emptyView(source, CONNECTION_CHANGED)
    const figures = { usage: usage.value, usageError: usage.error, resets: resets.value, resetsError: resets.error }
    return this.recordedView(opened, connection.name, figures)
  }

  /** Adds the figures to the plan's history, and shows them with it. */
  recordedView(scope: GptUsageScope, providerName: string, figures: Figures): GptUsageView {
    const { readings } = this.#services
    const history = readings.readingScope(readingsKey(scope, providerName))
    if (figures.usage) readings.recordGptUsageReading(history, figures.usage)
    return {
      source: { target: scope.target, providerName, where: this.whereText(scope.target) },
      connected: true,
      token: viewToken(scope, providerName),
      ...figures,
      readings: readings.gptUsageReadings(history),
    }
  }

  /**
   * A change in any of the four parts makes an open read discard its figures and an issued token
   * go stale. A remote server also counts as "local" here, since both are reached through the
   * runtime.
   */
  currentScope(): GptUsageScope {
    const { live, providers, readings } = this.#services
    return {
      target: providers.onCloud() ? 'cloud' : 'local',
      account: live.settings.getSettings().connectionRevision ?? 'initial',
      era: readings.chatGptConnectionEra(),
      generation: live.control.controlGeneration(),
    }
  }

  whereText(target: Target): string {
    if (target === 'cloud') return 'connected to your Ruror Oviva account'
    const isRemote = this.#services.live.settings.getConnectionConfig().backend === 'remote'
    return isRemote ? 'connected on the server Tallowmere is using' : 'connected on this computer'
  }

  /**
   * Picks the source by target, then brings both kinds of answer through the same readSnapshot. An
   * error from the source is passed on as it is; an answer that yields no snapshot becomes
   * bad_response.
   */
  async readUsage(target: Target, providerName: string, refresh: boolean): Promise<Read<GptUsageSnapshot>> {
    const { cloud, live } = this.#services
    const wire =
      target === 'cloud'
        ? await cloud.readCloudUsage(providerName || USUAL_PLAN_NAME, refresh)
        : await readFromRuntime(this.#send, RUNTIME_READS.usage, providerName, refresh)
    if (wire.error) return wire
    const snapshot = readSnapshot(wire.value, providerName, live.clock.now())
    return snapshot ? got(snapshot) : failed('bad_response', 'The runtime reported no usage for this plan.')
  }

  /**
   * A spend on the runtime passes its own send, bound to a lease. For the cloud it has no effect.
   */
  async readCredits(
    target: Target,
    providerName: string,
    refresh: boolean,
    send = this.#send,
  ): Promise<Read<GptResetList>> {
    const { cloud, live } = this.#services
    const wire =
      target === 'cloud'
        ? await cloud.readCloudResets(providerName || USUAL_PLAN_NAME, refresh)
        : await readFromRuntime(send, RUNTIME_READS.resets, providerName, refresh)
    if (wire.error) return wire
    const resets = readResets(wire.value, live.clock.now())
    return resets ? got(resets) : failed('bad_response', 'The runtime reported no resets for this plan.')
  }
}

/**
 * The token is null, so no reset can be spent from such a view. A null usageError means that there
 * simply is no plan, not that something failed.
 */
const emptyView = (source: GptUsageView['source'], usageError: GptUsageError | null): GptUsageView => ({
  source,
  connected: false,
  token: null,
  usage: null,
  usageError,
  resets: null,
  resetsError: null,
  readings: [],
})

/**
 * For each read the request's type, the field of the reply that holds the answer, and the words
 * for a refusal that brings none.
 */
const RUNTIME_READS = {
  usage: { type: 'chatgpt_usage_read', field: 'usage', refused: "ChatGPT usage couldn't be read." },
  resets: {
    type: 'chatgpt_rate_limit_reset_credits_list',
    field: 'credits',
    refused: "ChatGPT resets couldn't be read.",
  },
}

async function readFromRuntime(
  send: Send,
  { type, field, refused }: (typeof RUNTIME_READS)['usage'],
  providerName: string,
  refresh: boolean,
): Promise<Read<unknown>> {
  // Spreading an empty name adds nothing, so provider_name is left out rather than sent blank.
  const body = { ...(providerName && { provider_name: providerName }), force_refresh: refresh }
  const reply = await askRuntime(send, type, body, refused)
  // A missing field passes as undefined; judging the value is left to readUsage and readCredits.
  return reply.error ? reply : got(reply.value[field])
}

/** `refused` is said when the runtime refuses without words. */
export async function askRuntime(send: Send, type: string, body: object, refused: string): Promise<Read<Frame>> {
  try {
    const reply = await send(type, { target: 'local', ...body }, READ_TIMEOUT_MS)
    return reply.success === false ? refusal(reply.error, refused) : got(reply)
  } catch (error) {
    return failed('no_response', unanswered((error as Error).message))
  }
}

/**
 * A timeout is known by its message alone, in upper or lower case. An error worded otherwise is
 * shown in its own words, passed through foreignWords.
 */
const unanswered = (reason: string) =>
  /timed out/i.test(reason)
    ? "The Letta runtime didn't answer the ChatGPT usage request. This Tallowmere build runs letta-code 0.34.36, which supports it; an older runtime doesn't."
    : foreignWords(reason)
