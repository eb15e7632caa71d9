// The person's connections to model providers, kept sealed with their keys.
import { join } from 'node:path'
import { SealedFile } from '../../store/sealed-file.ts'
import { BUILT_IN } from '../built-in/built-in.ts'
import { CATALOGUE, providerOf } from './catalogue.ts'
import { underLock } from './process-lock.ts'

export interface PlanCredential {
  access: string
  /** Spent by its use. */
  refresh: string
  /** In ms. */
  expires: number
  accountId: string
}

export interface SavedConnection {
  providerId: string
  name: string
  authType: 'oauth' | 'api'
  apiKey?: string
  baseUrl?: string
  /** Of a ChatGPT plan; `planCredential` gives one that is good now. */
  credential?: PlanCredential
  /** The plan that tests sign in to. */
  isPractice?: boolean
}

/** After a change the models take this long until they can be used. */
const SETTLING_MS = 1_200

/** People copy the whole address of a request, or that of the server's own page. */
const AT_ITS_END = /(?:\/(?:chat\/completions|completions|responses|messages|models))?\/*(?:#.*)?$/

const NO_KEY =
  'That key has characters that no key has, so it wasn’t saved. Check that it was copied whole, then try again.'

export class Connections {
  private readonly file: SealedFile<SavedConnection[]>
  private readonly lock: string
  private seen: string | null = null
  private changedAt = -Infinity
  /** As last read. */
  all: SavedConnection[] = []

  constructor(stateFolder: string) {
    this.file = new SealedFile<SavedConnection[]>(join(stateFolder, 'providers'), stateFolder, [])
    this.lock = join(stateFolder, 'providers.lock')
  }

  /** A sign-in is saved by a process of its own, so the file is read before every use. */
  async refresh(): Promise<void> {
    // Earlier versions saved a sign-in that had signed in nowhere.
    this.all = (await this.file.read()).filter(
      saved => saved.authType === 'api' || saved.credential || saved.isPractice,
    )
    // A renewal is no change.
    const text = JSON.stringify(this.all.map(saved => ({ ...saved, credential: saved.credential?.accountId })))
    if (this.seen !== null && text !== this.seen) this.changedAt = Date.now()
    this.seen = text
  }

  /** No other process writes between the reading and the writing. */
  async change(changed: (saved: SavedConnection[]) => SavedConnection[] | Promise<SavedConnection[]>): Promise<void> {
    await underLock(this.lock, async () => {
      const after = await changed(await this.file.read())
      await this.file.change(() => after)
    })
    await this.refresh()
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

  /** `check` may refuse it, and then nothing changes. */
  async connect(
    providerId: string,
    fields: Record<string, unknown>,
    check: (connection: SavedConnection) => Promise<void> = async () => {},
  ): Promise<void> {
    const provider = providerOf(providerId)
    if (provider.is_oauth) throw new Error(`${provider.display_name} is connected by signing in.`)
    if (!provider.fields) throw new Error(`${provider.display_name} is always connected.`)
    await this.refresh()
    const stored = this.all.find(saved => saved.providerId === providerId)
    const given = (key: string) => (typeof fields[key] === 'string' ? fields[key].trim() : '')
    // Without one it is the provider's own: an update names the stored address again.
    const baseUrl = given('baseUrl').replace(AT_ITS_END, '')
    if (baseUrl !== '' && !/^https?:\/\/\S+$/i.test(baseUrl))
      throw new Error('The server address must begin with http:// or https://.')
    const hasMoved = stored && (baseUrl || provider.baseUrl) !== (stored.baseUrl ?? provider.baseUrl)
    // A key that is left empty stays as it is stored, but goes only to the address that it was given for.
    const apiKey = given('apiKey') || (hasMoved ? '' : (stored?.apiKey ?? ''))
    // It can't even be sent. Vendors show keys shortened by "…", and some programs turn quotes into “these”.
    if (/[^ -~]/.test(apiKey)) throw new Error(NO_KEY)
    const values = { apiKey, baseUrl }
    for (const { key, label, required } of provider.fields) {
      if (!required || values[key] !== '') continue
      throw new Error(
        hasMoved && key === 'apiKey'
          ? 'The stored key belongs to the address before. Enter the key for the new one.'
          : `${provider.display_name} needs the ${label}.`,
      )
    }
    const connection: SavedConnection = {
      providerId,
      name: provider.provider_name ?? providerId,
      authType: 'api',
      ...(apiKey && { apiKey }),
      ...(baseUrl && { baseUrl }),
    }
    await check(connection)
    await this.save(connection)
  }

  /** One connection a provider: a new one takes the place of the old. */
  async save(connection: SavedConnection): Promise<void> {
    await this.change(saved => [...saved.filter(({ providerId }) => providerId !== connection.providerId), connection])
    this.changedAt = Date.now()
  }

  async disconnect(providerId: string, name?: string): Promise<void> {
    if (providerId === BUILT_IN) throw new Error('The built-in model belongs to the runtime and stays connected.')
    await this.refresh()
    const isIt = (saved: SavedConnection) => saved.providerId === providerId && (!name || saved.name === name)
    if (!this.all.some(isIt)) throw new Error(`${providerOf(providerId).display_name} isn’t connected.`)
    await this.change(saved => saved.filter(connection => !isIt(connection)))
    this.changedAt = Date.now()
  }
}
