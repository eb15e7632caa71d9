// What a capture reads a companion from. It decides for each reader whether a failure is a note or the end.
import type { CaptureArtifact, ExtrasSection } from '../captured-parts.ts'
import type { BackupConversation, BackupMessagePage } from '../sources/backup-sources.ts'
import type { FileResolver } from './attachment-collector.ts'
import type { AttachmentTransport } from './attachment-fetch.ts'

export interface CapturedRepository {
  id?: string
  name: string
  isPrimary?: boolean
  permissions?: string
  revision?: string | null
  refs?: { name: string; revision: string }[]
  gitBundle: Uint8Array | null
  files: { path: string; bytes?: Uint8Array; content?: string }[]
  error?: string
}

export interface CaptureSources {
  agent: Record<string, unknown> & { id: string; name?: string | null }
  memoryDir: string | null
  /** Where the files lie that people sent through bots. */
  receivedFiles?: string | null
  gitBundle(): Promise<Uint8Array | null>
  /** Changes with the history that the bundle holds; null when that can't be told. */
  historyMark?(): Promise<string | null>
  listConversations(): Promise<BackupConversation[]>
  /** Whether a message that is new in a chat surely shows in its record: the chat is then read only when that differs. */
  recordsTellOfMessages?: boolean
  listMessages(
    conversationId: string,
    query: { limit: number; order: 'asc'; after?: string },
  ): Promise<BackupMessagePage>
  schedules(): Promise<unknown[]>
  /** The application's own view of the companion. What is new gets a file of its own: a handover compares this one. */
  tallowmere(): Promise<object>
  repositories?(): Promise<CapturedRepository[]>
  extras?(): Promise<Record<string, ExtrasSection>>
  artifacts?(): Promise<CaptureArtifact[]>
  /** Changes whenever anything of the source does. */
  checkpoint?(): Promise<unknown>
  /** Fails to refuse the snapshot. */
  validateBeforeCommit?(): Promise<void> | void
  attachmentResolver?: FileResolver
}

export interface CaptureOptions {
  mode: 'full' | 'incremental'
  /** Null: none. Absent: the companion's newest snapshot. */
  baselineId?: string | null
  includePictures: boolean
  app: string
  onProgress?: ((done: number, total: number, what: string) => void) | undefined
  pageRetryDelaysMs?: number[] | undefined
  transport?: AttachmentTransport
  signal?: AbortSignal
}
