// When a change of the settings lets more be read, sent or spent than the person has agreed to.
import { DEFAULT_FOLLOWUP_POLICY, type FollowupPolicy } from '../../bridge/records/followups.ts'

/** An acknowledgement holds for exactly the settings that it was given for. */
export const followupConsentKey = (policy: FollowupPolicy) => JSON.stringify(policy)

export const checkLimitOf = (policy: FollowupPolicy) =>
  policy.dailyClassifierLimit ?? DEFAULT_FOLLOWUP_POLICY.dailyClassifierLimit

const SWITCHES: ((policy: FollowupPolicy) => boolean)[] = [
  policy => policy.extractAutomatically === true,
  policy => policy.proactive,
  policy => policy.automaticNotes !== false,
  policy => policy.autoActivate,
]

export function needsFollowupConsent(before: FollowupPolicy | null, next: FollowupPolicy): boolean {
  if (!next.enabled) return false
  if (!before?.enabled || SWITCHES.some(isOn => isOn(next) && !isOn(before))) return true
  const readsMore =
    (next.semanticModel ?? null) !== (before.semanticModel ?? null) ||
    checkLimitOf(next) > checkLimitOf(before) ||
    before.topicExclusions.some(topic => !next.topicExclusions.includes(topic))
  if (next.extractAutomatically && readsMore) return true
  return next.proactive && next.dailyLimit > before.dailyLimit
}

/** Memory switched on; where nobody has chosen a zone yet, in the computer's own. */
export function enabledFollowupPolicy(
  policy: FollowupPolicy,
  saved: FollowupPolicy | null,
  computerZone: string | undefined,
): FollowupPolicy {
  const timezone = (!saved?.enabled && policy.timezone === 'UTC' && computerZone) || policy.timezone
  return { ...policy, enabled: true, extractAutomatically: true, autoActivate: true, automaticNotes: true, timezone }
}
