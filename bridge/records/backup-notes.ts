// What a backup says that it lacks or couldn't prove, and why one failed. The sentences are for whoever knows the system;
// their codes are what the window explains in plain words.

export interface BackupNote {
  text: string
  /** Absent in backups of older versions, and for what only a restore adds. */
  code?: BackupNoteCode | undefined
}

export type BackupNoteCode =
  | 'failed-check'
  /** Without the files from which alone chats come back. */
  | 'no-chats'
  | 'no-memory'
  | 'no-memory-here'
  | 'pictures-left-out'
  | 'received-pictures-left-out'
  | 'configuration-coverage'
  | 'changed-meanwhile'
  | 'not-atomic'
  | 'incremental'
  | 'passages-unread'
  | 'export-unsupported'
  | 'export-not-found'
  | 'export-failed'
  | 'repositories-unread'
  | 'repository-incomplete'
  | 'repository-without-history'
  | 'repository-without-metadata'
  | 'repositories-not-listed'
  | 'schedules-unread'
  | 'attachments-unread'
  | 'no-active-context'
  | 'links-not-followed'
  | 'memory-history-unread'
  | 'memory-without-history'
  | 'memory-read-in-two'
  | 'nothing-returned'
  | 'chat-built-on-earlier'
  | 'chat-of-unknown-age'
  | 'header-not-sealed'
  | 'no-chat-records'
  | 'integrity-only'
  /** Any other part that couldn't be included. */
  | 'part-left-out'

/** How the reading of a backend can fail. */
export const SOURCE_CODES = [
  'request_failed',
  'request_timeout',
  'connection_failed',
  'invalid_response',
  'cursor_missing',
  'cursor_repeated',
  'cursor_stalled',
  'page_limit',
  'capture_limit',
  'group_split',
] as const

export type SourceCode = (typeof SOURCE_CODES)[number]

export type BackupFailureCode = SourceCode | 'unusable-name'
