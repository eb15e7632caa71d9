// The frames between the runtime and its clients: JSON texts over one WebSocket, protocol version 1.
//
// A request has `type` and `request_id`; its reply has the type "<request type>_response", the same `request_id` and
// `success`. Everything else is pushed. Frames about one chat carry its scope in `runtime`. A socket gets the pushed
// frames of every chat that it has named in a request, each frame once.

/** One chat; the main chat of an agent is its conversation "default". */
export interface Scope {
  agent_id: string
  conversation_id: string
}

export type Json = Record<string, unknown>

export interface Reply {
  type: `${string}_response`
  request_id: string
  success: boolean
  /** Why it failed: a sentence; the `chatgpt_` requests tell the kind beside it. */
  error?: string | { code: string; message: string; retryAfterMs?: number }
  /** Set on the parts of a chunked reply; true on the last. */
  done?: boolean
}

/**
 * A header of the handshake, which a client sends to a server that others use too: a secret of its own, the same on all its
 * sockets and after a restart. Its tools and its permission mode are then for what it begins itself, schedules included.
 */
export const CLIENT_KEY = 'x-client-key'

/** What a companion hears whose question can’t wait for the person: their line is lost, or none of their replies runs. */
export const UNANSWERED =
  'The person can’t answer this now. If you still need the answer, ask with AskUserQuestion, which waits for them; as a helper, put the question into your report.'

export type PermissionMode = 'standard' | 'acceptEdits' | 'unrestricted' | 'strict'
