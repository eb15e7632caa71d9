import type { Clock } from '../../system/clock.ts'
import { resultWithin } from '../../system/time-limit.ts'
import type { LettaCredential } from '../connection-settings.ts'
import { SecretStorageUnavailableError } from '../secrets.ts'
import type { Settings } from '../settings-store.ts'
import { LettaOAuthError } from './letta-oauth.ts'

const REFRESH_MARGIN_MS = 300_000
const MAX_TIMER_MS = 300_000
const FIRST_RETRY_MS = 60_000
const SLOWEST_RETRY_MS = 300_000
const OFFLINE_RETRY_MS = 5_000
const REFUSALS_BEFORE_EXPIRED = 3
const REFUSAL_SPACING_MS = 60_000
const STILL_USABLE_MS = 30_000
const LAST_ANSWER_MS = 2_000

interface Options {
  settings: Settings
  clock: Clock
  refresh(refreshToken: string): Promise<LettaCredential>
}

interface Flight {
  generation: number
  refreshToken: string
  result: Promise<LettaCredential | null>
}

/** Keeps the Letta sign-in fresh in the background, and tells when it has expired for good. */
export class LettaRenewal {
  readonly #settings: Settings
  readonly #clock: Clock
  readonly #refresh: Options['refresh']
  readonly #tokenListeners = new Set<(accessToken: string) => void>()
  #onExpired: (message: string) => void = () => {}
  #stopTimer = () => {}
  /** Counts sign-ins and sign-outs: a refresh begun before one has no say after it. */
  #generation = 0
  #inFlight: Flight | null = null
  #retryDelay = FIRST_RETRY_MS
  #refusals = { count: 0, lastAt: 0 }
  /** Protected storage refused the last token, so the next one would be lost as well. */
  #halted = false

  constructor({ settings, clock, refresh }: Options) {
    this.#settings = settings
    this.#clock = clock
    this.#refresh = refresh
  }

  onToken(listener: (accessToken: string) => void): () => void {
    this.#tokenListeners.add(listener)
    return () => this.#tokenListeners.delete(listener)
  }

  onExpired(listener: (message: string) => void): void {
    this.#onExpired = listener
  }

  /** Follows a sign-in that was just stored, or with null the end of one. */
  startOver(credential: LettaCredential | null): void {
    this.#generation += 1
    this.#stopTimer()
    this.#halted = false
    this.#settle()
    if (credential) this.#publish(credential)
  }

  /** An access token that can be used now, or null. */
  async currentToken(): Promise<string | null> {
    const credential = this.#settings.getLettaCredential()
    if (!credential) return null
    if (!this.#isDue(credential)) {
      this.#schedule(credential)
      return credential.accessToken
    }
    const renewed = await this.#refreshNow('other')
    if (renewed) return renewed.accessToken
    const stored = this.#settings.getLettaCredential()
    const usable =
      stored?.accessToken === credential.accessToken && stored.expiresAt - this.#clock.now() > STILL_USABLE_MS
    return usable ? stored.accessToken : null
  }

  checkAfterWake(): void {
    if (!this.#halted) this.#check()
  }

  /** For the end of the application: an answer under way has spent the old refresh token, so it must still be kept. */
  async whenRenewed(): Promise<void> {
    if (!this.#inFlight) return
    await resultWithin(this.#clock, this.#inFlight.result, LAST_ANSWER_MS, null)
  }

  #check = () => {
    this.#settings.writeHeldSettings()
    const credential = this.#settings.getLettaCredential()
    if (credential && !this.#isDue(credential)) this.#schedule(credential)
    else this.#refreshNow('other')
  }

  #isDue = (credential: LettaCredential) => credential.expiresAt - REFRESH_MARGIN_MS <= this.#clock.now()

  #schedule(credential: LettaCredential): void {
    const delay = credential.expiresAt - REFRESH_MARGIN_MS - this.#clock.now()
    // A token that lives for less than the margin is always due; renewing it without a pause would never end.
    this.#startTimer(delay > 0 ? Math.min(delay, MAX_TIMER_MS) : FIRST_RETRY_MS, this.#check)
  }

  #startTimer(ms: number, action: () => void): void {
    this.#stopTimer()
    this.#stopTimer = this.#clock.after(ms, action)
  }

  /** Whoever asks while the same token is being renewed shares the result; null when there is none. */
  #refreshNow(origin: 'retry' | 'other'): Promise<LettaCredential | null> {
    const current = this.#settings.getLettaCredential()
    if (!current) return Promise.resolve(null)
    const { refreshToken } = current
    const generation = this.#generation
    if (this.#inFlight?.generation === generation && this.#inFlight.refreshToken === refreshToken) {
      return this.#inFlight.result
    }
    this.#stopTimer()
    const flight = { generation, refreshToken, result: this.#performRefresh(current, generation, origin) }
    this.#inFlight = flight
    return flight.result.finally(() => {
      if (this.#inFlight === flight) this.#inFlight = null
    })
  }

  async #performRefresh(current: LettaCredential, started: number, origin: 'retry' | 'other') {
    const isCurrent = () => {
      const stored = this.#settings.getLettaCredential()
      return (
        this.#generation === started &&
        stored?.accessToken === current.accessToken &&
        stored.refreshToken === current.refreshToken
      )
    }
    try {
      const next = await this.#refresh(current.refreshToken)
      if (!isCurrent()) return null
      const unwritten = this.#settings.keepLettaCredential(next)
      if (unwritten) console.warn(`[tallowmere] The renewed Letta sign-in isn't on disk yet: ${unwritten.message}`)
      this.#settle()
      this.#publish(next)
      return next
    } catch (error) {
      if (isCurrent()) this.#afterFailure(error as Error, current, origin)
      return null
    }
  }

  #settle(): void {
    this.#retryDelay = FIRST_RETRY_MS
    this.#refusals = { count: 0, lastAt: 0 }
  }

  #publish(credential: LettaCredential): void {
    this.#schedule(credential)
    for (const listener of this.#tokenListeners) {
      try {
        listener(credential.accessToken)
      } catch (error) {
        console.error('[tallowmere] A new Letta token could not be handed on', error)
      }
    }
  }

  #afterFailure(error: Error, current: LettaCredential, origin: 'retry' | 'other'): void {
    const isOffline = !(error instanceof LettaOAuthError || error instanceof SecretStorageUnavailableError)
    if (!isOffline || origin !== 'retry') console.warn(`[tallowmere] Letta token refresh failed: ${error.message}`)
    const expired = (reason: string) =>
      this.#expire(`Your Letta sign-in has expired (${reason}). Sign in again in Settings.`)

    if (error instanceof SecretStorageUnavailableError) {
      this.#halted = true
      this.#expire(
        `Tallowmere can't keep your Letta sign-in on this computer: ${error.message} Sign in again once protected storage is working.`,
      )
    } else if (error instanceof LettaOAuthError && error.permanent) {
      expired(error.message)
    } else if (error instanceof LettaOAuthError && error.unexplainedRefusal && this.#refusedForGood(current)) {
      expired(error.detail)
    } else if (isOffline) {
      // A computer that woke finds its network within seconds, and its person writes.
      this.#startTimer(OFFLINE_RETRY_MS, () => this.#refreshNow('retry'))
    } else {
      if (origin === 'retry') this.#retryDelay = Math.min(this.#retryDelay * 2, SLOWEST_RETRY_MS)
      this.#startTimer(this.#retryDelay, () => this.#refreshNow('retry'))
    }
  }

  #expire(message: string): void {
    this.#stopTimer()
    try {
      this.#onExpired(message)
    } catch (error) {
      console.error('[tallowmere] The expired Letta sign-in could not be put away', error)
    }
  }

  /** A service in trouble may refuse for a while, so only spaced refusals count, and none before the token has ended. */
  #refusedForGood(current: LettaCredential): boolean {
    const now = this.#clock.now()
    if (this.#refusals.count === 0 || now - this.#refusals.lastAt >= REFUSAL_SPACING_MS) {
      this.#refusals = { count: this.#refusals.count + 1, lastAt: now }
    }
    return this.#refusals.count >= REFUSALS_BEFORE_EXPIRED && current.expiresAt <= now
  }
}
