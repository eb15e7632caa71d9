// The plan that is connected to the person's account. Its answers are held for a moment, and never for another account.
import { createHash } from 'node:crypto'
import type { CloudAuth } from '../../settings/sign-in/letta-sign-in.ts'
import type { Clock } from '../../system/clock.ts'
import { foreignWords } from '../../system/without-secrets.ts'
import type { CloudAccess } from '../cloud-api.ts'
import { cloudResetsWire, cloudUsageWire } from './cloud-answers.ts'
import { callAboutPlan, type Subject } from './cloud-call.ts'
import { failed, got, type Read } from './usage-wire.ts'

const USAGE_PATH = '/v1/providers/chatgpt-usage'
const RESETS_PATH = '/v1/providers/chatgpt-rate-limit-reset-credits'
const CONSUME_PATH = `${RESETS_PATH}/consume`
const CACHE_TTL_MS = 30_000

const READS = {
  usage: { path: USAGE_PATH, convert: cloudUsageWire },
  resets: { path: RESETS_PATH, convert: cloudResetsWire },
}

type Held = Partial<Record<Subject, { wire: object; expires: number }>>

/** Tells accounts apart without holding the token. */
const accountScope = ({ baseUrl, token }: CloudAuth) =>
  `${baseUrl}\0${createHash('sha256').update(token).digest('base64url').slice(0, 16)}`

export class CloudUsage {
  readonly #access: CloudAccess
  readonly #clock: Clock
  /** Replaced whole when another account is read; its plans are known by their names. */
  #cache = { account: '', plans: new Map<string, Held>() }

  constructor(access: CloudAccess, clock: Clock) {
    this.#access = access
    this.#clock = clock
  }

  readCloudUsage = (providerName: string, refresh: boolean) => this.#read('usage', providerName, refresh)
  readCloudResets = (providerName: string, refresh: boolean) => this.#read('resets', providerName, refresh)

  cloudSpendAuth(): Promise<Read<CloudAuth>> {
    return this.#access().then(got, error =>
      failed('unauthorized', foreignWords(error?.message || 'Sign in to Ruror Oviva first.')),
    )
  }

  async consumeCloudReset(auth: CloudAuth, providerName: string, resetId: string, idempotencyKey: string) {
    const body = { provider_name: providerName, idempotency_key: idempotencyKey, reset_id: resetId }
    const answer = await callAboutPlan(this.#clock, auth, { subject: 'resets', path: CONSUME_PATH, body })
    // Also after a failure, which may only be the answer's. And whatever the token: it may have been renewed meanwhile.
    this.forgetCloudUsage(providerName)
    return answer
  }

  /** Of every plan, when none is named. A read that is under way leaves nothing behind either. */
  forgetCloudUsage(providerName?: string): void {
    if (providerName === undefined) this.#cache.plans.clear()
    else this.#cache.plans.delete(providerName)
  }

  async #read(subject: Subject, providerName: string, refresh: boolean): Promise<Read<object>> {
    const auth = await this.cloudSpendAuth()
    if (auth.error) return auth
    const account = accountScope(auth.value)
    if (this.#cache.account !== account) this.#cache = { account, plans: new Map() }
    const cache = this.#cache
    const held = cache.plans.get(providerName) ?? {}
    cache.plans.set(providerName, held)
    const before = held[subject]
    if (!refresh && before && before.expires > this.#clock.now()) return got(before.wire)

    const { path, convert } = READS[subject]
    const query = new URLSearchParams({ provider_name: providerName })
    const answer = await callAboutPlan(this.#clock, auth.value, { subject, path: `${path}?${query}` })
    if (answer.error) return answer
    if (this.#cache !== cache) {
      return failed(
        'account_changed',
        `Your Letta sign-in changed while ChatGPT ${subject} were being read, so that answer was discarded rather than shown against the wrong account. Open this again to read them.`,
      )
    }
    const wire = convert(answer.value, providerName, this.#clock.now())
    if (!wire) {
      return failed(
        'bad_response',
        "Ruror Oviva reported this plan's resets in a shape Tallowmere couldn't read, so none are offered.",
      )
    }
    held[subject] = { wire, expires: this.#clock.now() + CACHE_TTL_MS }
    return got(wire)
  }
}
