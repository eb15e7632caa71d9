// The one list of models that every choice of a model works with.
import type { ModelSummary } from '../../bridge/records/agents.ts'
import type { Live } from '../live/live.ts'
import { pause } from '../system/clock.ts'
import { type CloudAccess, callCloud } from './cloud-api.ts'
import { groupModels, type ModelEntry } from './model-groups.ts'
import { type CloudProviderDetails, handlePrefix, modelSource } from './model-source.ts'
import type { Providers } from './providers.ts'

const AVAILABILITY_RETRIES = 8
const AVAILABILITY_RETRY_MS = 700
/** For this long after a change of connections the runtime may still be finding out what can be used. */
const SETTLING_WINDOW_MS = 30_000
const DETAILS_LIMIT_MS = 15_000
const DETAILS_KEPT_MS = 600_000

interface ModelList {
  entries: ModelEntry[]
  /** What can be used now; everything when it's missing. */
  available?: string[]
}

/** By the first part of their models' handles. */
type DetailsByPrefix = Map<string, CloudProviderDetails>

export class Models {
  readonly #live: Live
  readonly #providers: Providers
  readonly #cloudAccess: CloudAccess
  #providerCache: { account: string; readAt: number; details: DetailsByPrefix } | null = null

  constructor(live: Live, providers: Providers, cloudAccess: CloudAccess) {
    this.#live = live
    this.#providers = providers
    this.#cloudAccess = cloudAccess
  }

  /** With `refresh` the runtime asks its providers anew, and a provider that was just connected is waited for. */
  async listModels(refresh = false): Promise<ModelSummary[]> {
    let list = await this.#ask(refresh)
    const waits = refresh && this.#connectionsJustChanged()
    for (let retry = 0; waits && isSettling(list) && retry < AVAILABILITY_RETRIES; retry++) {
      await pause(this.#live.clock, AVAILABILITY_RETRY_MS)
      list = await this.#ask(false)
    }
    const { entries, available } = list
    const models = groupModels(available ? entries.filter(({ handle }) => available.includes(handle)) : entries)
    const { backend } = this.#live.settings.getConnectionConfig()
    const details: DetailsByPrefix = backend === 'cloud' ? await this.#cloudProviderInfo(refresh) : new Map()
    return models.map(model => ({
      ...model,
      source: modelSource(model.handle, backend, details.get(handlePrefix(model.handle))),
    }))
  }

  async #ask(force: boolean): Promise<ModelList> {
    const reply = await this.#live.control.request('list_models', { force })
    return {
      entries: reply.entries as ModelEntry[],
      ...(Array.isArray(reply.available_handles) && { available: reply.available_handles }),
    }
  }

  #connectionsJustChanged(): boolean {
    const sinceChange = this.#live.clock.now() - this.#providers.connectionsChangedAt
    return !this.#providers.onCloud() && sinceChange < SETTLING_WINDOW_MS
  }

  /** Kept for each account; only what words the models' sources is missing when it can't be read. */
  async #cloudProviderInfo(refresh: boolean): Promise<DetailsByPrefix> {
    const { clock, settings } = this.#live
    const account = settings.getSettings().connectionRevision
    const known = this.#providerCache?.account === account ? this.#providerCache : null
    if (known && !refresh && clock.now() - known.readAt < DETAILS_KEPT_MS) return known.details
    try {
      const answer = await callCloud(clock, DETAILS_LIMIT_MS, await this.#cloudAccess(), '/v1/models/')
      if (!answer.ok) throw new Error(`Status ${answer.status}`)
      const details = detailsByPrefix(JSON.parse(answer.text))
      if (settings.getSettings().connectionRevision === account) {
        this.#providerCache = { account, readAt: clock.now(), details }
      }
      return details
    } catch (error) {
      console.warn(`[models] provider details unavailable: ${(error as Error).name || 'error'}`)
      return known?.details ?? new Map()
    }
  }
}

/** The runtime knows the models, but hasn't confirmed any provider yet. */
const isSettling = ({ entries, available }: ModelList) => entries.length > 0 && available?.length === 0

function detailsByPrefix(rows: unknown): DetailsByPrefix {
  const details: DetailsByPrefix = new Map()
  if (!Array.isArray(rows)) return details
  for (const { handle, provider_name: name, provider_type: type, provider_category: category } of rows) {
    const prefix = typeof handle === 'string' ? handlePrefix(handle) : ''
    if (!prefix || details.has(prefix)) continue
    if (typeof name !== 'string' || typeof type !== 'string' || typeof category !== 'string') continue
    details.set(prefix, { name, type, category })
  }
  return details
}
