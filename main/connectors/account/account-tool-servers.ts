// Attaching a tool changes the person's account. It is done only for a tool that the newest listing has shown, for the
// same companion and the same account.
import { randomUUID } from 'node:crypto'
import type { Connector } from '../../../bridge/requests/connectors.ts'
import { type CloudAccess, pathSegment } from '../../providers/cloud-api.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { Clock } from '../../system/clock.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { mapCloudConnector } from './account-connector.ts'
import { AccountLists, cloudCalls } from './account-lists.ts'

interface Evidence {
  /** The listing's id. */
  request: string
  /** Empty while the listing runs. */
  identity: string
  /**
   * The ids that may be changed, whether attached or not; the state they were shown in isn't kept.
   */
  tools: Set<string>
}

export class AccountToolServers {
  readonly #settings: Settings
  readonly #cloudAccess: CloudAccess
  readonly #clock: Clock
  /** By companion. */
  readonly #cloudEvidence = new Map<string, Evidence>()

  constructor(settings: Settings, cloudAccess: CloudAccess, clock: Clock) {
    this.#settings = settings
    this.#cloudAccess = cloudAccess
    this.#clock = clock
  }

  /**
   * Starts by replacing the companion's evidence, before anything is awaited. From then on an
   * older listing is no longer current, and changes are refused because no tool is in the set yet.
   */
  async cloudConnectors(agentId: string): Promise<Connector[]> {
    const discoveryId = randomUUID()
    const identity = this.#cloudIdentity()
    this.#cloudEvidence.set(agentId, { request: discoveryId, identity: '', tools: new Set() })
    const isCurrent = () =>
      this.#cloudEvidence.get(agentId)?.request === discoveryId && this.#cloudIdentity() === identity

    const lists = new AccountLists(cloudCalls(this.#clock, await this.#cloudAccess()), isCurrent)
    // Getting the access was awaited, so the token may belong to another account than the identity
    // taken above.
    if (this.#cloudIdentity() !== identity) throw new Error('The account changed. Please retry.')
    // A failure of the servers rejects the listing, while one of the attachments arrives as a
    // value and leaves the connectors 'unknown'.
    const [servers, attached] = await Promise.all([lists.servers(), lists.attached(agentId)])
    const connectors = await Promise.all(
      servers.map(async server =>
        mapCloudConnector(server, await lists.catalog(server.id), attached, { agentId, discoveryId }),
      ),
    )
    // The lists check before they ask, not after, so a change during the last answers is caught
    // here.
    if (!isCurrent()) throw new Error('The account or discovery request changed. Please retry.')

    // Connectors whose state is unknown are shown but permit no change; those that are 'off' do.
    const verified = connectors.filter(({ cloudDiscovery }) => cloudDiscovery?.attachment !== 'unknown')
    const tools = new Set(verified.flatMap(connector => connector.tools.map(({ id }) => id)))
    this.#cloudEvidence.set(agentId, { request: discoveryId, identity, tools })
    return connectors
  }

  async setLettaToolAttached(agentId: string, toolId: string, attached: boolean, discoveryId: string): Promise<void> {
    const identity = this.#cloudIdentity()
    const cloud = cloudCalls(this.#clock, await this.#cloudAccess())
    const evidence = this.#cloudEvidence.get(agentId)
    // Compares the evidence as an object, so a listing that started meanwhile fails this, even for
    // the same account.
    const holds = () => this.#cloudIdentity() === identity && this.#cloudEvidence.get(agentId) === evidence
    const wasShown = evidence?.request === discoveryId && evidence.identity === identity && evidence.tools.has(toolId)
    // holds() is asked here because the account may have changed while the access was awaited,
    // after `identity` was taken.
    if (this.#settings.getConnectionConfig().backend !== 'cloud' || !wasShown || !holds()) {
      throw new Error('Attachment state is not verified for this account. Refresh connectors before changing tools.')
    }
    const path = `/v1/agents/${pathSegment(agentId)}/tools/${attached ? 'attach' : 'detach'}/${pathSegment(toolId)}`
    // allSettled turns a rejection into a value, so a failed call and a change of account during
    // the call take the same way out below.
    const [change] = await Promise.allSettled([cloud('PATCH', path)])
    if (change.status === 'fulfilled' && holds()) return
    // A newer listing's evidence is left alone; only that of the listing this change relied on is
    // dropped. The error is thrown even when the service accepted the change but the account or
    // listing moved on, since the screen no longer matches.
    if (this.#cloudEvidence.get(agentId)?.request === discoveryId) this.#cloudEvidence.delete(agentId)
    throw new Error('Could not confirm the tool change. Refresh connectors to check its state before retrying.')
  }

  /**
   * A digest over the settings that decide which account is reached and how. A change in any one
   * of them gives another identity, and the evidence holds the digest instead of the keys.
   */
  #cloudIdentity(): string {
    const { backend, apiBaseUrl, serverUrl, apiKey, lettaSignedIn, serverToken } = this.#settings.getConnectionConfig()
    const { connectionRevision } = this.#settings.getSettings()
    const values = [backend, apiBaseUrl, serverUrl, apiKey, lettaSignedIn, serverToken, connectionRevision]
    return jsonDigest(values)
  }
}
