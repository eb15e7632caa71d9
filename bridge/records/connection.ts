import type { ActivityPhase, ApprovalRequest } from './chat.ts'
import type { LongWork } from './long-work.ts'
import type { Backend } from './settings.ts'

export type ConnectionState = {
  /** A recovery is at work: until it has ended, every change is refused, messages too. */
  recovering?: true
  /** Long work that an earlier page began, where there is news of it. */
  work?: LongWork[]
} & (
  | { status: 'connecting'; backend: Backend; activeRemoteConversationIds?: string[] }
  /**
   * `providers` tells whether model providers are managed through this connection. `atWork` is there when a page asks at
   * its start; later changes come as events.
   */
  | { status: 'ready'; backend: Backend; detail: string; providers: boolean; atWork?: ChatAtWork[] }
  /** After a lost runtime, the chats whose reply runs elsewhere and goes on are named. */
  | { status: 'error'; backend: Backend; error: string; activeRemoteConversationIds?: string[] }
)

/** A chat in which a reply runs, whoever asked for it, or a helper. */
export interface ChatAtWork {
  conversationId: string
  running: boolean
  helpers: number
  activity: string | null
  activityPhase?: ActivityPhase | undefined
  /** What waits for the person. */
  approvals: ApprovalRequest[]
}

/** This computer as a place where Ruror Oviva may run turns. */
export interface ComputerStatus {
  state: 'off' | 'starting' | 'connected' | 'working' | 'reconnecting' | 'error'
  name: string | null
  error?: string
}

export interface ChannelServiceStatus {
  state: 'off' | 'starting' | 'running' | 'failed' | 'blocked'
  reason: string | null
  nextRetryAt: number | null
  recovered: string | null
  revision: number
}

/** An update that is downloaded and waits for a restart. */
export interface UpdateReady {
  version: string
  notes: string | null
}

export type UpdateCheck =
  | { status: 'not-installed' }
  | { status: 'error'; message: string }
  | { status: 'ready'; version: string }
  | { status: 'up-to-date'; version: string }
  | { status: 'downloading'; version: string }
