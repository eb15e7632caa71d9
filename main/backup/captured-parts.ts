// What the readers of a companion hand to a capture beside its chats and its memory.

import type { BackupNoteCode } from '../../bridge/records/backup-notes.ts'

export interface CaptureArtifact {
  path: string
  kind: string
  bytes?: Uint8Array
  error?: string
  /** What the note of a failure is about, where more is known than that a part was left out. */
  code?: BackupNoteCode
  /** Files that belong to it, read and stored one at a time. When one can't be read, the snapshot gets none of it. */
  parts?: ArtifactPart[]
  /** Captures it once more, for parts that have changed before they were read. */
  again?(): Promise<CaptureArtifact>
}

export interface ArtifactPart {
  path: string
  kind: string
  /** Stands for the same bytes as long as it's the same object. */
  file?: object
  read(): Promise<Uint8Array>
  release?(bytes: Uint8Array): void
}

export interface ExtrasSection {
  items: unknown[]
  error?: string
  limitation?: string
}
