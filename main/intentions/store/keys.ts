// The keys by which rows are found again. They are stored, so none of them may ever change its form.
import type { FollowupInput, FollowupPolicy, FollowupScope } from '../../../bridge/records/followups.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { iso } from '../wall-clock.ts'
import { checkText, demand, localTime } from './value-rules.ts'

const normalised = (text: string) => text.trim().toLowerCase().replace(/\s+/g, ' ')
const wording = ({ summary, action }: FollowupInput) => [normalised(summary), normalised(action)]
const timing = ({ eventAt, notBefore }: FollowupInput) => [eventAt, notBefore].map(at => (at === null ? null : iso(at)))

export function scopeKey({ connectionId, agentId, conversationId, recipientId, audience }: FollowupScope): string {
  const names = [connectionId, agentId, conversationId, recipientId]
  for (const name of names) checkText(name, 500)
  demand(audience === 'private' || audience === 'shared', 'INVALID_AUDIENCE')
  return JSON.stringify([...names, audience])
}

export function scopeOfKey(key: string): FollowupScope {
  const [connectionId, agentId, conversationId, recipientId, audience] = JSON.parse(key)
  return { connectionId, agentId, conversationId, recipientId, audience }
}

export const dedupeKey = (input: FollowupInput) =>
  jsonDigest([input.sourceMessageId, ...wording(input), ...timing(input)])

/** Equal for what means the same. Without a time, the same words on another day mean something else. */
export function semanticKey(input: FollowupInput): string {
  const isUndated = input.eventAt === null && input.notBefore === null
  return jsonDigest([
    ...wording(input),
    ...timing(input),
    isUndated ? localTime(input.sourceAt, input.timezone).day : null,
  ])
}

export const sourceFingerprint = (input: FollowupInput) => jsonDigest([input.sourceMessageId, ...wording(input)])

/** The settings on which the reading of a message depends. */
export const materialPolicyKey = (policy: FollowupPolicy) =>
  JSON.stringify([
    policy.enabled,
    policy.extractAutomatically !== false,
    policy.automaticNotes !== false,
    policy.timezone,
    policy.semanticModel ?? null,
    policy.topicExclusions.map(topic => topic.trim().toLowerCase()).sort(),
  ])
