// What the backups of a companion have found out while the application runs, so that one with little new reads little. A
// full backup begins without it, and so reads everything again.
import type { DiskFile } from '../native/safe-read.ts'
import type { SnapshotEntry } from './snapshot-format.ts'

export class StoreMemory {
  /** When the files changed last whose pieces were read back whole. */
  readonly proven = new Map<string, number>()
  /** The snapshot that passed its check last, with every piece that it needs. */
  sound: { agentId: string; id: string; pieces: string[] } | undefined
  /** The runtime's files of the last capture that has the chats. */
  nativeFiles: DiskFile[] | undefined
  /** The pieces of such files. */
  readonly pieces = new WeakMap<object, Pick<SnapshotEntry, 'hash' | 'size'>>()
}
