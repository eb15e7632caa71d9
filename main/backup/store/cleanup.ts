// Retires old snapshots, then removes the pieces that none names any more. In doubt, everything stays.
import { existsSync, lstatSync, readdirSync, rmSync, type Stats } from 'node:fs'
import { readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { isOsJunkFile } from '../../../ground/files/os-junk.ts'
import { breathe } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { isHash } from '../digests.ts'
import { namesIn } from './folder-files.ts'
import { readLines, writeLines } from './kept-lines.ts'
import { PieceUses, type RetiredSnapshot, type SnapshotStamps } from './piece-uses.ts'
import type { PinningStore } from './pins.ts'
import { companionFolderName, isSnapshotFileName, NATIVE_MANIFEST, type SnapshotEntry } from './snapshot-format.ts'
import type { ListedSnapshot } from './snapshot-store.ts'

const DAY_MS = 86_400_000
/**
 * In a synchronised folder, what another computer has changed arrives in any order, perhaps over days and with a laptop
 * closed in between. A piece that no snapshot names any more, or not yet, waits so long for one.
 */
const ARRIVAL_MS = 7 * DAY_MS
const LOOSE_HEADING = 'tallowmere-loose-pieces 1'
/** Stands among the loose pieces with the time of the last cleanup. */
const CLEANED_UP = 'cleaned-up'
/** When more go at once, counting the uses of the rest anew costs less than opening all of these a second time. */
const FEW = 5
const KEPT_BEFORE_GAP = 10

export interface Cleanup {
  snapshots: number
  objects: number
  /** What was held back, and why. */
  skipped: string[]
}

export interface CleanupOptions {
  signal?: AbortSignal
  /** Those that this computer backs up. Of others it doesn't know how long their backups are wanted. */
  companions?: string[]
  /** Pieces of a backup that was given up: they needn't wait for it. */
  abandoned?: Set<string>
}

export async function prune(
  store: PinningStore,
  keepDays: number,
  now: number,
  { signal, companions, abandoned }: CleanupOptions = {},
): Promise<Cleanup> {
  const result: Cleanup = { snapshots: 0, objects: 0, skipped: [] }
  const reason = (error: unknown) =>
    error instanceof BackupError ? error.message : "The backup folder couldn't be read."
  let retired: RetiredSnapshot[] = []
  /** The pieces of every snapshot that was opened, the old ones included: what nobody needs of them goes at once. */
  const opened = new Set<string>()
  try {
    const folders = companions?.map(companionFolderName) ?? namesIn(join(store.root, 'companions'))
    retired = await retireSnapshots(store, [...new Set(folders)], keepDays * DAY_MS, now, opened, signal)
    result.snapshots = retired.length
  } catch (error) {
    result.skipped.push(`Old backups were kept: ${reason(error)}`)
  }
  try {
    const snapshots = await snapshotCandidatesForGC(store.root)
    const needed = await (await PieceUses.read(store)).neededBy(snapshots, retired, signal)
    for await (const piece of dispensablePieces(store, needed, { opened, abandoned, keepDays }, now)) {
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

/**
 * Looks for what may go while others work, and takes the lock only to remove it. The pieces of all that it opens are added
 * to `pieces`.
 */
async function retireSnapshots(
  store: PinningStore,
  folders: string[],
  keepMs: number,
  now: number,
  pieces: Set<string>,
  signal?: AbortSignal,
): Promise<RetiredSnapshot[]> {
  const retirements: Retirement[] = []
  for (const folder of folders) {
    const snapshots = await store.listSnapshotsIn(join(store.root, 'companions', folder, 'snapshots'), now)
    const old = olderThan(keepMs, snapshots, now)
    retirements.push({ folder, ...(await dispensable(store, snapshots, old, pieces, signal)) })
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
 * native state, the last from which chats can be restored. One that lacks pieces is none while another has all: they may
 * never come, when the computer that was sending them is lost. No more are opened than it takes to tell.
 */
async function dispensable(
  store: PinningStore,
  all: ListedSnapshot[],
  old: ListedSnapshot[],
  pieces: Set<string>,
  signal?: AbortSignal,
) {
  const known = new Map<string, Contents | null>()
  const contentsOf = async ({ file }: ListedSnapshot) => {
    if (!known.has(file)) {
      signal?.throwIfAborted()
      known.set(file, await contentsAt(store, file, pieces))
    }
    return known.get(file)!
  }
  const newestFirst = all.filter(({ file }) => isUnmarked(store, file)).reverse()
  async function newestGoodOne(withChats: boolean): Promise<ListedSnapshot | undefined> {
    let incomplete: ListedSnapshot | undefined
    for (const snapshot of newestFirst) {
      const contents = await contentsOf(snapshot)
      if (!contents || (withChats && !contents.hasChats)) continue
      if (contents.isWhole) return snapshot
      incomplete ??= snapshot
    }
    return incomplete
  }

  const newestGood = old.length > 0 ? await newestGoodOne(false) : undefined
  let newestWithChats: ListedSnapshot | undefined
  const due: ListedSnapshot[] = []
  for (const snapshot of old) {
    const contents = await contentsOf(snapshot)
    if (contents?.hasChats) newestWithChats ??= await newestGoodOne(true)
    if (contents && snapshot !== newestGood && snapshot !== newestWithChats) due.push(snapshot)
  }
  return { due, kept: [newestGood, newestWithChats].flatMap(snapshot => snapshot?.file ?? []) }
}

interface Contents {
  hasChats: boolean
  isWhole: boolean
}

/** Null for one that doesn't open. */
async function contentsAt(store: PinningStore, file: string, pieces: Set<string>): Promise<Contents | null> {
  try {
    const { entries } = await store.openSnapshotPatiently(file)
    let isWhole = true
    for (const { hash } of entries) {
      const pause = breathe()
      if (pause) await pause
      pieces.add(hash)
      isWhole &&= store.hasObject(hash)
    }
    return { hasChats: entries.some(({ path }) => path === NATIVE_MANIFEST), isWhole }
  } catch {
    return null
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

/**
 * Of the pieces that nobody needs, those that a cleanup has met so long ago. Those of a backup that was given up go at once,
 * and so do those of old snapshots, unless this computer was away for as long as backups are kept: another one may have
 * backed up the same companion all that time.
 */
async function* dispensablePieces(
  { root, usesFile }: PinningStore,
  needed: Set<string>,
  { opened, abandoned, keepDays }: { opened: Set<string>; abandoned: Set<string> | undefined; keepDays: number },
  now: number,
): AsyncGenerator<string> {
  const looseFile = usesFile && `${usesFile}.loose`
  let before = new Map<string, number>()
  const take = ([name, since]: [string, number]) => before.set(name, since)
  if (looseFile && !(await readLines(looseFile, LOOSE_HEADING, take))) before = new Map()
  const wasAway = looseFile && now - (before.get(CLEANED_UP) ?? 0) > Math.max(keepDays, 2) * DAY_MS
  const loose: [string, number][] = [[CLEANED_UP, now]]
  for await (const [name, path] of piecesIn(root)) {
    if (needed.has(name)) continue
    const since = Math.min(before.get(name) ?? now, now)
    const isOwn = abandoned?.has(name) || (opened.has(name) && !wasAway)
    if (isOwn || now - since >= ARRIVAL_MS) yield path
    else loose.push([name, since])
  }
  if (looseFile) await writeLines(looseFile, LOOSE_HEADING, loose)
}

async function* piecesIn(root: string): AsyncGenerator<[name: string, path: string]> {
  const entriesOf = (folder: string) =>
    readdir(folder, { withFileTypes: true }).catch(error => {
      if (isMissing(error)) return []
      throw error
    })
  for (const folder of await entriesOf(join(root, 'objects'))) {
    if (!folder.isDirectory()) continue
    for (const file of await entriesOf(join(root, 'objects', folder.name))) {
      if (file.isFile() && isHash(file.name)) yield [file.name, join(root, 'objects', folder.name, file.name)]
    }
  }
}
