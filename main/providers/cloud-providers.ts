// The model providers in the person's account on Ruror Oviva, for every device that works with it.
import type { ProviderConnection, ProviderSummary } from '../../bridge/records/providers.ts'
import type { ConnectionName, NewConnection } from '../../bridge/requests/providers.ts'
import { type CallAccount, type OpenAccount, pathSegment } from './cloud-api.ts'
import { type AccountProvider, accountProviders, CLOUD_CATALOG, matchCatalog } from './cloud-catalog.ts'

/** Begins the id of a provider that no entry of the catalog stands for. */
const ACCOUNT_PREFIX = 'account:'

export class CloudProviders {
  readonly #open: OpenAccount

  constructor(open: OpenAccount) {
    this.#open = open
  }

  async listCloudProviders(): Promise<ProviderSummary[]> {
    return summarize(await listAccountProviders(await this.#open()))
  }

  /** `onChange` hears of it before the listing that follows, which may fail. */
  async connectCloudProvider(
    { providerId, providerName, fields }: NewConnection,
    onChange = () => {},
  ): Promise<ProviderSummary[]> {
    const entry = CLOUD_CATALOG.find(({ id }) => id === providerId)
    if (!entry || entry.oauth || entry.unavailable) throw new Error("This provider can't be connected that way.")
    const given = (key: string) => fields[key]?.trim() ?? ''
    const { providerType: provider_type, providerName: name } = entry
    const call = await this.#open()
    const ofEntry = (await listAccountProviders(call)).filter(provider => matchCatalog(provider) === entry)
    // One that was made elsewhere has a name of its own, under which companions use it.
    const named = (name: string | undefined) => ofEntry.find(provider => provider.name === name)
    const existing = named(providerName) ?? named(name)
    // What is left empty stays as it is stored, but a stored key is never used at another address.
    const baseUrl = given('baseUrl') || existing?.base_url
    const keepsKey = existing !== undefined && !given('apiKey') && baseUrl === existing.base_url
    const isMissing = (key: string) => (key === 'baseUrl' ? !baseUrl : !given(key) && !keepsKey)
    if (entry.fields?.some(({ key, required }) => required && isMissing(key))) {
      throw new Error('Fill in the required fields.')
    }
    if (keepsKey) return summarize(await listAccountProviders(call))
    const access = { api_key: given('apiKey'), ...(baseUrl && { base_url: baseUrl }) }
    await call('POST', '/v1/providers/check', { provider_type, ...access })
    if (existing) await call('PATCH', `/v1/providers/${pathSegment(existing.id)}`, access)
    else await call('POST', '/v1/providers', { name, provider_type, ...access })
    onChange()
    return summarize(await listAccountProviders(call))
  }

  async disconnectCloudProvider(
    { providerId, providerName }: ConnectionName,
    onChange = () => {},
  ): Promise<ProviderSummary[]> {
    const isMeant = (provider: AccountProvider) =>
      providerId.startsWith(ACCOUNT_PREFIX)
        ? provider.id === providerId.slice(ACCOUNT_PREFIX.length)
        : provider.name === providerName && matchCatalog(provider)?.id === providerId
    const call = await this.#open()
    const target = (await listAccountProviders(call)).find(isMeant)
    if (!target) throw new Error('That connection is already gone.')
    await call('DELETE', `/v1/providers/${pathSegment(target.id)}`)
    onChange()
    return summarize(await listAccountProviders(call))
  }
}

async function listAccountProviders(call: CallAccount): Promise<AccountProvider[]> {
  const { data: providers } = accountProviders.safeParse(await call('GET', '/v1/providers'))
  // Taken for an account without providers, a connect would add a second one of the same name.
  if (!providers) throw new Error("Ruror Oviva's list of providers couldn't be read. Try again.")
  return providers
}

/** The whole catalog with what is connected of it, then the account's other providers. */
function summarize(account: AccountProvider[]): ProviderSummary[] {
  const matched = account.map(provider => ({ provider, entry: matchCatalog(provider) }))
  const known = CLOUD_CATALOG.map(
    (entry): ProviderSummary => ({
      id: entry.id,
      name: entry.name,
      description: entry.description,
      oauth: entry.oauth ?? false,
      fields: entry.fields ?? [],
      authMethods: [],
      connections: matched.filter(match => match.entry === entry).map(({ provider }) => toConnection(provider)),
      ...(entry.unavailable && { unavailable: entry.unavailable }),
    }),
  )
  const others = matched
    .filter(({ entry }) => !entry)
    .map(
      ({ provider }): ProviderSummary => ({
        id: `${ACCOUNT_PREFIX}${provider.id}`,
        name: provider.name,
        description: `Connected to your Letta account (${provider.provider_type})`,
        oauth: false,
        fields: [],
        authMethods: [],
        connections: [toConnection(provider)],
      }),
    )
  return [...known, ...others]
}

const toConnection = ({ name, provider_type, base_url }: AccountProvider): ProviderConnection => ({
  name,
  authType: provider_type.endsWith('oauth') ? 'oauth' : 'api',
  baseUrl: base_url || null,
})
