// Usage and resets as the runtime sends them; the account's answers are brought into the same form first.
import type {
  GptResetCredit,
  GptResetList,
  GptSpendLimit,
  GptUsageError,
  GptUsageSnapshot,
  GptUsageWindow,
} from '../../../bridge/records/plan-usage.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { foreignWords } from '../../system/without-secrets.ts'

/** What was asked for, or why it isn't there. */
export type Read<Value> = { value: Value; error: null } | { value: null; error: GptUsageError }

export const got = <Value>(value: Value): Read<Value> => ({ value, error: null })

export const failed = (code: string, message: string, retryAfterMs: number | null = null) => ({
  value: null,
  error: { code, message, retryAfterMs },
})

/**
 * Zero counts, while negative numbers, fractions and numeric strings don't. The stored epochs and
 * era of the readings go through this check as well.
 */
export const isCount = (value: unknown): value is number => Number.isInteger(value) && (value as number) >= 0

/**
 * Blank text becomes null just like a value of another type, so callers can fall back with "??".
 */
const text = (value: unknown) => (typeof value === 'string' && value.trim()) || null
/**
 * Nothing is converted: "5", NaN and Infinity all give null.
 */
const number = (value: unknown) => (Number.isFinite(value) ? (value as number) : null)
/**
 * An impossible date gives null here, where toISOString would throw.
 */
const iso = (time: string | number) => new Date(time).toJSON() as string | null
const timeText = (value: unknown) => iso(text(value) ?? '')
/**
 * Zero and negative seconds mean no time. 60 gives 1970-01-01T00:01:00.000Z, as dates count in
 * milliseconds.
 */
const timeOfSeconds = (value: unknown) => ((number(value) ?? 0) > 0 ? iso((value as number) * 1000) : null)

/** The runtime's own record of a failure. */
export function refusal(error: unknown, otherwise: string) {
  // Anything but a record is treated as an empty one, so the result still has a code, "unknown",
  // and the fallback message.
  const { code, message, retryAfterMs } = isRecord(error) ? error : ({} as Record<string, unknown>)
  return failed(text(code) ?? 'unknown', foreignWords(text(message) ?? otherwise), number(retryAfterMs))
}

/**
 * Null only when the answer is no record at all. A missing or malformed field becomes null, an
 * empty list or a fallback, and the rest of the snapshot stays usable.
 */
export function readSnapshot(wire: unknown, providerName: string, now: number): GptUsageSnapshot | null {
  if (!isRecord(wire)) return null
  const additional = Array.isArray(wire.additional) ? wire.additional : []
  // Labels are given by position before the unusable windows are dropped: if the first additional
  // one is unusable, the second is still "limit 2". The history of a limit hangs on its label, so
  // it must not shift.
  const windows = [
    usageWindow(wire.primary, 'primary'),
    usageWindow(wire.secondary, 'secondary'),
    ...additional.map((window, index) => usageWindow(window, `limit ${index + 1}`)),
  ]
  return {
    providerName: text(wire.providerName) ?? providerName,
    fetchedAt: timeText(wire.fetchedAt) ?? new Date(now).toISOString(),
    planType: text(wire.planType),
    limitReached: typeof wire.limitReached === 'boolean' ? wire.limitReached : null,
    limitReachedType: text(wire.rateLimitReachedType),
    windows: windows.filter(window => window !== null),
    spendLimit: spendLimit(wire.individualLimit),
    summary: text(wire.summary) ?? '',
  }
}

function usageWindow(wire: unknown, label: string): GptUsageWindow | null {
  if (!isRecord(wire)) return null
  const used = number(wire.usedPercent)
  const minutes = number(wire.windowDurationMins)
  const resetsAt = timeOfSeconds(wire.resetsAt)
  // A window that tells neither use, length nor reset time has nothing to show.
  if (used === null && minutes === null && resetsAt === null) return null
  // Use is held between 0 and 100, so 130 becomes 100, but an unknown one stays null and doesn't
  // pass for 0. A length of zero or less counts as unknown.
  return {
    label: text(wire.label) ?? label,
    usedPercent: used === null ? null : Math.min(100, Math.max(0, used)),
    windowMinutes: minutes !== null && minutes > 0 ? minutes : null,
    resetsAt,
  }
}

/**
 * All or nothing: one missing part drops the whole limit. The amounts must come as text, for a
 * plain number gives null here.
 */
function spendLimit(wire: unknown): GptSpendLimit | null {
  if (!isRecord(wire)) return null
  const limit = text(wire.limit)
  const used = text(wire.used)
  const remainingPercent = number(wire.remainingPercent)
  const resetsAt = timeOfSeconds(wire.resetsAt)
  // Compared with null because 0 percent remaining is a valid answer that a truth test would drop.
  return limit && used && remainingPercent !== null && resetsAt ? { limit, used, remainingPercent, resetsAt } : null
}

/**
 * Without a valid count there is no list, though a count of 0 is fine. Malformed credits are left
 * out one by one, so there may be fewer of them than the count says.
 */
export function readResets(wire: unknown, now: number): GptResetList | null {
  if (!isRecord(wire) || !isCount(wire.availableCount)) return null
  return {
    availableCount: wire.availableCount,
    credits: (Array.isArray(wire.credits) ? wire.credits : []).flatMap(entry => credit(entry) ?? []),
    fetchedAt: timeText(wire.fetchedAt) ?? new Date(now).toISOString(),
  }
}

function credit(wire: unknown): GptResetCredit | null {
  if (!isRecord(wire)) return null
  const [id, resetType, status] = [wire.id, wire.resetType, wire.status].map(text)
  const grantedAt = timeText(wire.grantedAt)
  // These four are required; the expiry, title and description below may each be null.
  if (!id || !resetType || !status || !grantedAt) return null
  const optional = { expiresAt: timeText(wire.expiresAt), title: text(wire.title), description: text(wire.description) }
  return { id, resetType, status, grantedAt, ...optional }
}
