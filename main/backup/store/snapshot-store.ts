// The snapshots of a backup folder. Each file has its header twice: readable, for listings, and sealed with the entries.
import { existsSync, lstatSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { BackupCompanion } from '../../../bridge/requests/recovery.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { atOnce, breathe, breatheNow, stepByStep } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { byCodeUnits } from '../digests.ts'
import { stampOf } from '../file-stamp.ts'
import { chunkReferences } from './chat-chunks.ts'
import { namesIn } from './folder-files.ts'
import { PieceStore } from './piece-store.ts'
import { seal, unsealing } from './sealing.ts'
import { parseSnapshotFile, readHeader, snapshotFile } from './snapshot-file.ts'
import {
  type CapturedHeader,
  companionFolderName,
  isSnapshotFileName,
  isSnapshotId,
  type Snapshot,
  type SnapshotEntry,
  type SnapshotHeader,
  totalsOf,
  validateEntries,
} from './snapshot-format.ts'

/**
 * A file as a listing sees it, with its sealed part unopened. The header's id comes from the
 * file's name, not from its content.
 */
export interface ListedSnapshot {
  /** The file that was found: nothing is ever deleted by a name that a header gives. */
  file: string
  /** The readable one, which anybody could have changed. */
  header: SnapshotHeader
}

/**
 * How far ahead of the present a snapshot's time may lie before it counts as made by a wrong
 * clock.
 */
const DAY_MS = 86_400_000

/**
 * Null gives an empty map, so callers needn't treat a first backup apart.
 */
export const entriesByPath = (snapshot: Snapshot | null) => new Map(snapshot?.entries.map(entry => [entry.path, entry]))

export class SnapshotStore extends PieceStore {
  snapshotsDir(agentId: string): string {
    return join(this.root, 'companions', companionFolderName(agentId), 'snapshots')
  }

  /**
   * The header goes into the sealed text together with the entries, and once more in the open.
   * Pauses stand between the long steps, as serializing and sealing each run in one go.
   */
  async writeSnapshot(captured: CapturedHeader, entries: SnapshotEntry[]): Promise<SnapshotHeader> {
    // The same rules as on opening, so that a list which couldn't be opened later isn't written at
    // all.
    await stepByStep(validateEntries(entries))
    // A time ending in T10:20:30.456Z becomes T10-20-30-456. One without milliseconds doesn't fit
    // the pattern and is refused below.
    const id = captured.at.replace(/[:.]/g, '-').replace(/Z$/, '')
    if (!isSnapshotId(id)) throw new BackupError("The backup's time couldn't be used as its name.")
    // The totals come last, so they win over fields of the same name in what was captured.
    const header = { ...captured, id, ...totalsOf(entries) }
    await breatheNow()
    const plain = Buffer.from(JSON.stringify({ header, entries }))
    await breatheNow()
    const sealed = seal(this.key, plain)
    await breatheNow()
    await this.write(this.#snapshotFile(header.agentId, id), snapshotFile(header, sealed))
    return header
  }

  /**
   * Oldest first. Damaged files are left out. A snapshot from a day that hasn't come yet was made by a clock that was
   * wrong: it stands before all others, so that nothing takes it for the newest until then.
   */
  async listSnapshotsIn(folder: string, now = Date.now(), names = namesIn(folder)): Promise<ListedSnapshot[]> {
    const snapshots: ListedSnapshot[] = []
    for (const name of names) {
      await breathe()
      snapshots.push(...listed(folder, name))
    }
    snapshots.sort((a, b) => byCodeUnits(a.header.at, b.header.at))
    // At noon, a snapshot dated 11:00 tomorrow is ordinary and one dated 13:00 tomorrow is ahead.
    // A time that can't be parsed gives NaN, which compares as false, so it stays among the
    // ordinary ones.
    const isAhead = ({ header }: ListedSnapshot) => Date.parse(header.at) > now + DAY_MS
    // Filtering keeps the sorted order within both parts. The last element is one that's ahead
    // only if there are no others.
    return [...snapshots.filter(isAhead), ...snapshots.filter(snapshot => !isAhead(snapshot))]
  }

  async listSnapshots(agentId: string): Promise<SnapshotHeader[]> {
    return (await this.listSnapshotsIn(this.snapshotsDir(agentId))).map(({ header }) => header)
  }

  async listCompanions(): Promise<BackupCompanion[]> {
    const companions: BackupCompanion[] = []
    for (const name of namesIn(join(this.root, 'companions'))) {
      const snapshots = await this.listSnapshotsIn(join(this.root, 'companions', name, 'snapshots'))
      const newest = snapshots.at(-1)?.header
      // A folder without a readable snapshot isn't listed, as the companion's id and name are
      // taken from its newest header.
      if (!newest) continue
      const { agentId, agentName, at } = newest
      companions.push({ agentId, agentName, snapshots: snapshots.length, latest: at })
    }
    return companions
  }

  openSnapshotFile(file: string): Snapshot {
    return atOnce(this.#opening(file))
  }

  /** The same, while others work: thousands of chats make tens of thousands of entries. */
  async openSnapshotPatiently(file: string): Promise<Snapshot> {
    return stepByStep(this.#opening(file))
  }

  /**
   * The one way to open a file, run either in one go or step by step; each yield is a place where
   * others may get their turn.
   */
  *#opening(file: string): Generator<void, Snapshot> {
    const bytes = readFileSync(file)
    yield
    const outer = yield* parseSnapshotFile(bytes)
    // A class of its own, so that callers can tell a file that isn't whole from one that fails
    // later.
    if (!outer) throw new CutOffFile(DAMAGED_FILE)
    const readable = outer.header
    yield
    const plain = yield* unsealing(this.key, outer.sealed)
    yield
    const inner = parseJson(plain.toString())
    if (!isRecord(inner)) throw new Error(DAMAGED_FILE)
    // Null for an older snapshot, which sealed only its entries. Its readable header is then used,
    // and authenticatedHeader is false.
    const sealed = isRecord(inner.header) ? inner.header : null
    // Only the fields that say which snapshot this is are compared. A difference in another one
    // has no effect, since the sealed header is the one returned.
    if (sealed && ['id', 'at', 'agentId'].some(field => sealed[field] !== readable[field])) {
      throw new BackupError(
        "This backup's details don't match its sealed copy: it may have been changed. It's left as it is.",
      )
    }
    yield
    const entries = yield* validateEntries(inner.entries)
    const header = (sealed ?? readable) as unknown as SnapshotHeader
    return { ...header, entries, authenticatedHeader: sealed !== null }
  }

  readSnapshot(agentId: string, id: string): Snapshot {
    return this.openSnapshotFile(this.#presentSnapshot(agentId, id))
  }

  async readSnapshotPatiently(agentId: string, id: string): Promise<Snapshot> {
    return this.openSnapshotPatiently(this.#presentSnapshot(agentId, id))
  }

  /** What a capture builds on: nothing for null, the newest snapshot when none is named. */
  async latestSnapshot(agentId: string, snapshotId?: string | null): Promise<Snapshot | null> {
    try {
      // An id left out asks for the newest snapshot, while null asks for none, so the two mustn't
      // be merged.
      const id = snapshotId === undefined ? (await this.listSnapshots(agentId)).at(-1)?.id : snapshotId
      return id ? await this.readSnapshotPatiently(agentId, id) : null
    } catch {
      // A snapshot that is gone or can't be opened looks the same to the caller as none at all.
      return null
    }
  }

  /** Its entries by path. */
  async latestEntries(agentId: string, snapshotId?: string | null): Promise<Map<string, SnapshotEntry>> {
    return entriesByPath(await this.latestSnapshot(agentId, snapshotId))
  }

  /** The pictures that a chunk of a chat names. */
  async referencesOf({ kind, hash }: SnapshotEntry): Promise<string[]> {
    return kind === 'conversation' ? chunkReferences(await this.getObject(hash)) : []
  }

  /**
   * Takes a full path or a bare file name. The result doesn't end in .json, so listings pass over
   * the marker.
   */
  failedCheckPath(snapshotFile: string): string {
    return snapshotFile.replace(/\.json$/, '.failed-check')
  }

  async markFailedCheck(agentId: string, id: string): Promise<void> {
    await this.write(this.failedCheckPath(this.#snapshotFile(agentId, id)), new Date().toISOString())
  }

  clearFailedCheck(agentId: string, id: string): void {
    rmSync(this.failedCheckPath(this.#snapshotFile(agentId, id)), { force: true })
  }

  async failedChecks(agentId: string): Promise<Set<string>> {
    const folder = this.snapshotsDir(agentId)
    const names = new Set(namesIn(folder))
    // A marker counts only while its snapshot's file is there too. Only the marked files then have
    // their headers read.
    const marked = [...names].filter(name => name.endsWith('.json') && names.has(this.failedCheckPath(name)))
    return new Set((await this.listSnapshotsIn(folder, undefined, marked)).map(({ header }) => header.id))
  }

  #presentSnapshot(agentId: string, id: string): string {
    const file = this.#snapshotFile(agentId, id)
    if (!existsSync(file)) throw new BackupError("That backup isn't in this folder any more.")
    return file
  }

  /**
   * The pattern allows just digits, hyphens and a T, so an id can't lead to another folder.
   */
  #snapshotFile(agentId: string, id: string): string {
    if (!isSnapshotId(id)) throw new BackupError("That isn't a backup name.")
    return join(this.snapshotsDir(agentId), `${id}.json`)
  }
}

const DAMAGED_FILE = "This backup's file is damaged and can't be opened."

/** It isn't whole, so no key can open it. */
export class CutOffFile extends Error {}

const MOST_KNOWN = 5000
/** By their files: a tab and each cleanup list hundreds of snapshots several times. */
const knownHeaders = new Map<string, { stamp: string; header: SnapshotHeader }>()

/**
 * A header is read again once its file's stamp has changed. Without a stamp it's read each time
 * and not remembered.
 */
function headerOf(file: string, stamp: string | null): SnapshotHeader {
  const known = knownHeaders.get(file)
  if (known && known.stamp === stamp) return known.header
  const header = readHeader(file) as unknown as SnapshotHeader
  // The map is emptied as a whole at its limit; the cost is only that headers are read again.
  if (knownHeaders.size >= MOST_KNOWN) knownHeaders.clear()
  if (stamp) knownHeaders.set(file, { stamp, header })
  return header
}

function listed(folder: string, name: string): ListedSnapshot[] {
  if (!isSnapshotFileName(name)) return []
  const file = join(folder, name)
  try {
    // This doesn't follow links, so a link is left out even if it leads to a snapshot.
    const status = lstatSync(file, { bigint: true })
    if (!status.isFile()) return []
    const header = headerOf(file, stampOf(status))
    // The copy gets the id from the file's name and leaves the remembered header as it was read.
    return typeof header.at === 'string' ? [{ file, header: { ...header, id: name.slice(0, -5) } }] : []
  } catch {
    return []
  }
}
