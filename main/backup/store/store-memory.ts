// What the backups of a companion have found out, so that one with little new reads little. Each finding holds only for
// files that have their stamps still. A full backup begins without it, and so reads everything again.
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'
import { type DiskFile, type NotedFile, notedFile } from '../native/safe-read.ts'
import { readLines, writeLines } from './kept-lines.ts'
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

type StoredPiece = Pick<SnapshotEntry, 'hash' | 'size'>

type Line =
  | ['sound', agentId: string, id: string]
  | ['piece', id: string, stamp: string | null]
  | ['chat', record: string, chat: SoundChat, told: string | null]
  | ['stamped', path: string, piece: StoredPiece & { stamp: string }]
  | ['native', file: NotedFile, piece: StoredPiece | null]

export class StoreMemory {
  /** The stamps of the files whose pieces were read back whole. */
  readonly proven = new Map<string, string>()
  /** The snapshot that passed its check last, with every piece that it needs, and its chats by the pieces of their records. */
  sound: { agentId: string; id: string; pieces: string[]; chats: Map<string, SoundChat> } | undefined
  /** The runtime's files of the last capture that has the chats. */
  nativeFiles: DiskFile[] | undefined
  /** The pieces of such files. */
  readonly pieces = new WeakMap<object, StoredPiece>()
  /** By the paths of entries: what told that their source was still the same. */
  readonly stamped = new Map<string, StoredPiece & { stamp: string }>()
  /** By the piece of a chat's record: the digest of what the backend told of the chat when it was found unchanged. */
  readonly unchanged = new Map<string, string>()

  /** As it was kept by an earlier start of the application; else it knows nothing. */
  static async read(path: string, heading: string): Promise<StoreMemory> {
    const memory = new StoreMemory()
    return (await readLines(path, heading, line => memory.#take(line))) ? memory : new StoreMemory()
  }

  /** Keeps what the next backup can need. */
  async write(path: string, heading: string): Promise<void> {
    if (this.sound) await writeLines(path, heading, this.#lines(this.sound))
  }

  #take(line: Line): void {
    if (line[0] === 'sound') this.sound = { agentId: line[1], id: line[2], pieces: [], chats: new Map() }
    else if (line[0] === 'piece') {
      this.sound!.pieces.push(line[1])
      if (line[2]) this.proven.set(line[1], line[2])
    } else if (line[0] === 'chat') {
      this.sound!.chats.set(line[1], line[2])
      if (line[3]) this.unchanged.set(line[1], line[3])
    } else if (line[0] === 'stamped') this.stamped.set(line[1], line[2])
    else {
      const file = notedFile(line[1])
      this.nativeFiles ??= []
      this.nativeFiles.push(file)
      if (line[2]) this.pieces.set(file, line[2])
    }
  }

  *#lines({ agentId, id, pieces, chats }: NonNullable<StoreMemory['sound']>): Generator<Line> {
    yield ['sound', agentId, id]
    for (const piece of pieces) yield ['piece', piece, this.proven.get(piece) ?? null]
    for (const [record, chat] of chats) yield ['chat', record, chat, this.unchanged.get(record) ?? null]
    for (const [path, piece] of this.stamped) yield ['stamped', path, piece]
    for (const file of this.nativeFiles ?? []) {
      const { path, size, sha256, stamp, absolute } = file
      yield ['native', { path, size, sha256, stamp, absolute }, this.pieces.get(file) ?? null]
    }
  }
}
