// The account's model providers with their keys, and the models that they offer.
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { readJson, writeJson } from './files.ts'
import { addressOf, type Endpoint, headersOf } from './provider-addresses.ts'
import { HttpError } from './router.ts'
import type { Seal } from './seal.ts'

/** How long a provider may take to list its models. */
const LISTING_LIMIT_MS = 8_000

/**
 * What callers may see of a provider. The sealed key and the models are added only in the stored
 * form.
 */
export type Provider = { id: string; name: string; provider_type: string; base_url?: string | undefined }
type Stored = Provider & { sealed_key: string; models: string[] }

/**
 * Keeps the list in memory and writes it whole after each change. A key is stored only as the seal
 * closes it, and opened again in `endpointOf`.
 */
export class Providers {
  #path: string
  #seal: Seal
  #providers: Stored[]

  constructor(folder: string, seal: Seal) {
    this.#path = join(folder, 'providers.json')
    this.#seal = seal
    this.#providers = readJson<Stored[]>(this.#path, [])
  }

  list(): Provider[] {
    // Leaves out the named fields and passes on the rest, so a private field added to `Stored`
    // must be named here too.
    return this.#providers.map(({ sealed_key: _key, models: _models, ...provider }) => provider)
  }

  /** The provider's models, by asking it; refuses a key that doesn't work. */
  async check(endpoint: Endpoint): Promise<string[]> {
    // A provider without an address isn't asked: its key goes unchecked and it has no models.
    const address = addressOf(endpoint)
    if (!address) return []
    // The models of this one are open to everybody; only the key itself tells whether it is good.
    if (endpoint.provider_type === 'openrouter' && !endpoint.base_url) await ask(`${address}/key`, endpoint)
    const { data } = (await ask(`${address}/models`, endpoint)) as { data?: { id?: unknown }[] }
    // Entries without a text id are dropped, and `models/abc` becomes `abc`, the form that handles
    // use.
    return (data ?? []).flatMap(({ id }) => (typeof id === 'string' ? [id.replace(/^models\//, '')] : []))
  }

  async create(name: string, endpoint: Endpoint): Promise<void> {
    // Handles begin with the provider's name, so `endpointOf` couldn't tell two of the same name
    // apart.
    if (this.#providers.some(known => known.name === name))
      throw new HttpError(409, `A provider named ${name} already exists.`)
    const models = await this.check(endpoint)
    // The plain key is split off here, or the spread below would write it to the file.
    const { api_key, ...kind } = endpoint
    this.#providers.push({
      id: `provider-${randomUUID()}`,
      name,
      ...kind,
      sealed_key: this.#seal.close(api_key),
      models,
    })
    this.#save()
  }

  async update(id: string, changes: { api_key: string; base_url?: string | undefined }): Promise<void> {
    const { provider_type, base_url } = this.#get(id)
    // A `base_url` missing from the changes keeps the old one; one that is present but undefined
    // replaces it.
    const endpoint = { provider_type, base_url, ...changes }
    // A refused key throws here, before anything stored is touched.
    const models = await this.check(endpoint)
    // Another change may have come while the provider was asked.
    Object.assign(this.#get(id), {
      base_url: endpoint.base_url,
      sealed_key: this.#seal.close(endpoint.api_key),
      models,
    })
    this.#save()
  }

  remove(id: string): void {
    // Called only for its 404; the filter alone would accept an unknown id in silence.
    this.#get(id)
    this.#providers = this.#providers.filter(known => known.id !== id)
    this.#save()
  }

  models() {
    return this.#providers.flatMap(({ name, provider_type, models }) =>
      models.map(model => ({
        handle: `${name}/${model}`,
        provider_name: name,
        provider_type,
        provider_category: 'byok',
      })),
    )
  }

  /** Where a model is asked, by its handle. */
  endpointOf(handle: string): Endpoint & { model: string } {
    // The slash belongs to the comparison: a provider `open` doesn't claim `openai/x`. Only the
    // name is matched; whether the model is in the stored list isn't checked.
    const provider = this.#providers.find(({ name }) => handle.startsWith(`${name}/`))
    if (!provider) throw new HttpError(404, `No provider of this account has the model ${handle}.`)
    const { name, provider_type, base_url, sealed_key } = provider
    // Cuts off the name and its slash, so `work/a/b` of the provider `work` gives the model `a/b`.
    return { model: handle.slice(name.length + 1), provider_type, base_url, api_key: this.#seal.open(sealed_key) }
  }

  #get(id: string): Stored {
    const provider = this.#providers.find(known => known.id === id)
    if (!provider) throw new HttpError(404, `Provider ${id} not found.`)
    return provider
  }

  #save(): void {
    writeJson(this.#path, this.#providers)
  }
}

/**
 * Turns each way in which the request can fail into a 400 with a sentence for the caller; a bare
 * error would come out of the router as a 500.
 */
async function ask(address: string, endpoint: Endpoint): Promise<unknown> {
  const reply = await fetch(address, {
    headers: headersOf(endpoint),
    signal: AbortSignal.timeout(LISTING_LIMIT_MS),
  }).catch(() => {
    throw new HttpError(400, `The provider can't be reached at ${new URL(address).host}.`)
  })
  if (reply.status === 401 || reply.status === 403) throw new HttpError(400, 'Invalid API key')
  if (!reply.ok) throw new HttpError(400, `Provider request failed (${reply.status})`)
  // The time limit covers the body as well, so a listing that breaks off halfway also ends here.
  return reply.json().catch(() => {
    throw new HttpError(400, 'The provider answered with something that is no list of models.')
  })
}
