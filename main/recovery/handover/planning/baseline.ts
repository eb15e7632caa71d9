// The snapshot that a copy was restored from: out of the backup folder, or else out of the capsule in the copy's memory.
import { constants, existsSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname, isAbsolute, join } from 'node:path'
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { canonicalSnapshotView } from '../../../backup/store/portable-view.ts'
import { localStoreDir } from '../../../memory/memory-folder.ts'
import { jsonDigest } from '../../../system/sha256.ts'
import { directory, isCopyId } from '../../local-copy/real-folders.ts'
import { passingWork } from '../../passing-work.ts'
import { readRecoveryCapsule } from '../../restore/recovery-capsule.ts'
import { RECOVERY_CAPSULE_LIMITS } from '../../restore/snapshot-inventory.ts'
import type { LiveSystem } from '../live-system.ts'
import type { SnapshotView } from '../whole-fields.ts'

const BACKUP_FOLDER_NEEDED =
  'Handover needs the backup this copy was restored from. Choose that backup folder in Settings, Backups, then try again. Nothing was changed.'
const BACKUP_DAMAGED =
  "The backup this copy was restored from didn't pass its check, so handover can't compare against it. Nothing was changed."

const CAPSULE_RECORD = 'recovery-capsule/snapshot.json'
const CAPSULE_OBJECT = /^recovery-capsule\/objects\/[0-9a-f]{64}\.bin$/

const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants

/**
 * The backup folder goes first. Its attempt yields either a view or a message for the person, and
 * whatever it throws becomes the message about choosing a folder. That message is thrown only when
 * the capsule attempt returns null; an error from the capsule itself goes straight to the caller.
 */
export async function baseline(system: LiveSystem, receipt: RecoveryReceipt): Promise<SnapshotView> {
  const { signal } = passingWork
  const stored = await fromBackupFolder(system, receipt, signal).catch(() => BACKUP_FOLDER_NEEDED)
  if (typeof stored !== 'string') return stored
  // The catch above swallows a cancellation too, so without this line a quit during the folder's
  // check would go on to read the capsule.
  signal.throwIfAborted()
  const capsule = await fromCapsule(system, receipt)
  if (!capsule) throw new Error(stored)
  return capsule
}

/** The snapshot, or what to tell the person. */
async function fromBackupFolder({ backupFolder }: LiveSystem, receipt: RecoveryReceipt, signal: AbortSignal) {
  const { source, snapshotId } = receipt
  const store = backupFolder.openStore()
  if (store.storeId !== receipt.storeId) return BACKUP_FOLDER_NEEDED
  const stored = store.readSnapshot(source.agentId, snapshotId)
  // First: of a damaged snapshot there is no view, and its owner would be sent to look for another folder.
  if (!(await store.verify(source.agentId, snapshotId, { signal })).ok) return BACKUP_DAMAGED
  const { snapshot, readObject } = await canonicalSnapshotView(store, stored, { signal })
  // The id only finds the snapshot. The digest of its canonical form must also equal the one in
  // the receipt, or other content under the same id would serve as the comparison.
  return jsonDigest(snapshot) === receipt.snapshotIdentity ? { entries: snapshot.entries, readObject } : BACKUP_DAMAGED
}

/**
 * Null means there is no capsule to use here: another backend, another connection or no snapshot
 * record. A capsule that is there but doesn't match the receipt throws instead.
 */
async function fromCapsule({ live, program }: LiveSystem, receipt: RecoveryReceipt): Promise<SnapshotView | null> {
  const { source, target, snapshotIdentity } = receipt
  const { settings } = live
  if (settings.getConnectionConfig().backend !== 'local' || target.connection !== settings.connectionKey()) return null
  const home = program.effectiveRuntimeHome()
  // The agent id becomes a folder name below, and `join` would quietly resolve a `..`, turning
  // `/a/../b` into `/b`. So both are checked before the path is built.
  if (!isCopyId(target.agentId) || !isAbsolute(home) || home.split(/[/\\]/).includes('..')) {
    throw new Error('Invalid local recovery location')
  }
  const memory = join(localStoreDir(home), 'memfs', target.agentId, 'memory')
  if (!existsSync(join(memory, CAPSULE_RECORD))) return null
  const expected = { snapshotIdentity, sourceAgentId: source.agentId }
  const { snapshot, objects } = await readRecoveryCapsule(path => readCapsuleFile(memory, path), expected)
  if (snapshot.id !== receipt.snapshotId) throw new Error('Recovery capsule snapshot identity mismatch')
  return {
    entries: snapshot.entries,
    async readObject(hash) {
      const bytes = objects.get(hash)
      if (!bytes) throw new Error('Recovery capsule object missing')
      // This shares the memory of `bytes`. Offset and length are needed because the array may
      // cover only part of its underlying buffer.
      return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)
    },
  }
}

/** The companion can write into its memory: so no link is followed, and a pipe isn't waited for. */
async function readCapsuleFile(memory: string, relative: string): Promise<Buffer> {
  if (relative !== CAPSULE_RECORD && !CAPSULE_OBJECT.test(relative)) throw new Error('Unsafe recovery capsule path')
  const path = join(memory, relative)
  try {
    // `O_NOFOLLOW` looks only at the last part of a path, so the folder above gets a check of its
    // own.
    directory(dirname(path))
  } catch (cause) {
    throw new Error('Unsafe recovery capsule directory', { cause })
  }
  const limit = RECOVERY_CAPSULE_LIMITS[relative === CAPSULE_RECORD ? 'manifestBytes' : 'objectBytes']
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const status = await file.stat()
    // The status comes from the open handle, so it describes the very file that is read below. A
    // link count above one means that the same file also has another name.
    if (!status.isFile() || status.nlink !== 1 || status.size > limit) {
      throw new Error('Unsafe recovery capsule file or size limit exceeded')
    }
    // One byte more, to notice a file that grows.
    const bytes = Buffer.alloc(status.size + 1)
    let filled = 0
    // One read may return less than was asked for. With a size of 100 the buffer has 101 bytes: an
    // unchanged file stops at 100, a grown one fills 101 and a shortened one stops below 100. The
    // last two are refused.
    while (filled < bytes.length) {
      const { bytesRead } = await file.read(bytes, filled, bytes.length - filled, filled)
      if (bytesRead === 0) break
      filled += bytesRead
    }
    if (filled !== status.size || (await file.stat()).size !== status.size) {
      throw new Error('Recovery capsule file changed during read')
    }
    return bytes.subarray(0, filled)
  } finally {
    await file.close()
  }
}
