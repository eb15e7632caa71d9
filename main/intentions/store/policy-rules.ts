// What a chat's policy says of a moment, an item or a message.
import type { Followup, FollowupPolicy } from '../../../bridge/records/followups.ts'

export const isNoticing = (policy: FollowupPolicy) => policy.enabled && policy.extractAutomatically !== false

export const allowsCheckIns = (policy: FollowupPolicy) => policy.enabled && policy.proactive

export function isQuiet({ quietStart, quietEnd }: FollowupPolicy, clock: string): boolean {
  if (quietStart <= quietEnd) return quietStart <= clock && clock < quietEnd
  return clock >= quietStart || clock < quietEnd
}

/** Anywhere in a word too: "golf" keeps minigolf out. */
export function namesExcludedTopic({ topicExclusions }: FollowupPolicy, text: string): boolean {
  const said = text.toLowerCase()
  return topicExclusions.some(topic => topic !== '' && said.includes(topic.toLowerCase()))
}

export const isExcluded = (policy: FollowupPolicy, { summary, action }: Pick<Followup, 'summary' | 'action'>) =>
  namesExcludedTopic(policy, `${summary} ${action}`)
