// The backups that run or wait: one at a time, and at most one for each companion.

import type { AppEvent } from '../../../bridge/events.ts'
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'
import type { BackupCheck, BackupInfo } from '../../../bridge/requests/backups.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { errorCode } from '../../../ground/error-code.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { temporaryFolders } from '../../system/temporary-folders.ts'
import { BackupError, failureCode, safeBackupError } from '../backup-error.ts'
import { BackupStore } from '../store/backup-store.ts'
import { canonicalSnapshotView, type PortablePiece } from '../store/portable-view.ts'
import { notesOf, type SnapshotEntry } from '../store/snapshot-format.ts'
import type { StoreMemory } from '../store/store-memory.ts'
import { backupInfo, type RunServices, runBackup } from './run-backup.ts'

const FAILED_CHECK_NOTE: BackupNote = {
  text: `This backup didn't pass its own check when it was made: some of its pieces may be missing or damaged. Press "Check" to see which.`,
  code: 'failed-check',
}
const CLOSING = 'Tallowmere was closing, so the backup was stopped.'

/** A companion as it is now, in the portable view. */
export interface SourceSnapshot {
  entries: SnapshotEntry[]
  omissions: BackupNote[]
  readObject(hash: string): Promise<Buffer>
}

/** The throw-away store of a companion's captures, and the last of them. */
interface SourceLooks {
  agentId: string
  store: BackupStore
  last: string | null
  known: Map<string, PortablePiece>
}

export class BackupRuns {
  /** Companions whose routine run waits or is under way. */
  readonly running = new Set<string>()
  /** Hears of the progress of routine runs. */
  send: (event: AppEvent) => void = () => {}
  readonly #services: RunServices
  readonly #throwAwayRuns = new Set<Promise<unknown>>()
  readonly #temporaryFolders = new Set<string>()
  #looks: SourceLooks | undefined
  readonly #queue = new OneAtATime()
  readonly #memories = new Map<string, StoreMemory>()
  #lifetime = new AbortController()

  constructor(services: RunServices) {
    this.#services = services
  }

  get isClosing(): boolean {
    return this.#lifetime.signal.aborted
  }

  async backUpNow(agentId: string, full = false): Promise<BackupInfo> {
    if (this.running.has(agentId)) throw new BackupError('A backup of this companion is already running.')
    this.running.add(agentId)
    const { signal } = this.#lifetime
    return this.#queue.run(() => this.#routineRun(agentId, full, signal))
  }

  /** Newest first. */
  async listBackups(agentId: string): Promise<BackupInfo[]> {
    const store = this.#services.openStore()
    const backups = (await store.listSnapshots(agentId)).map(backupInfo)
    const marked = await store.failedChecks(agentId)
    for (const backup of backups) if (marked.has(backup.id)) backup.omissions.unshift(FAILED_CHECK_NOTE)
    return backups.reverse()
  }

  async verifyBackup(agentId: string, snapshotId: string): Promise<BackupCheck> {
    const store = this.#services.openStore()
    const check = await store.verify(agentId, snapshotId)
    try {
      if (check.ok) store.clearFailedCheck(agentId, snapshotId)
    } catch {
      // In a folder that can only be read it has passed its check all the same.
    }
    return check
  }

  /**
   * A capture into a store whose key dies with it. Not queued. It reads what has changed since the one before, until
   * whoever asks has called `forgetSource`, and not before the last snapshot was read.
   */
  captureSourceSnapshot(agentId: string): Promise<SourceSnapshot> {
    const run = this.#throwAwayRun(agentId, this.#lifetime.signal).finally(() => this.#throwAwayRuns.delete(run))
    this.#throwAwayRuns.add(run)
    return run
  }

  /** Removes what such captures have stored. */
  async forgetSource(): Promise<void> {
    const root = this.#looks?.store.root
    this.#looks = undefined
    if (root !== undefined) await this.#remove(root)
  }

  /** What runs stops at its next step, with its `git`; what waits doesn't start. */
  cancelForQuit(): void {
    this.#lifetime.abort(new BackupError(CLOSING))
  }

  async whenEnded(): Promise<void> {
    await Promise.allSettled([this.#queue.idle(), ...this.#throwAwayRuns])
    this.#looks = undefined
    for (const folder of this.#temporaryFolders) await this.#remove(folder)
  }

  reopen(): void {
    if (this.isClosing) this.#lifetime = new AbortController()
  }

  async #routineRun(agentId: string, full: boolean, signal: AbortSignal): Promise<BackupInfo> {
    try {
      signal.throwIfAborted()
      const onProgress = (done: number, total: number, what: string) =>
        this.send({ type: 'backup.progress', agentId, done, total, what })
      return await runBackup(this.#services, { agentId, full, onProgress, signal, memories: this.#memories })
    } catch (error) {
      this.#noteFailure(agentId, error)
      throw error
    } finally {
      this.running.delete(agentId)
    }
  }

  #noteFailure(agentId: string, error: unknown): void {
    const { settings } = this.#services
    const code = failureCode(error)
    const message = cutText(safeBackupError(error), 500)
    const failure = { at: new Date().toISOString(), message, ...(code && { code }) }
    try {
      settings.updateBackupSettings({ lastError: { ...settings.backupSettings().lastError, [agentId]: failure } })
    } catch {
      console.warn(`[backup] a failure could not be noted down: ${failure.message}`)
    }
  }

  async #throwAwayRun(agentId: string, signal: AbortSignal): Promise<SourceSnapshot> {
    signal.throwIfAborted()
    if (this.#looks?.agentId !== agentId) await this.forgetSource()
    this.#looks ??= { agentId, store: this.#throwAwayStore(), last: null, known: new Map() }
    const looks = this.#looks
    const { store, last, known } = looks
    try {
      const { id } = await runBackup(this.#services, { agentId, transient: { store, baselineId: last }, signal })
      const view = await canonicalSnapshotView(store, store.readSnapshot(agentId, id), { signal, known })
      const { snapshot, readObject } = view
      looks.last = id
      return { entries: snapshot.entries, omissions: notesOf(snapshot), readObject }
    } catch (error) {
      await this.forgetSource()
      throw error
    }
  }

  #throwAwayStore(): BackupStore {
    const folder = temporaryFolders.make('tallowmere-source-check-')
    this.#temporaryFolders.add(folder)
    return BackupStore.throwAway(folder)
  }

  async #remove(folder: string): Promise<void> {
    try {
      await temporaryFolders.remove(folder)
      this.#temporaryFolders.delete(folder)
    } catch (error) {
      console.warn(`[backup] a temporary folder could not be removed (${errorCode(error)})`)
    }
  }
}
