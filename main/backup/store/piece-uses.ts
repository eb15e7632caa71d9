// How many snapshots name each piece. It is kept on this computer from one cleanup to the next, so that each opens only
// the snapshots that are new to it.
import { breathe } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { readLines, writeLines } from './kept-lines.ts'
import type { SnapshotEntry } from './snapshot-format.ts'
import { CutOffFile, type SnapshotStore } from './snapshot-store.ts'

/** By their files, with what tells that a file is still the same. */
export type SnapshotStamps = Map<string, string>

/** A snapshot that a cleanup has removed. */
export interface RetiredSnapshot {
  file: string
  stamp: string | null
  /** Absent when many went at once. */
  entries: SnapshotEntry[] | undefined
}

const HEADING = 'tallowmere-piece-uses 1'

export class PieceUses {
  readonly #store: SnapshotStore
  /** Those that are counted. */
  #snapshots: SnapshotStamps = new Map()
  #counts = new Map<string, number>()
  /** The pictures that a chunk of a chat names. */
  #pictures = new Map<string, string[]>()

  private constructor(store: SnapshotStore) {
    this.#store = store
  }

  /** Knows nothing yet where there is no such file, or a damaged one. */
  static async read(store: SnapshotStore): Promise<PieceUses> {
    const uses = new PieceUses(store)
    const isWhole = store.usesFile && (await readLines(store.usesFile, HEADING, line => uses.#take(line)))
    if (!isWhole) uses.#forget()
    return uses
  }

  /** Every piece that these snapshots need. */
  async neededBy(snapshots: SnapshotStamps, retired: RetiredSnapshot[], signal?: AbortSignal): Promise<Set<string>> {
    let isChanged = false
    for (const { file, stamp, entries } of retired) {
      if (!entries || this.#snapshots.get(file) !== stamp) continue
      this.#snapshots.delete(file)
      this.#uncount(entries)
      isChanged = true
    }
    // What somebody else has changed or removed can't be taken off any more, so everything is counted anew.
    if (![...this.#snapshots].every(([file, stamp]) => snapshots.get(file) === stamp)) this.#forget()
    for (const [file, stamp] of snapshots) {
      if (this.#snapshots.has(file)) continue
      signal?.throwIfAborted()
      await this.#count(await openForCleanup(this.#store, file), signal)
      this.#snapshots.set(file, stamp)
      isChanged = true
    }
    if (isChanged && this.#store.usesFile) await writeLines(this.#store.usesFile, HEADING, this.#lines())
    return new Set([...this.#counts.keys(), ...[...this.#pictures.values()].flat()])
  }

  async #count(entries: SnapshotEntry[], signal?: AbortSignal): Promise<void> {
    for (const entry of entries) {
      const pause = breathe()
      if (pause) await pause
      this.#counts.set(entry.hash, (this.#counts.get(entry.hash) ?? 0) + 1)
      if (entry.kind !== 'conversation' || this.#pictures.has(entry.hash)) continue
      signal?.throwIfAborted()
      const pictures = await this.#store.referencesOf(entry).catch(() => {
        throw new BackupError(
          "One of the backups in the folder has a chat that can't be read, so it isn't known which pictures are still needed.",
        )
      })
      this.#pictures.set(entry.hash, pictures)
    }
  }

  #uncount(entries: SnapshotEntry[]): void {
    for (const { hash } of entries) {
      const count = this.#counts.get(hash)! - 1
      if (count > 0) {
        this.#counts.set(hash, count)
        continue
      }
      this.#counts.delete(hash)
      this.#pictures.delete(hash)
    }
  }

  #forget(): void {
    this.#snapshots = new Map()
    this.#counts = new Map()
    this.#pictures = new Map()
  }

  #take([kind, name, value]: [kind: string, name: string, value: never]): void {
    if (kind === 'snapshot') this.#snapshots.set(name, value)
    else if (kind === 'piece') this.#counts.set(name, value)
    else this.#pictures.set(name, value)
  }

  *#lines() {
    for (const [name, value] of this.#snapshots) yield ['snapshot', name, value]
    for (const [name, value] of this.#counts) yield ['piece', name, value]
    for (const [name, value] of this.#pictures) yield ['chunk', name, value]
  }
}

async function openForCleanup(store: SnapshotStore, file: string): Promise<SnapshotEntry[]> {
  try {
    return (await store.openSnapshotPatiently(file)).entries
  } catch (error) {
    // A drive that is pulled out leaves such a file. Nothing can ever be read from it again, so it needs no pieces.
    if (error instanceof CutOffFile) return []
    throw new BackupError(
      "One of the backups in the folder can't be opened, so it isn't known which pieces are still needed.",
    )
  }
}
