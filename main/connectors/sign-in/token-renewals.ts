// Keeps a connector's access token fresh. Whatever the person does meanwhile wins over a renewal.
import type { ConnectorSignIn, StoredConnector } from '../../settings/connector-settings.ts'
import type { Clock } from '../../system/clock.ts'
import type { ConnectorList } from '../stored/connector-list.ts'
import { isBrowserUrl, isSameSite } from './addresses.ts'
import { boundServer, discoverAuth } from './discovery.ts'
import { requestToken, tokensOf } from './token-request.ts'

const RENEWAL_MARGIN_MS = 120_000

interface RenewalTarget {
  tokenEndpoint: string
  resource: string
  /** For a sign-in that didn't know its server yet. */
  binding?: ReturnType<typeof boundServer>
}

export class TokenRenewals {
  readonly #list: ConnectorList
  readonly #clock: Clock
  /** How often each connector was signed out. */
  readonly #oauthGenerations = new Map<string, number>()
  /** By connector and refresh token: a server may take each only once. */
  readonly #renewals = new Map<string, Promise<string | null>>()

  constructor(list: ConnectorList, clock: Clock) {
    this.#list = list
    this.#clock = clock
  }

  /** Gives the test whether the connector is still there, at the same address and not signed out since. */
  watch({ id, url }: StoredConnector): () => boolean {
    const generation = this.#oauthGenerations.get(id)
    return () => this.#oauthGenerations.get(id) === generation && this.#list.find(id)?.url === url
  }

  signedOut(id: string): void {
    this.#oauthGenerations.set(id, (this.#oauthGenerations.get(id) ?? 0) + 1)
  }

  /** The token to send; when it can't be renewed, the server decides whether the one at hand will do. */
  tokenFor = (stored: StoredConnector): Promise<string | null> =>
    this.freshToken(stored).catch(() => stored.oauth?.accessToken ?? null)

  async freshToken(stored: StoredConnector): Promise<string | null> {
    const { oauth } = this.#saved(stored) ?? stored
    if (!oauth) return null
    const { accessToken, refreshToken, expiresAt } = oauth
    if (expiresAt === undefined || expiresAt - this.#clock.now() > RENEWAL_MARGIN_MS || !refreshToken)
      return accessToken
    const key = `${stored.id}\n${refreshToken}`
    const renewal =
      this.#renewals.get(key) ?? this.#renewToken(stored, oauth, refreshToken).finally(() => this.#renewals.delete(key))
    this.#renewals.set(key, renewal)
    return renewal
  }

  /** The server may have spent the old refresh token already, so a quit waits for the new one. */
  whenRenewed(): Promise<unknown> {
    return Promise.allSettled(this.#renewals.values())
  }

  #saved({ id, url }: StoredConnector): StoredConnector | undefined {
    const saved = this.#list.find(id)
    return saved?.url === url ? saved : undefined
  }

  async #renewToken(stored: StoredConnector, oauth: ConnectorSignIn, refreshToken: string): Promise<string | null> {
    const isUnchanged = this.watch(stored)
    const isCurrent = () => isUnchanged() && JSON.stringify(this.#saved(stored)?.oauth) === JSON.stringify(oauth)
    const savedToken = () => this.#saved(stored)?.oauth?.accessToken ?? null
    const keepCurrent = (why: string) => {
      console.warn(`[connectors] ${stored.name}: ${why}; using the current one`)
      return isCurrent() ? oauth.accessToken : savedToken()
    }

    const target = await this.#renewalTarget(stored, oauth)
    if (!target) return keepCurrent("couldn't find where to renew its sign-in")
    if (!isCurrent()) return savedToken()
    const { ok, status, text } = await requestToken(this.#clock, target.tokenEndpoint, {
      grant_type: 'refresh_token',
      refresh_token: refreshToken,
      client_id: oauth.clientId,
      ...(oauth.clientSecret && { client_secret: oauth.clientSecret }),
      resource: target.resource,
    })
    if (!ok) return keepCurrent(`renewing its sign-in was refused (${status})`)
    const tokens = tokensOf(JSON.parse(text) ?? {}, this.#clock.now())
    if (!isCurrent()) return savedToken()
    if (!tokens) return keepCurrent('the sign-in renewal had no new token')
    this.#list.updateStored(stored.id, now => ({ ...now, oauth: { ...oauth, ...target.binding, ...tokens } }))
    return tokens.accessToken
  }

  async #renewalTarget({ name, url }: StoredConnector, oauth: ConnectorSignIn): Promise<RenewalTarget | undefined> {
    if (!url) return
    const { tokenEndpoint, resource = url } = oauth
    if (tokenEndpoint) return isBrowserUrl(tokenEndpoint) ? { tokenEndpoint, resource } : undefined
    const auth = await discoverAuth(this.#clock, url)
    if (!auth) return
    // Otherwise a server could name any place for a refresh token that another one gave out.
    if (isSameSite(auth.issuer, url) && isSameSite(auth.tokenEndpoint, url))
      return { ...auth, binding: boundServer(auth) }
    console.warn(`[connectors] ${name}: its sign-in server is on another site; sign in again to keep it renewing`)
  }
}
