// The account spells the fields of a plan in several ways. Here they become what the runtime would have sent.
import type { GptResetOutcome } from '../../../bridge/records/plan-usage.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { isCount } from './usage-wire.ts'

type Answer = Record<string, unknown>

const RESET_AT_KEYS = ['reset_at', 'resetAt', 'resets_at', 'resetsAt']
const USED_KEYS = ['used_percent', 'usedPercent', 'used_percentage', 'usedPercentage', 'percent_used', 'percentUsed']
const MINUTES_KEYS = [
  'window_duration_minutes',
  'windowDurationMinutes',
  'window_duration_mins',
  'windowDurationMins',
  'window_minutes',
  'windowMinutes',
]
/** A larger time counts milliseconds. */
const MOST_SECONDS = 1e12

/** The first key that holds anything decides, also when that is of no use. */
const under = (answer: unknown, ...keys: string[]) =>
  isRecord(answer) ? keys.map(key => answer[key]).find(value => value !== undefined && value !== null) : undefined

/**
 * Finite numbers become text, so 25 gives "25". Blank text, booleans and objects give null.
 */
export function textUnder(answer: unknown, ...keys: string[]): string | null {
  const value = under(answer, ...keys)
  if (typeof value === 'string') return value.trim() || null
  return Number.isFinite(value) ? String(value) : null
}

/**
 * Goes by way of the text, so 42 and "42" are equal. Missing or blank text becomes NaN and then
 * null, where `Number('')` would have made it 0.
 */
export function numberUnder(answer: unknown, ...keys: string[]): number | null {
  const value = Number(textUnder(answer, ...keys) ?? Number.NaN)
  return Number.isFinite(value) ? value : null
}

/**
 * `now` is in milliseconds. Fields that are absent become null or a default, so an answer is never
 * refused as a whole. Additional windows without figures are dropped but still counted: if the
 * first of two is empty, the other stays "limit 2".
 */
export function cloudUsageWire(answer: Answer, providerName: string, now: number) {
  // Read with `under`, since `textUnder` would turn a boolean into null.
  const limitReached = under(answer, 'limit_reached', 'limitReached')
  const additional = under(answer, 'additional', 'additional_rate_limits', 'additionalRateLimits')
  const limitIn = (record: unknown) => under(record, 'individual_limit', 'individualLimit')
  return {
    providerName: textUnder(answer, 'provider_name', 'providerName') ?? providerName,
    fetchedAt: textUnder(answer, 'fetched_at', 'fetchedAt') ?? new Date(now).toISOString(),
    summary: textUnder(answer, 'summary') ?? '',
    planType: textUnder(answer, 'plan_type', 'planType'),
    limitReached: typeof limitReached === 'boolean' ? limitReached : null,
    rateLimitReachedType: textUnder(answer, 'rate_limit_reached_type', 'rateLimitReachedType'),
    primary: windowWire(under(answer, 'primary', 'primary_window', 'primaryWindow'), 'primary', now),
    secondary: windowWire(under(answer, 'secondary', 'secondary_window', 'secondaryWindow'), 'secondary', now),
    additional: (Array.isArray(additional) ? additional : []).flatMap(
      (window, index) => windowWire(window, `limit ${index + 1}`, now) ?? [],
    ),
    individualLimit: limitWire(limitIn(answer) ?? limitIn(under(answer, 'spend_control', 'spendControl')), now),
  }
}

/**
 * A length in minutes wins over one in seconds; 18,000 seconds become 300 minutes.
 */
function windowWire(window: unknown, label: string, now: number) {
  const seconds = numberUnder(window, 'limit_window_seconds', 'limitWindowSeconds')
  const figures = {
    usedPercent: numberUnder(window, ...USED_KEYS),
    windowDurationMins: numberUnder(window, ...MINUTES_KEYS) ?? (seconds === null ? null : seconds / 60),
    resetsAt: resetTime(window, now),
  }
  // One known figure is enough to keep a window, and a usage of 0 is a known figure.
  if (Object.values(figures).every(figure => figure === null)) return null
  return { label: textUnder(window, 'label', 'name') ?? label, ...figures }
}

function limitWire(limit: unknown, now: number) {
  const fields = {
    limit: textUnder(limit, 'limit'),
    used: textUnder(limit, 'used'),
    remainingPercent: numberUnder(limit, 'remaining_percent', 'remainingPercent'),
    resetsAt: resetTime(limit, now),
  }
  // Stricter than a window: a single missing field drops the whole limit.
  return Object.values(fields).includes(null) ? null : fields
}

function resetTime(record: unknown, now: number): number | null {
  const after = numberUnder(record, 'reset_after_seconds', 'resetAfterSeconds')
  // A stated time wins over a remaining one. With `now` at 1,000,500 ms and 60 seconds to go, the
  // result is 1060.
  return timestampSeconds(record) ?? (after === null ? null : Math.floor(now / 1000 + after))
}

/**
 * Gives seconds since 1970. 1,700,000,000,000 is above the bound and becomes 1,700,000,000, while
 * a smaller number is taken as seconds already. Numeric text counts as a number; only other text
 * is parsed as a date.
 */
function timestampSeconds(record: unknown): number | null {
  const number = numberUnder(record, ...RESET_AT_KEYS)
  if (number !== null) return number > MOST_SECONDS ? Math.floor(number / 1000) : number
  const time = Date.parse(textUnder(record, ...RESET_AT_KEYS) ?? '')
  return Number.isNaN(time) ? null : Math.floor(time / 1000)
}

/** Null when any credit is incomplete: a list with a gap would be offered as the whole. */
export function cloudResetsWire(answer: Answer, providerName: string, now: number) {
  const availableCount = numberUnder(answer, 'available_count', 'availableCount')
  // An empty list of credits passes, but one that is missing or isn't an array makes the whole
  // answer null.
  if (!isCount(availableCount) || !Array.isArray(answer.credits)) return null
  const credits = answer.credits.map(credit => ({
    id: textUnder(credit, 'id'),
    resetType: textUnder(credit, 'reset_type', 'resetType'),
    status: textUnder(credit, 'status'),
    grantedAt: textUnder(credit, 'granted_at', 'grantedAt'),
    expiresAt: textUnder(credit, 'expires_at', 'expiresAt'),
    title: textUnder(credit, 'title'),
    description: textUnder(credit, 'description'),
  }))
  // Expiry, title and description may be null; these four may not.
  if (!credits.every(({ id, resetType, status, grantedAt }) => id && resetType && status && grantedAt)) return null
  return { providerName, availableCount, credits, fetchedAt: new Date(now).toISOString() }
}

/**
 * Null is allowed as a key so that an answer without any text can be looked up directly; it finds
 * nothing.
 */
const OUTCOME_SPELLINGS = new Map<string | null, GptResetOutcome['outcome']>([
  ['reset', 'reset'],
  ['nothing_to_reset', 'nothing_to_reset'],
  ['nothingToReset', 'nothing_to_reset'],
  ['no_credit', 'no_credit'],
  ['noCredit', 'no_credit'],
  ['already_redeemed', 'already_redeemed'],
  ['alreadyRedeemed', 'already_redeemed'],
])

/**
 * `code` is consulted only when `outcome` is missing or blank. An unknown spelling in `outcome`
 * gives null, even beside a known `code`.
 */
export const cloudOutcome = (answer: Answer) =>
  OUTCOME_SPELLINGS.get(textUnder(answer, 'outcome') ?? textUnder(answer, 'code')) ?? null
