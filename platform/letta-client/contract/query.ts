import type { PermissionCallback, StreamMessage } from './session.ts'

export interface QueryOptions {
  prompt: string
  /** A model's handle. */
  model?: string
  systemPrompt: string
  /** The conversation's title. */
  name: string
  parentAgentId: string
  /** What the answer must be: it isn't asked for again when it is something else. */
  outputSchema: Record<string, unknown>
  /** For a tool that the model calls although it is offered none; absent: the call is denied and the turn ended. */
  canUseTool?: PermissionCallback
}

export interface Query {
  stream: AsyncIterable<QueryMessage>
  /** Undefined until the conversation is made. */
  conversationId(): string | undefined
  interrupt(): Promise<void>
  close(): Promise<void>
}

export type QueryMessage =
  | Exclude<StreamMessage, { type: 'result' }>
  | { type: 'result'; success: boolean; structuredOutput?: unknown; error?: string; errorCode?: string }
