// Retires old snapshots, then removes the pieces that none names any more. In doubt, everything stays.
import { existsSync, lstatSync, readdirSync, rmSync, type Stats } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { breathe } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { isHash } from '../digests.ts'
import { isOsJunkFile } from '../os-junk.ts'
import { namesIn } from './folder-files.ts'
import type { PinningStore } from './pins.ts'
import { companionFolderName, isSnapshotFileName, NATIVE_MANIFEST, type Snapshot } from './snapshot-format.ts'
import type { ListedSnapshot } from './snapshot-store.ts'

const DAY_MS = 86_400_000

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
  try {
    result.snapshots = store.withPinLock(() => retireSnapshots(store, now - keepDays * DAY_MS))
  } catch (error) {
    result.skipped.push(`Old backups were kept: ${reason(error)}`)
  }
  try {
    const needed = await neededPieces(store, signal)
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

function retireSnapshots(store: PinningStore, cutoff: number): number {
  const pinned = new Set(store.pins().map(pin => `${companionFolderName(pin.agentId)}/${pin.snapshotId}`))
  const companions = join(store.root, 'companions')
  let retired = 0
  for (const name of namesIn(companions)) {
    const snapshots = store.listSnapshotsIn(join(companions, name, 'snapshots'))
    const isDue = ({ header }: ListedSnapshot) => Date.parse(header.at) < cutoff && !pinned.has(`${name}/${header.id}`)
    for (const { file } of dispensable(store, snapshots, snapshots.slice(0, -1).filter(isDue))) {
      rmSync(file)
      rmSync(store.failedCheckPath(file), { force: true })
      retired++
    }
  }
  return retired
}

/**
 * Those of `due` that may go. What doesn't open stays, and so do the newest good snapshot and the newest good one with
 * native state, the last from which chats can be restored. No more are opened than it takes to tell.
 */
function dispensable(store: PinningStore, all: ListedSnapshot[], due: ListedSnapshot[]): ListedSnapshot[] {
  if (due.length === 0) return []
  const known = new Map<string, 'closed' | 'plain' | 'native'>()
  const stateOf = ({ file }: ListedSnapshot) => {
    if (!known.has(file)) {
      const entries = openIfPossible(store, file)?.entries
      if (!entries) known.set(file, 'closed')
      else known.set(file, entries.some(({ path }) => path === NATIVE_MANIFEST) ? 'native' : 'plain')
    }
    return known.get(file)
  }
  const unmarked = all.filter(({ file }) => !existsSync(store.failedCheckPath(file)))
  const newestGood = unmarked.findLast(snapshot => stateOf(snapshot) !== 'closed')
  const isNewestNative = (snapshot: ListedSnapshot) =>
    stateOf(snapshot) === 'native' && snapshot === unmarked.findLast(other => stateOf(other) === 'native')
  return due.filter(snapshot => snapshot !== newestGood && stateOf(snapshot) !== 'closed' && !isNewestNative(snapshot))
}

function openIfPossible(store: PinningStore, file: string): Snapshot | null {
  try {
    return store.openSnapshotFile(file)
  } catch {
    return null
  }
}

/** Every snapshot file of the folder. Fails where one could hide behind a link. */
function snapshotCandidatesForGC(root: string): string[] {
  const statusOf = (path: string) => lstatSync(path, { throwIfNoEntry: false })
  const assertFolder = (status: Stats) => {
    if (!status.isDirectory()) throw new BackupError('An unsafe backup directory prevents cleanup.')
  }
  const namesInRealFolder = (path: string) => {
    const status = statusOf(path)
    if (status) assertFolder(status)
    return status ? readdirSync(path) : []
  }
  const companions = join(root, 'companions')
  return namesInRealFolder(companions).flatMap(name => {
    const status = statusOf(join(companions, name))
    if (!status) throw new BackupError('A backup directory disappeared during cleanup.')
    if (isOsJunkFile(name) && status.isFile()) return []
    assertFolder(status)
    const folder = join(companions, name, 'snapshots')
    const files = namesInRealFolder(folder)
      .filter(isSnapshotFileName)
      .map(file => join(folder, file))
    if (!files.every(file => statusOf(file)?.isFile())) throw new BackupError('An unsafe snapshot prevents cleanup.')
    return files
  })
}

async function neededPieces(store: PinningStore, signal?: AbortSignal): Promise<Set<string>> {
  const needed = new Set<string>()
  // Most snapshots name the same chunks: each is read once.
  const chunks = new Map<string, Snapshot['entries'][number]>()
  for (const file of snapshotCandidatesForGC(store.root)) {
    await breathe()
    signal?.throwIfAborted()
    const snapshot = openIfPossible(store, file)
    if (!snapshot) {
      throw new BackupError(
        "One of the backups in the folder can't be opened, so it isn't known which pieces are still needed.",
      )
    }
    for (const entry of snapshot.entries) {
      needed.add(entry.hash)
      if (entry.kind === 'conversation') chunks.set(entry.hash, entry)
    }
  }
  for (const chunk of chunks.values()) {
    signal?.throwIfAborted()
    const pictures = await store.referencesOf(chunk).catch(() => {
      throw new BackupError(
        "One of the backups in the folder has a chat that can't be read, so it isn't known which pictures are still needed.",
      )
    })
    for (const picture of pictures) needed.add(picture)
  }
  return needed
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
