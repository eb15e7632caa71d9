// What the backups of a companion have found out while the application runs, so that one with little new reads little. A
// full backup begins without it, and so reads everything again.
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'
import type { DiskFile } from '../native/safe-read.ts'
import type { SnapshotEntry } from './snapshot-format.ts'

/** A chat whose parts agree. */
export interface SoundChat {
  id: string
  count: number
  chunks: SnapshotEntry[]
  /** Those that its messages name: the path of the chunk, and the picture's piece. */
  pictures: [path: string, hash: string][]
  warnings: BackupNote[]
}

export class StoreMemory {
  /** When the files changed last whose pieces were read back whole. */
  readonly proven = new Map<string, number>()
  /** The snapshot that passed its check last, with every piece that it needs, and its chats by the pieces of their records. */
  sound: { agentId: string; id: string; pieces: string[]; chats: Map<string, SoundChat> } | undefined
  /** The runtime's files of the last capture that has the chats. */
  nativeFiles: DiskFile[] | undefined
  /** The pieces of such files. */
  readonly pieces = new WeakMap<object, Pick<SnapshotEntry, 'hash' | 'size'>>()
}
