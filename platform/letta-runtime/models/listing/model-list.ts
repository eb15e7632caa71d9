// The models of one provider: asks for them, and keeps what it heard.
import { hash } from 'node:crypto'
import { fetchPatiently } from '../../../../ground/fetch-patiently.ts'
import { parseJson } from '../../../../ground/parse-json.ts'
import { Line } from '../asking/line.ts'
import { addressesOf, type Endpoint, keyHeaders } from '../connections/endpoint.ts'
import { defaultFirst } from './default-first.ts'
import { factsIn, type Row } from './list-rows.ts'
import {
  type AskServer,
  asLmStudioRuns,
  asOllamaRuns,
  loadInOllama,
  runsElsewhere,
  SERVER_OF_OWNER,
  WHERE_TO_RAISE,
} from './local-servers.ts'
import { type FactsFile, KnownModels, type ModelFacts, type ServerKind } from './model-facts.ts'

const LIST_TIMEOUT_MS = 5_000
/** A loaded model is there at once. */
const LOADING_AFTER_MS = 1_000
const LIST_KEPT_MS = 10 * 60 * 1_000
/** LiteLLM looks for a key that isn't its own in a database, which it mostly doesn't have. */
const OF_KEY = /\bapi.?key|authoriz|authenticat|no_db_connection/i

/** A provider by the first part of its handles; without a list it is the practice plan. */
export interface Source {
  name: string
  list: ModelList | null
}

export class ModelList {
  readonly endpoint: Endpoint
  readonly known: KnownModels
  readonly line = new Line()
  /** The models that Ollama has loaded for us, by size. Why another doesn't run, the question to it will show. */
  readonly runByOllama = new Map<string, number | undefined>()
  /** Something answers there and has no list: LM Studio answers well at every wrong address. */
  isElsewhere = false
  /** It shows its list only to whoever has another key. */
  isLocked = false
  private askedAt = -Infinity
  private asking: Promise<void> | undefined
  private wasSilent = false

  constructor(endpoint: Endpoint, file: FactsFile) {
    this.endpoint = endpoint
    const { name, address, isAccount } = endpoint
    const of = hash('sha256', address).slice(0, 16)
    this.known = new KnownModels(file, isAccount ? `account:${name}` : name, of)
  }

  get address(): string {
    return this.known.listing?.address ?? addressesOf(this.endpoint)[0]
  }

  get server(): ServerKind | undefined {
    const { name, isAccount } = this.endpoint
    return !isAccount && Object.hasOwn(WHERE_TO_RAISE, name) ? (name as ServerKind) : this.known.listing?.server
  }

  /** A provider that doesn't answer is asked again at the next look; until then its models stay. */
  async look(force: boolean): Promise<ModelFacts[]> {
    // On this computer asking costs nothing, and models come and go.
    const isFresh = !this.server && this.known.listing?.models.length && Date.now() - this.askedAt < LIST_KEPT_MS
    if (force || !isFresh) {
      this.asking ??= this.ask().finally(() => {
        this.asking = undefined
      })
      // One that was silent the last time holds up nobody who didn't ask for news: its models come with the next look.
      if (force || !this.wasSilent) await this.asking
    }
    return this.known.listing?.models ?? []
  }

  /** For a list that came by another way. */
  async take(rows: Row[], address = this.address): Promise<void> {
    const { vendor } = this.endpoint
    const server = this.server ?? rows.map(({ owned_by = '' }) => SERVER_OF_OWNER[owned_by]).find(Boolean)
    let models = rows.flatMap(row => factsIn(row) ?? [])
    const ask = this.askServer(address, AbortSignal.timeout(LIST_TIMEOUT_MS))
    const before = (name: string) => this.known.listed(name).window
    if (server === 'ollama') models = await asOllamaRuns(ask, models, name => this.runByOllama.get(name), before)
    else if (server === 'lmstudio') models = await asLmStudioRuns(ask, models, before)
    else if (!server) {
      const { completed } = await import('./library-catalogue.ts')
      models = models.map(model => completed(vendor, model))
    }
    this.known.keep({ address, server, models: defaultFirst(models) })
    this.isLocked = false
    this.askedAt = Date.now()
  }

  /** Before a model is asked: makes sure that its size is the one in force. */
  async prepare(model: string, signal: AbortSignal, loads?: () => void): Promise<void> {
    const isListed = this.known.listing?.models.some(({ name }) => name === model)
    if (!this.known.listing || (this.server && (this.server !== 'ollama' || !isListed))) await this.look(true)
    const { listing } = this.known
    if (this.server !== 'ollama' || !listing || runsElsewhere(model)) return
    const slow = loads && setTimeout(loads, LOADING_AFTER_MS)
    const ask = this.askServer(listing.address, signal)
    const loaded = await loadInOllama(ask, model, this.runByOllama.get(model)).finally(() => clearTimeout(slow))
    const window = loaded?.context_length
    if (loaded) this.runByOllama.set(model, window)
    else this.runByOllama.delete(model)
    if (!window) return
    const models = listing.models.map(facts => (facts.name === model ? { ...facts, window } : facts))
    this.known.keep({ ...listing, models })
  }

  private async ask(): Promise<void> {
    const { vendor } = this.endpoint
    // A plan has no list to ask for.
    if (vendor === 'openai-codex') return await this.takeCatalogue()
    let isElsewhere = true
    for (const address of addressesOf(this.endpoint)) {
      const path = vendor === 'anthropic' ? '/models?limit=1000' : '/models'
      const response = await this.fetch(`${address}${path}`, AbortSignal.timeout(LIST_TIMEOUT_MS))
      const text = await response?.text().catch(() => undefined)
      this.wasSilent = text === undefined
      if (!response || text === undefined) return
      const list = parseJson(text) as { object?: string; data?: unknown } | undefined
      const { ok, status } = response
      // A key may be allowed to chat and not to list.
      const mayNotList = status === 403 || (status === 401 && /missing scopes/i.test(text))
      if (mayNotList && vendor === 'openai') return await this.takeCatalogue()
      // Ollama without a model has null for its list.
      const rows = Array.isArray(list) ? list : (list?.data ?? (list?.object === 'list' ? [] : undefined))
      // Google and xAI refuse a wrong key with 400.
      this.isLocked ||= status === 401 || ((status === 400 || status === 403) && OF_KEY.test(text))
      isElsewhere &&= ok || status === 404
      if (ok && Array.isArray(rows)) return await this.take(rows.filter(Boolean), address)
    }
    this.isElsewhere = isElsewhere
  }

  private async takeCatalogue(): Promise<void> {
    const { namesOf } = await import('./library-catalogue.ts')
    await this.take(namesOf(this.endpoint.vendor!).map(id => ({ id })))
  }

  private askServer(address: string, signal: AbortSignal): AskServer {
    return async <Answer>(path: string, body?: object) => {
      const response = await this.fetch(`${address.replace(/\/v1$/, '')}${path}`, signal, body)
      const answer = await response?.json().catch(() => undefined)
      return response?.ok ? ((answer ?? undefined) as Answer) : undefined
    }
  }

  /** Undefined when nobody answers. */
  private async fetch(url: string, signal: AbortSignal, body?: object): Promise<Response | undefined> {
    const headers = keyHeaders(this.endpoint, await this.endpoint.key())
    const post = body && {
      method: 'POST',
      headers: { ...headers, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    }
    // A large model is loaded for minutes.
    return await fetchPatiently(url, { headers, signal, ...post }).catch(() => undefined)
  }
}
