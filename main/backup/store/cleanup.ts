// Retires old snapshots, then removes the pieces that none names any more. In doubt, everything stays.
import { existsSync, lstatSync, readdirSync, rmSync, type Stats } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { isOsJunkFile } from '../../../ground/os-junk.ts'
import { breathe } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { isHash } from '../digests.ts'
import { namesIn } from './folder-files.ts'
import { PieceUses, type RetiredSnapshot, type SnapshotStamps } from './piece-uses.ts'
import type { PinningStore } from './pins.ts'
import { companionFolderName, isSnapshotFileName, NATIVE_MANIFEST, type SnapshotEntry } from './snapshot-format.ts'
import type { ListedSnapshot } from './snapshot-store.ts'

const DAY_MS = 86_400_000
/** When more go at once, counting the uses of the rest anew costs less than opening all of these a second time. */
const FEW = 5
const KEPT_BEFORE_GAP = 10

export interface Cleanup {
  snapshots: number
  objects: number
  /** What was held back, and why. */
  skipped: string[]
}

export async function prune(
  store: PinningStore,
  keepDays: number,
  now: number,
  signal?: AbortSignal,
): Promise<Cleanup> {
  const result: Cleanup = { snapshots: 0, objects: 0, skipped: [] }
  const reason = (error: unknown) =>
    error instanceof BackupError ? error.message : "The backup folder couldn't be read."
  let retired: RetiredSnapshot[] = []
  try {
    retired = await retireSnapshots(store, keepDays * DAY_MS, now, signal)
    result.snapshots = retired.length
  } catch (error) {
    result.skipped.push(`Old backups were kept: ${reason(error)}`)
  }
  try {
    const snapshots = await snapshotCandidatesForGC(store.root)
    const needed = await (await PieceUses.read(store)).neededBy(snapshots, retired, signal)
    for await (const piece of unreferencedPieces(store, needed, now)) {
      signal?.throwIfAborted()
      await rm(piece, { force: true })
      result.objects++
    }
  } catch (error) {
    result.skipped.push(`Unused pieces were kept: ${reason(error)}`)
  }
  return result
}

/** Of one companion. */
interface Retirement {
  folder: string
  due: ListedSnapshot[]
  /** Those for whose sake the others may go. */
  kept: string[]
}

/** Looks for what may go while others work, and takes the lock only to remove it. */
async function retireSnapshots(
  store: PinningStore,
  keepMs: number,
  now: number,
  signal?: AbortSignal,
): Promise<RetiredSnapshot[]> {
  const companions = join(store.root, 'companions')
  const retirements: Retirement[] = []
  for (const folder of namesIn(companions)) {
    const snapshots = await store.listSnapshotsIn(join(companions, folder, 'snapshots'), now)
    const old = olderThan(keepMs, snapshots, now)
    retirements.push({ folder, ...(await dispensable(store, snapshots, old, signal)) })
  }
  const all = retirements.flatMap(({ due }) => due)
  if (all.length === 0) return []
  const entries = new Map<string, SnapshotEntry[]>()
  for (const { file } of all.length > FEW ? [] : all) {
    entries.set(file, (await store.openSnapshotPatiently(file)).entries)
  }
  return store.withPinLock(() => {
    const pinned = new Set(store.pins().map(pin => `${companionFolderName(pin.agentId)}/${pin.snapshotId}`))
    const retired: RetiredSnapshot[] = []
    for (const { folder, due, kept } of retirements) {
      if (!kept.every(file => isUnmarked(store, file) && existsSync(file))) continue
      for (const { file } of due.filter(({ header }) => !pinned.has(`${folder}/${header.id}`))) {
        retired.push({ file, stamp: stampOf(file), entries: entries.get(file) })
        rmSync(file)
        rmSync(store.failedCheckPath(file), { force: true })
      }
    }
    return retired
  })
}

/**
 * All but the newest whose time has passed. Where no backup was made for much longer than the time to keep, the clock may
 * have been wrong: some of what lies before the gap stays until the backups behind it cover that time.
 */
function olderThan(keepMs: number, snapshots: ListedSnapshot[], now: number): ListedSnapshot[] {
  const times = snapshots.map(({ header }) => Date.parse(header.at))
  const gap = times.findLastIndex(
    (at, index) => times[index + 1]! - at > keepMs + 7 * DAY_MS && now - times[index + 1]! < keepMs,
  )
  const isHeldBack = (index: number) => index <= gap && index > gap - KEPT_BEFORE_GAP
  return snapshots.slice(0, -1).filter((_, index) => times[index]! < now - keepMs && !isHeldBack(index))
}

const isUnmarked = (store: PinningStore, file: string) => !existsSync(store.failedCheckPath(file))

/**
 * Those of `old` that may go. What doesn't open stays, and so do the newest good snapshot and the newest good one with
 * native state, the last from which chats can be restored. No more are opened than it takes to tell.
 */
async function dispensable(store: PinningStore, all: ListedSnapshot[], old: ListedSnapshot[], signal?: AbortSignal) {
  const known = new Map<string, State>()
  const stateOf = async ({ file }: ListedSnapshot) => {
    if (!known.has(file)) {
      signal?.throwIfAborted()
      known.set(file, await stateAt(store, file))
    }
    return known.get(file)!
  }
  const newestFirst = all.filter(({ file }) => isUnmarked(store, file)).reverse()
  const newestOf = async (...states: State[]) => {
    for (const snapshot of newestFirst) if (states.includes(await stateOf(snapshot))) return snapshot
    return undefined
  }

  const newestGood = old.length > 0 ? await newestOf('plain', 'native') : undefined
  let newestNative: ListedSnapshot | undefined
  const due: ListedSnapshot[] = []
  for (const snapshot of old) {
    const state = await stateOf(snapshot)
    if (state === 'native') newestNative ??= await newestOf('native')
    if (state !== 'closed' && snapshot !== newestGood && snapshot !== newestNative) due.push(snapshot)
  }
  return { due, kept: [newestGood, newestNative].flatMap(snapshot => snapshot?.file ?? []) }
}

type State = 'closed' | 'plain' | 'native'

async function stateAt(store: PinningStore, file: string): Promise<State> {
  try {
    const { entries } = await store.openSnapshotPatiently(file)
    return entries.some(({ path }) => path === NATIVE_MANIFEST) ? 'native' : 'plain'
  } catch {
    return 'closed'
  }
}

const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false })

/** Changes whenever the file does. */
function stampOf(file: string): string | null {
  const status = statusOf(file)
  return status?.isFile() ? `${status.size} ${status.mtimeMs}` : null
}

/** Every snapshot file of the folder. Fails where one could hide behind a link. */
async function snapshotCandidatesForGC(root: string): Promise<SnapshotStamps> {
  const assertFolder = (status: Stats) => {
    if (!status.isDirectory()) throw new BackupError('An unsafe backup directory prevents cleanup.')
  }
  const namesInRealFolder = (path: string) => {
    const status = statusOf(path)
    if (status) assertFolder(status)
    return status ? readdirSync(path) : []
  }
  const snapshots: SnapshotStamps = new Map()
  const companions = join(root, 'companions')
  for (const name of namesInRealFolder(companions)) {
    const status = statusOf(join(companions, name))
    if (!status) throw new BackupError('A backup directory disappeared during cleanup.')
    if (isOsJunkFile(name) && status.isFile()) continue
    assertFolder(status)
    const folder = join(companions, name, 'snapshots')
    for (const file of namesInRealFolder(folder).filter(isSnapshotFileName)) {
      await breathe()
      const stamp = stampOf(join(folder, file))
      if (!stamp) throw new BackupError('An unsafe snapshot prevents cleanup.')
      snapshots.set(join(folder, file), stamp)
    }
  }
  return snapshots
}

/** A piece of the last day may belong to a backup that another computer is still making. */
async function* unreferencedPieces({ root }: PinningStore, needed: Set<string>, now: number): AsyncGenerator<string> {
  const unlessGone = (error: unknown) => {
    if (!isMissing(error)) throw error
  }
  const entriesOf = async (folder: string) => (await readdir(folder, { withFileTypes: true }).catch(unlessGone)) ?? []
  for (const folder of await entriesOf(join(root, 'objects'))) {
    if (!folder.isDirectory()) continue
    for (const file of await entriesOf(join(root, 'objects', folder.name))) {
      if (!file.isFile() || !isHash(file.name) || needed.has(file.name)) continue
      const path = join(root, 'objects', folder.name, file.name)
      const status = await lstat(path).catch(unlessGone)
      if (status && now - status.mtimeMs >= DAY_MS) yield path
    }
  }
}
