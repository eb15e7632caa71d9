// The account's model providers with their keys, and the models that they offer.
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { SealedFile } from '../../letta-runtime/store/sealed-file.ts'
import { HttpError } from '../http/router.ts'
import { addressOf, type Endpoint, headersOf } from './provider-addresses.ts'

/** How long a provider may take to list its models. */
const LISTING_LIMIT_MS = 8_000
/** Of a plan that was signed in to, a runtime plays the one model itself. */
const PLAN_MODELS = ['practice']

export type Provider = { id: string; name: string } & Omit<Endpoint, 'api_key'>
type Stored = { id: string; name: string; endpoint: Endpoint; models: string[] }

export class Providers {
  #file: SealedFile<Stored[]>

  constructor(folder: string) {
    this.#file = new SealedFile<Stored[]>(join(folder, 'providers'), folder, [])
  }

  async list(): Promise<Provider[]> {
    return (await this.#file.read()).map(({ id, name, endpoint }) => {
      const { api_key: _key, ...known } = endpoint
      return { id, name, ...known }
    })
  }

  /** The provider's models, by asking it; refuses a key that doesn't work. */
  async check(endpoint: Endpoint): Promise<string[]> {
    const address = addressOf(endpoint)
    if (!address) throw new HttpError(400, `${endpoint.provider_type} takes no key here.`)
    // The models of this one are open to everybody; only the key itself tells whether it is good.
    if (endpoint.provider_type === 'openrouter' && !endpoint.base_url) await ask(`${address}/key`, endpoint)
    const { data } = (await ask(`${address}/models`, endpoint)) as { data?: { id?: unknown }[] }
    return (data ?? []).flatMap(({ id }) => (typeof id === 'string' ? [id.replace(/^models\//, '')] : []))
  }

  /** `signedIn`: its key comes from a sign-in, can't be tried, and replaces that of an earlier one. */
  async create(name: string, endpoint: Endpoint, signedIn: boolean): Promise<void> {
    const models = signedIn ? PLAN_MODELS : await this.check(endpoint)
    await this.#file.change(providers => {
      const known = providers.find(provider => provider.name === name)
      if (known && !signedIn) throw new HttpError(409, `A provider named ${name} already exists.`)
      const provider = { id: known?.id ?? `provider-${randomUUID()}`, name, endpoint, models }
      return [...providers.filter(other => other !== known), provider]
    })
  }

  async update(id: string, changes: Pick<Endpoint, 'api_key' | 'base_url'>): Promise<void> {
    const known = find(await this.#file.read(), id)
    const endpoint = { ...known.endpoint, ...changes }
    const models = await this.check(endpoint)
    await this.#file.change(providers => {
      find(providers, id)
      return providers.map(provider => (provider.id === id ? { ...provider, endpoint, models } : provider))
    })
  }

  async remove(id: string): Promise<void> {
    await this.#file.change(providers => {
      const known = find(providers, id)
      return providers.filter(provider => provider !== known)
    })
  }

  async models() {
    return (await this.#file.read()).flatMap(({ name, endpoint, models }) =>
      models.map(model => ({
        handle: `${name}/${model}`,
        provider_name: name,
        provider_type: endpoint.provider_type,
        provider_category: 'byok',
      })),
    )
  }

  /** Where a model is asked, by its handle. */
  async endpointOf(handle: string): Promise<Endpoint & { model: string }> {
    const provider = (await this.#file.read()).find(({ name }) => handle.startsWith(`${name}/`))
    if (!provider) throw new HttpError(404, `No provider of this account has the model ${handle}.`)
    return { model: handle.slice(provider.name.length + 1), ...provider.endpoint }
  }
}

function find(providers: Stored[], id: string): Stored {
  const provider = providers.find(known => known.id === id)
  if (!provider) throw new HttpError(404, `Provider ${id} not found.`)
  return provider
}

async function ask(address: string, endpoint: Endpoint): Promise<unknown> {
  const reply = await fetch(address, {
    headers: headersOf(endpoint),
    signal: AbortSignal.timeout(LISTING_LIMIT_MS),
  }).catch(() => {
    throw new HttpError(400, `The provider can't be reached at ${new URL(address).host}.`)
  })
  if (reply.status === 401 || reply.status === 403) throw new HttpError(400, 'Invalid API key')
  if (!reply.ok) throw new HttpError(400, `Provider request failed (${reply.status})`)
  return reply.json().catch(() => {
    throw new HttpError(400, 'The provider answered with something that is no list of models.')
  })
}
