// The person's connections to model providers, kept sealed with their keys.
import type { SealedFile } from '../store/sealed-file.ts'
import { BUILT_IN } from './built-in.ts'
import { CATALOGUE, type Provider } from './catalogue.ts'

export interface SavedConnection {
  providerId: string
  name: string
  authType: 'oauth' | 'api'
  apiKey?: string
  baseUrl?: string
}

/** After a change the models take this long until they can be used. */
const SETTLING_MS = 1_200

export class Connections {
  private readonly file: SealedFile<SavedConnection[]>
  private seen: string | null = null
  private changedAt = -Infinity
  /** As last read. */
  all: SavedConnection[] = []

  constructor(file: SealedFile<SavedConnection[]>) {
    this.file = file
  }

  /** A sign-in is saved by a process of its own, so the file is read before every use. */
  async refresh(): Promise<void> {
    this.all = await this.file.read()
    const text = JSON.stringify(this.all)
    if (this.seen !== null && text !== this.seen) this.changedAt = Date.now()
    this.seen = text
  }

  get settling(): boolean {
    return Date.now() - this.changedAt < SETTLING_MS
  }

  /** The catalogue as clients see it. */
  async providers() {
    await this.refresh()
    return CATALOGUE.map(({ baseUrl: _address, ...provider }) => ({
      ...provider,
      connected_providers:
        provider.id === BUILT_IN
          ? [{ is_connected: true, provider_name: BUILT_IN, auth_type: 'oauth' }]
          : this.all
              .filter(({ providerId }) => providerId === provider.id)
              .map(({ name, authType, baseUrl }) => ({
                is_connected: true,
                provider_name: name,
                auth_type: authType,
                ...(baseUrl && { base_url: baseUrl }),
              })),
    }))
  }

  async connect(providerId: string, fields: Record<string, unknown>): Promise<void> {
    const provider = find(providerId)
    if (provider.is_oauth) throw new Error(`${provider.display_name} is connected by signing in.`)
    if (!provider.fields) throw new Error(`${provider.display_name} is always connected.`)
    const given = (key: string) => (typeof fields[key] === 'string' ? fields[key].trim() : '')
    for (const { key, label, required } of provider.fields) {
      if (required && given(key) === '') throw new Error(`${provider.display_name} needs the ${label}.`)
    }
    const baseUrl = given('baseUrl').replace(/\/+$/, '')
    if (baseUrl !== '' && !/^https?:\/\/\S+$/i.test(baseUrl))
      throw new Error('The server address must begin with http:// or https://.')
    const apiKey = given('apiKey')
    await this.save({
      providerId,
      name: provider.provider_name ?? providerId,
      authType: 'api',
      ...(apiKey && { apiKey }),
      ...(baseUrl && { baseUrl }),
    })
  }

  /** One connection a provider: a new one takes the place of the old. */
  async save(connection: SavedConnection): Promise<void> {
    await this.file.change(saved => [
      ...saved.filter(({ providerId }) => providerId !== connection.providerId),
      connection,
    ])
    await this.refresh()
    this.changedAt = Date.now()
  }

  async disconnect(providerId: string, name?: string): Promise<void> {
    if (providerId === BUILT_IN) throw new Error('The built-in model belongs to the runtime and stays connected.')
    await this.refresh()
    const isIt = (saved: SavedConnection) => saved.providerId === providerId && (!name || saved.name === name)
    if (!this.all.some(isIt)) throw new Error(`${find(providerId).display_name} isn’t connected.`)
    await this.file.change(saved => saved.filter(connection => !isIt(connection)))
    await this.refresh()
    this.changedAt = Date.now()
  }
}

export function find(providerId: string): Provider {
  const provider = CATALOGUE.find(({ id }) => id === providerId)
  if (!provider) throw new Error(`There is no provider "${providerId}".`)
  return provider
}
