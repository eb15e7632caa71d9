import { type Clock, systemClock } from '../../system/clock.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { requiredBuildValue } from '../build-values.ts'
import type { ConnectionConfig, LettaCredential } from '../connection-settings.ts'
import type { Settings } from '../settings-store.ts'
import {
  buildAuthorizeUrl,
  codeFromCallback,
  createPkce,
  exchangeCode,
  isLettaCallbackUrl,
  type OAuthService,
  refreshCredential,
  revokeCredential,
} from './letta-oauth.ts'
import { LettaRenewal } from './letta-renewal.ts'

const SIGN_IN_LIMIT_MS = 600_000
const REVOKE_LIMIT_MS = 10_000
const SIGN_IN_NOT_RENEWED =
  "Tallowmere couldn't renew your Letta sign-in just now. Check your connection and try again in a moment."

/** The base address, without slashes at its end, and the bearer token of a call to Ruror Oviva. */
export interface CloudAuth {
  baseUrl: string
  token: string
}

/** The person's browser, and the way back from it. */
export interface SignInBrowser {
  open(url: string): Promise<void>
  /** Asks the system to bring callback addresses here; gives back what ends that. */
  receiveCallbacks(): () => void
}

interface Options {
  settings: Settings
  browser: SignInBrowser
  clock?: Clock
  service?: () => OAuthService
  /** Ruror Oviva's API, when no other address is set. */
  defaultApiUrl?: () => string
}

interface WaitingSignIn {
  state: string
  complete(callbackUrl: string): void
  fail(error: Error): void
}

/** The service that this build names. */
const builtInService = (): OAuthService => ({
  url: requiredBuildValue('lettaSignInUrl', "the address of Letta's sign-in"),
  clientId: requiredBuildValue('lettaOauthClientId', 'its client id for the Letta sign-in'),
})

/** Ruror Oviva's API in this build. */
export const lettaCloudApiUrl = () => requiredBuildValue('lettaCloudApiUrl', 'the address of Ruror Oviva')

/** The person's sign-in with their Letta account: how it begins, what it gives, and how it ends. */
export class LettaSignIn {
  readonly #settings: Settings
  readonly #browser: SignInBrowser
  readonly #clock: Clock
  readonly #service: () => OAuthService
  readonly #defaultApiUrl: () => string
  readonly #renewal: LettaRenewal
  #waiting: WaitingSignIn | null = null

  constructor({ settings, browser, clock = systemClock, ...options }: Options) {
    this.#settings = settings
    this.#browser = browser
    this.#clock = clock
    this.#service = options.service ?? builtInService
    this.#defaultApiUrl = options.defaultApiUrl ?? lettaCloudApiUrl
    const refresh = async (refreshToken: string) => refreshCredential(this.#service(), refreshToken, clock.now)
    this.#renewal = new LettaRenewal({ settings, clock, refresh })
  }

  /** `assertMayChange` is asked once the person is back from the browser: until then nothing changes. */
  async signInWithLetta(assertMayChange = () => {}): Promise<LettaCredential> {
    if (this.#waiting) throw new Error('A sign-in is already waiting in your browser.')
    const service = this.#service()
    const { verifier, challenge, state } = createPkce()
    const address = buildAuthorizeUrl(service, challenge, state)
    const callback = Promise.withResolvers<string>()
    const interrupted = Promise.withResolvers<never>()
    const fail = interrupted.reject
    const stopReceiving = this.#browser.receiveCallbacks()
    this.#waiting = { state, complete: callback.resolve, fail }
    const stopTimer = this.#clock.after(SIGN_IN_LIMIT_MS, () => fail(new Error('Sign-in timed out. Try again.')))
    this.#browser.open(address).catch((error: Error) => {
      fail(new Error(`Tallowmere couldn't open your browser: ${error.message}`))
    })
    try {
      const exchange = async () =>
        exchangeCode(service, codeFromCallback(await callback.promise, state), verifier, this.#clock.now)
      const credential = await Promise.race([exchange(), interrupted.promise])
      assertMayChange()
      this.#settings.saveLettaCredential(credential, true)
      this.#renewal.startOver(credential)
      return credential
    } finally {
      stopTimer()
      this.#waiting = null
      stopReceiving()
    }
  }

  cancelLettaSignIn(): void {
    this.#waiting?.fail(new Error('Sign-in was cancelled.'))
  }

  /** Hands an opened address to the waiting sign-in; true when it was meant for it. */
  deliverLettaCallback(url: string): boolean {
    const meant =
      isLettaCallbackUrl(url) && this.#waiting && URL.parse(url)?.searchParams.get('state') === this.#waiting.state
    if (!meant) return false
    this.#waiting?.complete(url)
    return true
  }

  /** Forgets the sign-in, then lets Letta know, once `lastWork` under it has ended. */
  async signOutOfLetta(lastWork = async () => {}): Promise<void> {
    const credential = this.#settings.getLettaCredential()
    this.#settings.saveLettaCredential(null)
    this.#renewal.startOver(null)
    await lastWork()
    if (!credential) return
    try {
      const revoke = (signal: AbortSignal) => revokeCredential(this.#service(), credential.refreshToken, signal)
      await withTimeLimit(this.#clock, REVOKE_LIMIT_MS, revoke, 'Letta did not answer in time.')
    } catch {
      // The sign-in is forgotten here, whatever Letta makes of it.
    }
  }

  /** A token that can be used now; null when signed out or when none can be had. */
  currentLettaAccessToken(): Promise<string | null> {
    return this.#renewal.currentToken()
  }

  /**
   * The token of a call to Ruror Oviva; null when there is neither a sign-in nor an API key. A signed-in person is never
   * silently switched to the API key, which may belong to another account.
   */
  async cloudToken({ apiKey, lettaSignedIn }: ConnectionConfig): Promise<string | null> {
    const token = await this.currentLettaAccessToken()
    if (!token && lettaSignedIn) throw new Error(SIGN_IN_NOT_RENEWED)
    return token || apiKey || null
  }

  async cloudAuth(): Promise<CloudAuth> {
    const config = this.#settings.getConnectionConfig()
    const { apiBaseUrl } = config
    const token = await this.cloudToken(config)
    if (!token) throw new Error('Sign in to Ruror Oviva first.')
    return { baseUrl: (apiBaseUrl || this.#defaultApiUrl()).replace(/\/+$/, ''), token }
  }

  /** Tells every new access token; gives back what ends that. */
  onLettaAccessToken(listener: (accessToken: string) => void): () => void {
    return this.#renewal.onToken(listener)
  }

  /** The one listener for a sign-in that can't be renewed any more. */
  onLettaSignInExpired(listener: (message: string) => void): void {
    this.#renewal.onExpired(listener)
  }

  /** Completes when no new token is under way, or soon after. */
  whenRenewed(): Promise<void> {
    return this.#renewal.whenRenewed()
  }

  /** The token may have ended while the computer slept. */
  checkLettaSignInAfterWake(): void {
    this.#renewal.checkAfterWake()
  }
}
