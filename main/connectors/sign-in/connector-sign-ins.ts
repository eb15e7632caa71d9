// Signing a web connector in and out.
import type { authorizeMcpServerWithStorage } from '#letta-client'
import { messageOf } from '../../../ground/message-of.ts'
import type { ConnectorSignIn, StoredConnector } from '../../settings/connector-settings.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { Clock } from '../../system/clock.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { CLOSING, shownText } from '../connections/connector-failure.ts'
import type { ConnectorList } from '../stored/connector-list.ts'
import { isBrowserUrl, isSameSite, regionalUrl, savedSignInKey } from './addresses.ts'
import { boundServer, type ConnectorAuth, discoverAuth } from './discovery.ts'
import { LoopbackSignIn } from './loopback-sign-in.ts'
import type { TokenRenewals } from './token-renewals.ts'
import { tokensOf } from './token-request.ts'

/**
 * Runs anew for each attempt, so a sign-in that is repeated at another address gets five more
 * minutes.
 */
const SIGN_IN_LIMIT_MS = 5 * 60_000

export interface SignInWays {
  /** The address of the client-ID document; empty while the build has none. */
  clientId: string
  /** In place of the one that the document names. */
  redirectPort?: number
  authorize: typeof authorizeMcpServerWithStorage
  openExternal(address: string): Promise<void>
}

interface Needs extends SignInWays {
  settings: Settings
  list: ConnectorList
  /**
   * Has to be the one that renews the tokens too: a sign-out counted there stops a running sign-in
   * and a running renewal alike.
   */
  renewals: TokenRenewals
  clock: Clock
}

/** A sign-in may move the connector to another host of its site. */
interface SignedIn {
  url: string
  oauth: ConnectorSignIn
}

/**
 * Signs in by one of two ways: over the loopback listener where discovery finds a server that
 * takes client-ID documents, otherwise through `authorize`. Both end in a `SignedIn`, which
 * `signInConnector` stores only if the connector wasn't moved, removed or signed out meanwhile.
 */
export class ConnectorSignIns {
  readonly #needs: Needs
  readonly #loopback: LoopbackSignIn
  /** What the sign-in module notes while it works. It never reaches the disk. */
  readonly #signInScratch = new Map<string, string>()
  /**
   * The module's runs share one scratch map, so it may be emptied only when this is back at 0.
   */
  #signInsRunning = 0
  #quit = new AbortController()

  constructor(needs: Needs) {
    this.#needs = needs
    const { clock, clientId, redirectPort: port } = needs
    // Fields are set before the constructor's body runs, so `#openBrowser` exists here though it
    // stands last. One instance serves all sign-ins, since it has to know which of them holds the
    // port.
    this.#loopback = new LoopbackSignIn({ clock, clientId, port, openBrowser: this.#openBrowser })
  }

  /** `assertMayChange` is asked once the person is back from the browser. */
  async signInConnector(id: string, assertMayChange = () => {}): Promise<void> {
    const { list, renewals, clock, clientId } = this.#needs
    const stored = list.find(id)
    if (stored?.kind !== 'url' || !stored.url) throw new Error('Only web connectors can sign in.')
    // Taken before the first wait, so a change during discovery counts too.
    const isUnchanged = renewals.watch(stored)
    const auth = clientId ? await discoverAuth(clock, stored.url) : null
    const signedIn = auth?.clientIdDocuments
      ? await this.#withClientId(stored.url, auth)
      : await this.#throughModule(stored, stored.url)
    if (!isUnchanged()) {
      throw new Error("This connector changed while you were signing in, so the sign-in wasn't kept. Try again.")
    }
    // Nothing is awaited between the check above and the update, so no change can slip in; if this
    // throws, nothing is stored.
    assertMayChange()
    // Starts from the entry as it is now, so other edits made meanwhile stay; `stored` would bring
    // the old values back.
    list.updateStored(id, now => ({ ...now, ...signedIn }))
  }

  signOut(id: string): void {
    const { list, renewals, settings } = this.#needs
    // Counted first, and even for a connector that is gone, so a sign-in or renewal under way no
    // longer stores its tokens.
    renewals.signedOut(id)
    const stored = list.find(id)
    if (stored) settings.clearConnectorSignIn(id, stored.url && savedSignInKey(stored.name, stored.url))
  }

  forgetSavedSignIn({ name, url }: Pick<StoredConnector, 'name' | 'url'>): void {
    if (!url) return
    const { settings } = this.#needs
    const key = savedSignInKey(name, url)
    try {
      if (settings.getConnectorOAuthValue(key)) settings.setConnectorOAuthValue(key)
    } catch (error) {
      // Only a warning: `#authorize` calls this first, and an error here would stop the new
      // sign-in.
      console.warn(`[connectors] ${name}: couldn't clear its old saved sign-in: ${messageOf(error)}`)
    }
  }

  /** Ends those that wait for the person now; later ones are not refused. */
  cancelAll(): void {
    this.#quit.abort(new Error(CLOSING))
    // An aborted signal stays aborted, so sign-ins that start later need a new controller.
    this.#quit = new AbortController()
  }

  async #withClientId(url: string, auth: ConnectorAuth): Promise<SignedIn> {
    const tokens = await this.#inTime(signal => this.#loopback.signInWithClientId(auth, signal))
    const oauth = { ...tokens, clientId: this.#needs.clientId, ...boundServer(auth) }
    return { url: regionalUrl(url, auth.resource), oauth }
  }

  async #throughModule(stored: StoredConnector, address: string): Promise<SignedIn> {
    this.#signInsRunning += 1
    const { url, oauth } = await this.#authorize(stored.name, address)
      .catch(error => {
        // The resource's address is known only from the module's message. It is tried once, and
        // only on the same site; a second mismatch goes on to the next `catch`.
        const moved = /Protected resource (https:\/\/\S+) does not match/.exec(messageOf(error))?.[1]
        if (!moved || !isSameSite(moved, address)) throw error
        return this.#authorize(stored.name, moved)
      })
      .catch(error => {
        // Comes after the retry, which needs the message as the module wrote it.
        throw new Error(shownText(messageOf(error), stored))
      })
      .finally(() => {
        this.#signInsRunning -= 1
        if (this.#signInsRunning === 0) this.#signInScratch.clear()
      })
    // Without an answer here the sign-in is kept all the same, only with no server bound to it;
    // `TokenRenewals` then looks for one when the token is due.
    const auth = await discoverAuth(this.#needs.clock, url).catch(() => null)
    return { url, oauth: { ...oauth, ...(auth && boundServer(auth)) } }
  }

  async #authorize(name: string, url: string): Promise<SignedIn> {
    // A retry clears the entry for the address it moved to as well, since the key depends on both
    // name and address.
    this.forgetSavedSignIn({ name, url })
    const scratch = this.#signInScratch
    const answer = await this.#inTime(signal =>
      this.#needs.authorize({
        agentId: 'tallowmere',
        storageNamespace: 'tallowmere-settings',
        storage: {
          get: async key => scratch.get(key) ?? null,
          set: async (key, value) => void scratch.set(key, value),
          delete: async key => void scratch.delete(key),
        },
        serverName: name,
        serverUrl: url,
        openBrowser: this.#openBrowser,
        signal,
      }),
    )
    const tokens = tokensOf(answer, this.#needs.clock.now())
    if (!tokens) throw new Error('Sign-in failed: the server gave no token.')
    // Renewals send these again, so they are kept with the tokens; the secret only where the
    // server gave one.
    const { client_id: clientId, client_secret: clientSecret } = answer
    return { url, oauth: { ...tokens, clientId, ...(clientSecret && { clientSecret }) } }
  }

  #inTime<Result>(signIn: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const untilQuit = (limit: AbortSignal) => signIn(AbortSignal.any([limit, this.#quit.signal]))
    return withTimeLimit(this.#needs.clock, SIGN_IN_LIMIT_MS, untilQuit, 'Sign-in timed out. Try again.')
  }

  /** The address comes from a stranger, and the system would open any kind. */
  #openBrowser = async (address: string): Promise<void> => {
    if (!isBrowserUrl(address)) throw new Error("The sign-in page isn't a web address, so it wasn't opened.")
    await this.#needs.openExternal(address)
  }
}
