// One run: capture a companion, read the snapshot back, tidy the folder, and only then note that there is a backup.
import { rm } from 'node:fs/promises'
import type { BackupInfo } from '../../../bridge/requests/backups.ts'
import { isDiskFull } from '../../../ground/error-code.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { BackupConfig } from '../../settings/stored-settings.ts'
import { BackupError, failureCode, safeBackupError } from '../backup-error.ts'
import { collectSnapshot } from '../capture/collect-snapshot.ts'
import type { BackupStore } from '../store/backup-store.ts'
import { FOLDER_GONE } from '../store/piece-store.ts'
import { companionFolderName, notesOf, type SnapshotHeader } from '../store/snapshot-format.ts'
import { StoreMemory } from '../store/store-memory.ts'
import { bindCapture, type CompanionReaders } from './bound-capture.ts'

/** An incremental backup doesn't see what was edited or deleted. */
const FULL_BACKUP_EVERY_MS = 7 * 86_400_000

export interface RunServices extends CompanionReaders {
  openStore(): BackupStore
  appVersion: string
  pageRetryDelaysMs?: number[]
}

interface Run {
  agentId: string
  /** A throw-away run goes into this store, perhaps building on the last such run there, and changes nothing else. */
  transient?: { store: BackupStore; baselineId: string | null }
  full?: boolean
  /** By folder and companion. */
  memories?: Map<string, StoreMemory>
  onProgress?(done: number, total: number, what: string): void
  /** Its reason is a `BackupError`. */
  signal: AbortSignal
}

export async function runBackup(services: RunServices, run: Run): Promise<BackupInfo> {
  const { settings } = services
  const { agentId, transient, signal } = run
  const isRoutine = !transient
  let memoryKey = ''
  /** Where the next start of the application finds what this one knows of the folder. */
  let kept: { path: string; heading: string } | undefined
  let phase = 'Backup preflight'
  let isFolderThere = () => true
  try {
    const store = transient?.store ?? services.openStore()
    isFolderThere = () => store.isThere()
    memoryKey = `${store.root} ${agentId}`
    const { includePictures, keepDays, lastRun } = settings.backupSettings()
    const companions = [agentId, ...Object.keys(lastRun)]
    const cleanUp = (abandoned?: Set<string>) => store.prune(keepDays, undefined, { signal, companions, abandoned })
    if (isRoutine) await makeWritable(store, cleanUp)
    const isFull = isRoutine && (run.full || isFullDue(settings.backupSettings(), agentId))
    const { usesFile } = store
    if (usesFile) {
      const heading = JSON.stringify(['tallowmere-backup-memory 1', services.appVersion, store.root, agentId])
      kept = { path: `${usesFile}.${companionFolderName(agentId)}`, heading }
    }
    const known = run.memories?.get(memoryKey)
    if (!isFull) store.memory = known ?? (kept ? await StoreMemory.read(kept.path, kept.heading) : store.memory)
    const { memory } = store
    const sources = await bindCapture(services, { agentId, mustStayUnchanged: !isRoutine, signal, memory })
    const log = `[backup] ${sources.agent.name}:`

    phase = 'Backup capture'
    const baseline = isRoutine ? await baselineFor(settings, store, agentId, signal) : builtOn(transient.baselineId)
    const baselineId = baseline?.id ?? null
    const mode = baseline?.isSound && !isFull ? 'incremental' : 'full'
    console.log(`${log} ${mode} backup${baselineId ? ` (building on ${baselineId})` : ''}`)
    const header = await collectSnapshot(store, sources, {
      mode,
      baselineId,
      includePictures,
      app: `Tallowmere ${services.appVersion}`,
      onProgress: run.onProgress,
      pageRetryDelaysMs: services.pageRetryDelaysMs,
      signal,
    }).catch(async error => {
      // What this backup has written so far would go on filling the drive.
      if (isRoutine && isDiskFull(error)) await cleanUp(store.written)
      throw error
    })

    // What is new in a throw-away store is read by whoever looks at it.
    if (transient?.baselineId) return backupInfo(header)
    phase = 'Backup verification'
    await readBack(store, header, log, signal).catch(async error => {
      if (isRoutine) await markFailed(store, header, log)
      throw error
    })
    if (!isRoutine) return backupInfo(header)
    run.memories?.set(memoryKey, memory)

    phase = 'Backup retention cleanup'
    const { skipped } = await cleanUp()
    for (const reason of skipped) console.warn(`[backup] cleanup: ${safeBackupError(new BackupError(reason))}`)
    // Pictures that were switched on meanwhile are still to come.
    const isWhole = includePictures || !settings.backupSettings().includePictures
    noteSuccess(settings, agentId, header, mode === 'full' && isWhole)
    if (kept) await memory.write(kept.path, kept.heading)
    const { conversations, newMessages, memoryFiles } = header.counts
    console.log(`${log} ${conversations} conversations, ${newMessages} new messages, ${memoryFiles} memory files`)
    return backupInfo(header)
  } catch (error) {
    // Something may be damaged: the next run reads all of it again.
    run.memories?.delete(memoryKey)
    if (kept && !signal.aborted) await rm(kept.path, { force: true }).catch(() => {})
    // A drive that is pulled out makes the system or a check complain of something else.
    const failure = isFolderThere() ? error : new BackupError(FOLDER_GONE)
    const cause = signal.aborted ? signal.reason : failure
    throw new BackupError(`${phase}: ${safeBackupError(cause)}`, failureCode(cause))
  }
}

/** On a full drive, what may go makes room first: a cleanup after the backup would never come. */
async function makeWritable(store: BackupStore, cleanUp: () => Promise<unknown>): Promise<void> {
  if ((await store.writeProblem()) === null) return
  await cleanUp()
  const problem = await store.writeProblem()
  if (problem) throw new BackupError(problem)
}

/** A readable header may have been changed by anybody; the window can count on these fields all the same. */
export function backupInfo(header: SnapshotHeader): BackupInfo {
  const { id, agentId, agentName, at, counts, objects, bytes } = header
  const omissions = notesOf(header)
  return { id, agentId, agentName, at, counts: counts ?? {}, objects: objects ?? 0, bytes: bytes ?? 0, omissions }
}

interface Baseline {
  id: string
  /** Else a full backup follows, which still finds there what the runtime doesn't list any more. Each piece is proven. */
  isSound: boolean
}

/** Nobody else can reach a throw-away store, and each run there has passed its check. */
const builtOn = (id: string | null): Baseline | null => (id === null ? null : { id, isSound: true })

/** Checked whole before anything is built on it, so that damage is never carried forward. */
async function baselineFor(
  settings: Settings,
  store: BackupStore,
  agentId: string,
  signal: AbortSignal,
): Promise<Baseline | null> {
  const newest = (await store.listSnapshots(agentId)).at(-1)?.id
  // What was checked last may lie in the folder before this one.
  const candidates = new Set([settings.backupSettings().verified[agentId], newest])
  let sound: string | undefined
  for (const id of candidates) {
    const passes =
      id !== undefined &&
      ((await store.isStillSound(agentId, id, signal)) ||
        (await store.verify(agentId, id, { signal }).catch(() => null))?.ok === true)
    signal.throwIfAborted()
    if (!passes) continue
    sound = id
    break
  }
  const { verified } = settings.backupSettings()
  if (verified[agentId] !== sound) {
    if (sound) verified[agentId] = sound
    else delete verified[agentId]
    settings.updateBackupSettings({ verified })
  }
  const id = sound ?? newest
  return id === undefined ? null : { id, isSound: sound !== undefined }
}

function isFullDue({ lastFull }: BackupConfig, agentId: string): boolean {
  const sinceFull = Date.now() - Date.parse(lastFull[agentId] ?? '')
  return !(sinceFull >= 0 && sinceFull < FULL_BACKUP_EVERY_MS)
}

async function readBack(store: BackupStore, { agentId, id }: SnapshotHeader, log: string, signal: AbortSignal) {
  const { ok, missing, corrupt } = await store.verify(agentId, id, { signal })
  if (ok) return
  const message = `The new backup didn't check out (${missing.length} piece(s) missing, ${corrupt.length} damaged). Older backups were kept; try again.`
  console.warn(`${log} ${message}`)
  throw new BackupError(message)
}

/** Also one whose check didn't come to its end: it must not count as the newest good one. */
async function markFailed(store: BackupStore, { agentId, id }: SnapshotHeader, log: string): Promise<void> {
  await store.markFailedCheck(agentId, id).catch(error => {
    console.warn(`${log} the failed backup couldn't be marked: ${safeBackupError(error)}`)
  })
}

function noteSuccess(settings: Settings, agentId: string, { at, id }: SnapshotHeader, isFull: boolean): void {
  const { lastRun, verified, lastError, lastFull } = settings.backupSettings()
  lastRun[agentId] = at
  verified[agentId] = id
  delete lastError[agentId]
  if (isFull) lastFull[agentId] = at
  settings.updateBackupSettings({ lastRun, verified, lastError, lastFull })
}
