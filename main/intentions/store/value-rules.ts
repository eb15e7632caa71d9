// What the store asks of everything that it takes in. A refusal is its code and nothing else.
import type { FollowupInput, FollowupPatch, FollowupPolicy } from '../../../bridge/records/followups.ts'
import { isValidTimezone, localReading } from '../wall-clock.ts'

/**
 * Checks follow-up inputs, patches and policies before they are stored, and reads the local day
 * and clock of an instant. The small predicates and checks feed checkInput, checkPatch and
 * checkPolicy, and each refusal goes through demand, which throws an Error with the code as its
 * message. The first broken rule ends the check, so a caller learns of one at a time. Values are
 * judged as they come and aren't trimmed or converted.
 */
export const CLASSIFIER_DAILY_LIMIT = 200

const INSTANT = /^(\d{4}-\d\d-\d\d)T(?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d(?:\.\d{1,3})?(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/
const CLOCK = /^(?:[01]\d|2[0-3]):[0-5]\d$/

export function demand(condition: unknown, code: string): asserts condition {
  if (!condition) throw new Error(code)
}

/**
 * The trim serves only to refuse blank text; the length is that of the untrimmed value.
 */
export const isText = (value: unknown, max: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= max

export const isWhole = (value: unknown, from: number, to: number) =>
  Number.isInteger(value) && (value as number) >= from && (value as number) <= to

export const checkText = (value: unknown, max = 2000) => demand(isText(value, max), 'INVALID_STRING')

export function checkInstant(value: unknown): void {
  // For 2025-02-30 the parser answers 2025-03-02, which doesn't start with the day asked for. Day
  // 32 gives an invalid date, whose toJSON is null, and is refused as well.
  const day = typeof value === 'string' && INSTANT.exec(value)?.[1]
  // The parser would take February 30 for a day in March.
  demand(day && new Date(`${day}T00:00:00Z`).toJSON()?.startsWith(day), 'INVALID_DATE')
}

const checkNullableInstant = (value: unknown) => value === null || checkInstant(value)

function checkZone(value: unknown): void {
  checkText(value, 100)
  demand(isValidTimezone(value), 'INVALID_TIMEZONE')
}

export function checkInput(input: FollowupInput): void {
  checkText(input.summary)
  checkText(input.action)
  checkText(input.sourceMessageId, 500)
  checkZone(input.timezone)
  checkNullableInstant(input.eventAt)
  checkNullableInstant(input.notBefore)
  checkInstant(input.expiresAt)
  checkInstant(input.sourceAt)
}

/**
 * The Record type makes a new patch field a type error until it has a rule here. Rules are called
 * with the value alone, so checkText keeps its limit of 2000.
 */
const PATCH_RULES: Record<keyof FollowupPatch, (value: unknown) => void> = {
  summary: checkText,
  action: checkText,
  eventAt: checkNullableInstant,
  notBefore: checkNullableInstant,
  expiresAt: checkInstant,
  timezone: checkZone,
}

export function checkPatch(patch: FollowupPatch): void {
  // Object.hasOwn refuses inherited names too, such as a key called constructor.
  demand(patch && Object.keys(patch).every(key => Object.hasOwn(PATCH_RULES, key)), 'INVALID_PATCH')
  for (const [key, check] of Object.entries(PATCH_RULES)) {
    const value = patch[key as keyof FollowupPatch]
    // An absent field is skipped, but null reaches its rule: it passes for eventAt and notBefore
    // and is refused for summary.
    if (value !== undefined) check(value)
  }
}

export function checkPolicy(policy: FollowupPolicy): void {
  // The defaults replace undefined only, so a null limit is refused below; topicExclusions has no
  // default and must be given.
  const { extractAutomatically = true, automaticNotes = true, dailyClassifierLimit = 1, topicExclusions } = policy
  checkZone(policy.timezone)
  const flags = [policy.enabled, policy.autoActivate, policy.proactive, extractAutomatically, automaticNotes]
  for (const flag of flags) demand(typeof flag === 'boolean', 'INVALID_POLICY')
  if (policy.semanticModel != null) checkText(policy.semanticModel, 300)
  demand(isWhole(dailyClassifierLimit, 1, CLASSIFIER_DAILY_LIMIT), 'INVALID_POLICY')
  demand(CLOCK.test(policy.quietStart) && CLOCK.test(policy.quietEnd), 'INVALID_QUIET_TIME')
  demand(isWhole(policy.dailyLimit, 0, 100), 'INVALID_POLICY')
  demand(Array.isArray(topicExclusions) && topicExclusions.length <= 100, 'INVALID_POLICY')
  for (const topic of topicExclusions) checkText(topic, 200)
}

/** The day (YYYY-MM-DD) and the clock (HH:MM) of an instant in a zone. */
export function localTime(at: number | string, timezone: string): { day: string; clock: string } {
  // A reading such as "2025-03-01 09:30" splits into day and clock. Where localReading gives null,
  // both are undefined and demand throws.
  const [day, clock] = localReading(new Date(at).getTime(), timezone)?.split(' ') ?? []
  demand(day && clock, 'INVALID_TIMEZONE')
  return { day, clock }
}

export const hasExpired = ({ expiresAt }: Pick<FollowupInput, 'expiresAt'>, now: number) => Date.parse(expiresAt) <= now
