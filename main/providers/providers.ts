// The model providers of the connected runtime: listed, connected with a key or an address, disconnected. With Ruror
// Oviva the same requests are answered from the person's account.
import type { ProviderSummary, SavedProviderCheck } from '../../bridge/records/providers.ts'
import type { ConnectionName, NewConnection } from '../../bridge/requests/providers.ts'
import type { Live } from '../live/live.ts'
import type { CloudProviders } from './cloud-providers.ts'
import { isLocalServer, ProviderChecks } from './provider-checks.ts'
import { connectedOf, type RuntimeProvider, toProviderSummary } from './provider-summary.ts'

/** How often in a row a server that once answered may miss a quick check before it counts as gone. */
const ALLOWED_MISSES = 1

/** Hears of each connection that was made or removed here; only a removed one has its name. */
type NoteChange = (providerId: string, connectionName?: string) => void

export class Providers {
  readonly #live: Live
  readonly #cloud: CloudProviders
  readonly #checks: ProviderChecks
  readonly #noteChange: NoteChange
  readonly #missedRechecks = new Map<string, number>()
  /** The connections of the last listing, as one text. */
  #connectionsSeen: string | null = null
  #connectionsChangedAt = 0

  constructor(
    live: Live,
    cloud: CloudProviders,
    noteChange: NoteChange,
    checks = new ProviderChecks(undefined, live.clock),
  ) {
    this.#live = live
    this.#cloud = cloud
    this.#noteChange = noteChange
    this.#checks = checks
  }

  onCloud(): boolean {
    return this.#backend() === 'cloud'
  }

  /** When a connection was last seen to come, go or change, in milliseconds; 0 for never. */
  get connectionsChangedAt(): number {
    return this.#connectionsChangedAt
  }

  /** A program of its own has connected a provider, which the next listing of models may come before. */
  noteSignIn(): void {
    this.#connectionsChangedAt = this.#live.clock.now()
  }

  async listProviders(): Promise<ProviderSummary[]> {
    if (this.onCloud()) return this.#cloud.listCloudProviders()
    const entries = await this.#ask('list_connect_providers')
    this.#noteConnections(entries, false)
    return Promise.all(this.#summaries(entries).map(provider => this.#recheckServer(provider)))
  }

  async connectProvider(connection: NewConnection): Promise<ProviderSummary[]> {
    const { providerId, authMethodId, fields } = connection
    if (this.onCloud()) return this.#cloud.connectCloudProvider(connection, () => this.#noteChange(providerId))
    const { control, settings } = this.#live
    const generation = control.controlGeneration()
    const typed = Object.entries(fields).map(([key, value]) => [key, value.trim()] as const)
    const given = Object.fromEntries(typed.filter(([, value]) => value !== ''))
    const isHere = this.#backend() === 'local'
    const check = isHere ? await this.#checks.checkProvider(providerId, given) : 'unchecked'
    if (check === 'rejected') throw new Error(rejectedMessage(await this.#nameOf(providerId)))
    // The check takes its time, and a key is only given to the runtime for which it was typed.
    if (control.controlGeneration() !== generation) {
      throw new Error('Tallowmere reconnected meanwhile, so nothing was saved. Try again.')
    }
    const entries = await this.#ask('connect_provider', {
      provider_id: providerId,
      ...(authMethodId && { auth_method_id: authMethodId }),
      fields: given,
    })
    this.#noteChange(providerId)
    if (isHere) settings.setProviderCheck(providerId, check)
    return this.#changed(providerId, entries)
  }

  async disconnectProvider({ providerId, providerName }: ConnectionName): Promise<ProviderSummary[]> {
    const noteChange = () => this.#noteChange(providerId, providerName)
    if (this.onCloud()) return this.#cloud.disconnectCloudProvider({ providerId, providerName }, noteChange)
    const entries = await this.#ask('disconnect_provider', {
      provider_id: providerId,
      ...(providerName && { provider_name: providerName }),
    })
    noteChange()
    this.#live.settings.setProviderCheck(providerId, null)
    return this.#changed(providerId, entries)
  }

  #backend() {
    return this.#live.settings.getConnectionConfig().backend
  }

  /** Each of these requests is answered with all providers. */
  async #ask(type: string, body: object = {}): Promise<RuntimeProvider[]> {
    const { providers } = await this.#live.control.request(type, { target: 'local', ...body })
    return providers as RuntimeProvider[]
  }

  #changed(providerId: string, entries: RuntimeProvider[]): ProviderSummary[] {
    this.#missedRechecks.delete(providerId)
    this.#noteConnections(entries, true)
    return this.#summaries(entries)
  }

  #summaries(entries: RuntimeProvider[]): ProviderSummary[] {
    const { settings } = this.#live
    const storedCheck = (id: string) => (settings.providerCheck(id) as SavedProviderCheck | null) ?? 'unchecked'
    return entries.map(entry => toProviderSummary(entry, this.#backend() === 'local' ? storedCheck : null))
  }

  async #nameOf(providerId: string): Promise<string> {
    const providers = await this.listProviders().catch(() => [])
    return providers.find(({ id }) => id === providerId)?.name ?? 'The provider'
  }

  /** What is said of a model server depends on whether it answers now; one missed check may be chance. */
  async #recheckServer(provider: ProviderSummary): Promise<ProviderSummary> {
    const { id, check, connections } = provider
    if (!check || !isLocalServer(id)) return provider
    const listed = this.#connectionsSeen
    const found = await this.#checks.recheckServer(id, connections[0]?.baseUrl ?? '')
    // It was connected anew or disconnected meanwhile.
    if (this.#connectionsSeen !== listed) return provider
    if (check !== 'verified') {
      this.#live.settings.setProviderCheck(id, found)
      return { ...provider, check: found }
    }
    if (found !== 'unreachable') {
      this.#missedRechecks.delete(id)
      return provider
    }
    const missed = (this.#missedRechecks.get(id) ?? 0) + 1
    this.#missedRechecks.set(id, missed)
    return missed > ALLOWED_MISSES ? { ...provider, check: found } : provider
  }

  #noteConnections(entries: RuntimeProvider[], changed: boolean): void {
    const connections = entries.flatMap(entry =>
      connectedOf(entry).map(({ provider_name = '', auth_type = '', base_url = '' }) => [
        entry.id,
        provider_name,
        auth_type,
        base_url,
      ]),
    )
    const seen = JSON.stringify(connections)
    if (changed || (this.#connectionsSeen !== null && this.#connectionsSeen !== seen)) {
      this.#connectionsChangedAt = this.#live.clock.now()
    }
    this.#connectionsSeen = seen
  }
}

const rejectedMessage = (providerName: string) =>
  `${providerName} rejected that key, so it wasn't saved. Check it was copied whole and hasn't been revoked, then try again.`
