import type { Outcome, RefusalReason } from './refusal.ts'

/** The answer to every request, refused ones too. */
export type IpcReply =
  { ok: true; value?: unknown } | { ok: false; error: string; outcome: Outcome; reason?: RefusalReason | undefined }

/** What a failed request rejects with in the page. */
export interface RequestFailure {
  message: string
  outcome: Outcome
  reason?: RefusalReason | undefined
}

/** Each request has a channel of its own; every event takes the same one. */
export const requestChannel = (name: string) => `app:${name}`
/** On which the page says that it hears events from now on. */
export const LISTENING_CHANNEL = 'app:listening'
export const EVENT_CHANNEL = 'app:event'
