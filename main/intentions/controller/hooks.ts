// The controller's only ways out. It owns no storage and no connection.
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import type { CaptureHook } from '../noticing/capture-hook.ts'
import type { FollowupClaim } from '../store/claims.ts'
import type { IntentionsStore } from '../store/intentions-store.ts'

export interface ObservedMessage {
  /** The backend's id in a history; the client message id of a message that was just sent. */
  id: string
  otid?: string
  at: string
  text: string
  /** "user" only for what the person sent from this desktop, "controller" for the input of a check-in. */
  role: 'user' | 'controller' | 'assistant'
  projection?: 'reasoning_message' | 'assistant_message'
}

export interface InvokeResult {
  runId?: string
  delivered: boolean
  deliveryId?: string
}

export interface IntentionsControllerHooks {
  /** Fails unless the scope still names this connection and a private chat. Asked again after every wait. */
  assertScope(scope: FollowupScope): Promise<void>
  /** Whether anything works for the companion, whoever asked for it. */
  isBusy(scope: FollowupScope): Promise<boolean>
  /** Whether the chat's replies run elsewhere, or may: a check-in runs on this computer only. */
  isElsewhere(scope: FollowupScope): Promise<boolean>
  /** Whether recovery keeps the companion from working by itself. */
  isFenced(scope: FollowupScope): boolean
  /** Nobody would read a check-in there. */
  isArchived(scope: FollowupScope): Promise<boolean>
  readPage(
    scope: FollowupScope,
    options: { after?: string; limit: number; order: 'asc' },
  ): Promise<{ messages: ObservedMessage[]; hasMore?: boolean }>
  /** Runs the check-in. A failure means that it wasn't sent, or that nobody knows. */
  invoke(claim: FollowupClaim): Promise<InvokeResult>
  /** Only "delivered" with a delivery id counts as evidence. */
  reconcile?(scope: FollowupScope, otid: string): Promise<{ state: string; runId?: string; deliveryId?: string }>
  capture?: CaptureHook
}

export interface ControllerParts {
  store: IntentionsStore
  hooks: IntentionsControllerHooks
  now(): number
}

export const validId = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length >= 1 &&
  value.length <= 500 &&
  value === value.trim() &&
  ![...value].some(character => character < ' ')

export const validAt = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= 40 &&
  /^\d{4}-\d\d-\d\dT.*(?:Z|[+-]\d\d:\d\d)$/.test(value) &&
  !Number.isNaN(Date.parse(value))
