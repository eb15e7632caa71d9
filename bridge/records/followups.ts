/** Whose follow-ups they are: one chat of one companion on one connection. */
export interface FollowupScope {
  connectionId: string
  agentId: string
  conversationId: string
  recipientId: string
  audience: 'private' | 'shared'
}

export interface FollowupInput {
  /** What was said or planned. */
  summary: string
  /** What the companion means to do about it. */
  action: string
  eventAt: string | null
  /** The earliest moment for a check-in. */
  notBefore: string | null
  expiresAt: string
  /** The zone in which its times were read. */
  timezone: string
  sourceMessageId: string
  sourceAt: string
}

export type FollowupPatch = Partial<Omit<FollowupInput, 'sourceMessageId' | 'sourceAt'>>
export type FollowupOrigin = 'agent_created' | 'classifier_proposed' | 'user_created' | 'policy_activated'
export type FollowupActor = 'agent' | 'user' | 'policy'
export type FollowupAction = 'adopt' | 'defer' | 'resolve' | 'cancel'
export type DispatchState = 'not-requested' | 'claimed' | 'started' | 'replied' | 'delivered' | 'unknown' | 'failed'

/** Once it is closed, its summary, action and source are blank. */
export interface Followup extends FollowupInput {
  scope: FollowupScope
  origin: FollowupOrigin
  adoptedBy: FollowupActor | null
  id: string
  lifecycle: 'candidate' | 'pending' | 'deferred' | 'awaiting-reply' | 'resolved' | 'cancelled' | 'expired'
  /** How far its check-in has come. */
  dispatch: DispatchState
  revision: number
  createdAt: string
  updatedAt: string
  attemptCount: number
  lastAttemptAt: string | null
}

export const isClosed = ({ lifecycle }: Pick<Followup, 'lifecycle'>) =>
  lifecycle === 'resolved' || lifecycle === 'cancelled' || lifecycle === 'expired'

/** The person's settings for one chat. A key that is absent counts as its default. */
export interface FollowupPolicy {
  enabled: boolean
  /** Whether the person's messages are read for follow-ups. */
  extractAutomatically?: boolean
  /** Whether what was noticed is adopted at once, or only proposed. */
  autoActivate: boolean
  /** Whether the companion may check in by itself. */
  proactive: boolean
  /** Days, quiet hours and "tomorrow" are those of this zone. */
  timezone: string
  quietStart: string
  quietEnd: string
  /** Check-ins a day. */
  dailyLimit: number
  topicExclusions: string[]
  /** The handle of the model that does the noticing. */
  semanticModel?: string | null
  dailyClassifierLimit?: number
  automaticNotes?: boolean
}

export const DEFAULT_FOLLOWUP_POLICY: Readonly<Required<FollowupPolicy>> = {
  enabled: false,
  extractAutomatically: true,
  autoActivate: true,
  proactive: false,
  timezone: 'UTC',
  quietStart: '22:00',
  quietEnd: '08:00',
  dailyLimit: 1,
  topicExclusions: [],
  semanticModel: null,
  dailyClassifierLimit: 40,
  automaticNotes: true,
}

/** Whether noticing can run, and how much of it was used today. */
export interface FollowupCapture {
  available: boolean
  reason: string
  model: string | null
  usedToday: number
  limit: number
  /** Check conversations that aren't known to be archived. */
  archiveFailures: number
}

export interface FollowupsView {
  scope: FollowupScope
  policy: FollowupPolicy
  /** The open ones. */
  items: Followup[]
  status: string
  audienceReason: string
  capture: FollowupCapture
}

export interface ScanResult {
  scanned: number
  proposed: number
}
