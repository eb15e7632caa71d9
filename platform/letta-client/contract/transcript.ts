import type { MessageRecord } from './records.ts'
import type { StreamMessage } from './session.ts'

/** Builds a transcript's rows. A changed row is a new object, an unchanged one stays the very same. */
export interface TranscriptAccumulator {
  /** Takes the next streamed message. */
  apply(message: StreamMessage): void
  /** Starts afresh from a page of message records, newest first. */
  load(newestFirst: readonly MessageRecord[]): void
  /** The rows in reading order. */
  rows(): readonly TranscriptRow[]
  reset(): void
}

export type TranscriptRow = TextRow | ToolCallRow

export interface TextRow {
  kind: 'user' | 'assistant' | 'reasoning'
  /** The same for the same message, streamed or listed. */
  key: string
  text: string
  /** On the user's own messages. */
  otid?: string
  /** The id of the message record it came from. */
  uuid?: string
}

export interface ToolCallRow {
  kind: 'tool_call'
  key: string
  toolCallId: string
  /** "?" for a result whose call is not at hand. */
  toolName: string
  toolInput: Record<string, unknown>
  /** "complete" once it ended. */
  status: 'running' | 'complete'
  result?: { content: string; isError: boolean }
}
