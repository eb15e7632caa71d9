// A plan while it is made: each piece of the snapshot is either supported or left behind, and only once.

import type { RestorePlan } from '../../../../bridge/records/recovery.ts'
import { messageOf } from '../../../../ground/message-of.ts'
import { parseJson } from '../../../../ground/parse-json.ts'
import { isSafeRestorePath } from '../../../backup/safe-paths.ts'
import type { BackupStore } from '../../../backup/store/backup-store.ts'
import type { Snapshot, SnapshotEntry } from '../../../backup/store/snapshot-format.ts'
import type { RestoreDestination } from '../destination.ts'
import { inertFile } from '../reserved-paths.ts'
import type { PreparedRestore } from './prepared-restore.ts'

export const KEPT_IN_BACKUP =
  'Kept in your backup, which stays protected from cleanup while this recovery depends on it. It is not copied into the companion.'

export class PlanDraft {
  readonly snapshot: Snapshot
  readonly destination: RestoreDestination
  readonly prepared: PreparedRestore
  readonly plan: RestorePlan
  readonly #store: BackupStore
  readonly #entries: Map<string, SnapshotEntry>
  readonly #handled = new Set<string>()
  readonly #memoryPaths: FileTree

  constructor(store: BackupStore, snapshot: Snapshot, destination: RestoreDestination, prepared: PreparedRestore) {
    this.#store = store
    this.snapshot = snapshot
    this.destination = destination
    this.prepared = prepared
    this.plan = prepared.plan
    this.#memoryPaths = new FileTree(destination)
    this.#entries = new Map(snapshot.entries.map(entry => [entry.path, entry]))
  }

  has = (path: string) => this.#entries.has(path)

  kindOf = (path: string) => this.#entries.get(path)?.kind

  ofKind = (kind: string) => this.snapshot.entries.filter(entry => entry.kind === kind)

  isHandled = (path: string) => this.#handled.has(path)

  async read(path: string): Promise<Buffer> {
    const entry = this.#entries.get(path)
    if (!entry) throw new Error(`Backup piece missing: ${path}`)
    const bytes = await this.#store.getObject(entry.hash)
    if (bytes.length !== entry.size) throw new Error(`Object size mismatch: ${path}`)
    return bytes
  }

  /** Undefined for a piece that isn't JSON. */
  async readJson(path: string): Promise<unknown> {
    return parseJson((await this.read(path)).toString())
  }

  /** What fails becomes a blocker, and planning goes on. */
  async attempt(prefix: string, step: () => Promise<void>): Promise<void> {
    try {
      await step()
    } catch (error) {
      this.plan.blockers.push(`${prefix}${messageOf(error)}`)
    }
  }

  support(path: string, kind: string): void {
    if (this.#handled.has(path)) return
    this.#handled.add(path)
    this.plan.supportedParts.push({ path, kind })
  }

  leave(path: string, reason: string): void {
    this.#handled.add(path)
    this.plan.unrestoredParts.push({ path, reason })
  }

  /** For a piece that stays behind with another one, which is listed for both. */
  passOver(path: string): void {
    this.#handled.add(path)
  }

  planMemoryFile({ path, kind }: SnapshotEntry, destinationPath: string): void {
    if (!isSafeRestorePath(destinationPath)) {
      this.plan.blockers.push(`Unsafe destination path: ${destinationPath}`)
    } else if (!inertFile(destinationPath)) {
      this.leave(path, 'Repository control files, hooks, scripts and reserved recovery paths are not restored.')
    } else if (!this.#memoryPaths.add(destinationPath)) {
      this.plan.blockers.push(`Conflicting memory destination: ${destinationPath}`)
    } else {
      this.prepared.files.push({ path: destinationPath, read: () => this.read(path) })
      this.support(path, kind)
    }
  }

  planHistory(path: string, kind: string, reasonWithoutImport: string): void {
    if (this.destination.importGitHistory) {
      this.prepared.histories.push({ read: () => this.read(path) })
      this.support(path, kind)
    } else {
      this.leave(path, reasonWithoutImport)
    }
  }
}

/** Paths that can stand side by side on every system. */
export class FileTree {
  readonly #paths = new Set<string>()
  /** As they are spelt, by their lower case. */
  readonly #folders = new Map<string, string>()
  readonly #hasOneSpelling: boolean

  /** With a destination, also by that one's own rule for folders. */
  constructor(destination?: RestoreDestination) {
    this.#hasOneSpelling = destination?.refusesFoldersAlikeButForCase === true
  }

  /** False for a path that equals a known one, lies inside one or holds one, whatever its case. */
  add(path: string): boolean {
    const folded = path.toLowerCase()
    const parts = path.split('/')
    const folders = parts.slice(1).map((_, index) => parts.slice(0, index + 1).join('/'))
    if (this.#paths.has(folded) || this.#folders.has(folded)) return false
    for (const folder of folders) {
      const known = this.#folders.get(folder.toLowerCase()) ?? folder
      if (this.#paths.has(folder.toLowerCase()) || (this.#hasOneSpelling && known !== folder)) return false
    }
    this.#paths.add(folded)
    for (const folder of folders) this.#folders.set(folder.toLowerCase(), folder)
    return true
  }
}
