// The usage and the resets of a person's ChatGPT plan, asked of ChatGPT each time. What it doesn't say stays unknown.

import { fieldsOf, isRecord } from '../../../../ground/is-record.ts'
import { failureText } from '../../system/failure-text.ts'
import { explanation, sentence } from '../asking/explanation.ts'
import type { Connections, PlanCredential } from '../connections/connections.ts'
import { type Plan, PlanFailure } from './plan.ts'
import { planCredential } from './plan-credential.ts'

const ADDRESS = 'https://chatgpt.com/backend-api/wham'
const CREDITS = '/rate-limit-reset-credits'
/** A client waits 25 s for a spend and the fresh figures together. */
const SPEND_LIMIT_MS = 14_000
/**
 * A spend of up to 14 s and a read of up to 10 s make 24 s, just within what the client waits.
 */
const READ_LIMIT_MS = 10_000

/**
 * Any other status, such as 500, becomes `failed`.
 */
const FAILURE_CODES: Record<number, string> = { 401: 'unauthorized', 403: 'forbidden', 429: 'rate_limited' }

type Fields = Record<string, unknown>
/**
 * Converts nothing: the string '5' gives null, while a true 0 stays 0 and isn't taken for unknown.
 */
const number = (value: unknown) => (Number.isFinite(value) ? (value as number) : null)
const text = (value: unknown) => (typeof value === 'string' && value !== '' ? value : null)

/**
 * Holds just the connections and the name. The credential is fetched for each request, so a
 * renewal or a new sign-in takes effect with the next one.
 */
export const realPlan = (connections: Connections, name: string): Plan => ({
  async usage() {
    const answer = await ask(connections, '/usage')
    const { limit_reached, primary_window, secondary_window } = fieldsOf(answer.rate_limit)
    const additional = Array.isArray(answer.additional_rate_limits) ? answer.additional_rate_limits : []
    return {
      providerName: name,
      fetchedAt: new Date().toISOString(),
      summary: '',
      planType: text(answer.plan_type),
      limitReached: typeof limit_reached === 'boolean' ? limit_reached : null,
      rateLimitReachedType: text(fieldsOf(answer.rate_limit_reached_type).type),
      primary: windowOf(primary_window, 'primary'),
      secondary: windowOf(secondary_window, 'secondary'),
      additional: additional.flatMap(windowsOfFeature),
      individualLimit: null,
    }
  },

  async credits() {
    const { available_count, credits } = await ask(connections, CREDITS)
    // Stricter than `usage`, which passes gaps on as null: without a count or a list there is
    // nothing to choose a reset from. A count of 0 is a valid answer.
    if (number(available_count) === null || !Array.isArray(credits)) throw unreadable()
    return {
      availableCount: available_count,
      fetchedAt: new Date().toISOString(),
      credits: credits.map(fieldsOf).map(credit => ({
        id: text(credit.id),
        resetType: text(credit.reset_type),
        status: text(credit.status),
        grantedAt: text(credit.granted_at),
        expiresAt: text(credit.expires_at),
        title: text(credit.title),
        description: text(credit.description),
      })),
    }
  },

  async consume(key, resetId) {
    // The caller's key goes along as the id of the request, so a repetition with the same key can
    // be recognised at the other end.
    const { code } = await ask(connections, `${CREDITS}/consume`, { redeem_request_id: key, credit_id: resetId })
    return text(code)
  },
})

/**
 * An absent window gives null, but one that is there with gaps keeps its label and has null in
 * their place. A moment of reset is preferred to a delay, which is added to the present: at second
 * 1,000.5 a delay of 60 gives 1,060.
 */
function windowOf(window: unknown, label: string) {
  if (!window) return null
  const { used_percent, limit_window_seconds, reset_at, reset_after_seconds } = fieldsOf(window)
  const seconds = number(limit_window_seconds)
  const after = number(reset_after_seconds)
  return {
    label,
    usedPercent: number(used_percent),
    windowDurationMins: seconds === null ? null : seconds / 60,
    resetsAt: number(reset_at) ?? (after === null ? null : Math.floor(Date.now() / 1_000 + after)),
  }
}

/** A client keeps a history under each label, so no two windows share one. */
function windowsOfFeature(feature: unknown, index: number) {
  const { limit_name, metered_feature, rate_limit } = fieldsOf(feature)
  const { primary_window, secondary_window } = fieldsOf(rate_limit)
  const label = text(limit_name) ?? text(metered_feature) ?? `limit ${index + 1}`
  // An absent window is dropped, so a feature adds up to two entries. The third feature without
  // any name is labelled `limit 3`.
  return [windowOf(primary_window, label), windowOf(secondary_window, `${label} (secondary)`)].filter(Boolean)
}

const unreadable = () => new PlanFailure('bad_response', 'ChatGPT’s answer couldn’t be read.')

/**
 * The one way to ChatGPT for reads and spends. Gives back a JSON object or throws a `PlanFailure`,
 * whose code the caller can pass on.
 */
async function ask(connections: Connections, path: string, body?: Fields): Promise<Fields> {
  const signedIn = (refused?: string) =>
    planCredential(connections, refused).catch(error => {
      throw new PlanFailure('unauthorized', failureText(error))
    })
  let credential = await signedIn()
  let answer = await call(credential, path, body)
  if (answer.status === 401) {
    // Hands over the token that was turned down, so that another one is fetched, and tries once
    // more. A second 401 falls through to the failure below. A spend is repeated with the same
    // body and therefore the same key.
    credential = await signedIn(credential.access)
    answer = await call(credential, path, body)
  }
  const { ok, status, said, waitSeconds } = answer
  if (!ok) {
    // The answer may quote a token, so both are given along to be struck out. This has to be the
    // credential of the last call, which is why the renewed one replaces the first.
    const why = explanation(said, [credential.access, credential.refresh])
    // A missing header, or one that holds a date, parses to NaN. That fails the comparison and
    // leaves the wait unknown.
    const wait = status === 429 && waitSeconds >= 0 ? waitSeconds * 1_000 : undefined
    throw new PlanFailure(FAILURE_CODES[status] ?? 'failed', sentence(`ChatGPT answered ${status}`, why), wait)
  }
  const value = await new Response(said).json().catch(() => null)
  if (!isRecord(value)) throw unreadable()
  return value as Fields
}

/**
 * Gives back an answer of any status and throws only when no whole answer came. Having a body is
 * what makes it a POST with the longer limit.
 */
async function call({ access, accountId }: PlanCredential, path: string, body?: Fields) {
  const headers = { Authorization: `Bearer ${access}`, 'ChatGPT-Account-Id': accountId, Accept: 'application/json' }
  const init = body
    ? { method: 'POST', headers: { ...headers, 'Content-Type': 'application/json' }, body: JSON.stringify(body) }
    : { headers }
  const signal = AbortSignal.timeout(body ? SPEND_LIMIT_MS : READ_LIMIT_MS)
  try {
    const response = await fetch(`${ADDRESS}${path}`, { ...init, signal })
    const waitSeconds = Number.parseFloat(response.headers.get('retry-after') ?? '')
    // The text is awaited inside the `try`, so an answer that breaks off halfway, or runs out of
    // time there, is a network error too.
    return { ok: response.ok, status: response.status, said: await response.text(), waitSeconds }
  } catch {
    const what = signal.aborted ? 'ChatGPT didn’t answer in time.' : 'ChatGPT couldn’t be reached.'
    // A spend may have gone through although its answer was lost, so the message sends the person
    // to the usage.
    throw new PlanFailure(
      'network_error',
      body ? `${what} Read the usage again to see whether the reset was used.` : what,
    )
  }
}
