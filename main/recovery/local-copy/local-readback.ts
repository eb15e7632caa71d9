// Reads a finished copy back from this computer's disk, so that one which has changed in any way is never taken for the
// one that was verified. It changes nothing in the copy.
import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { lstat, readdir } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import type { ReadbackArtifact } from '../../../bridge/records/recovery.ts'
import { byCodeUnits, objectHash } from '../../backup/digests.ts'
import { captureNativeState } from '../../backup/native/capture-native-state.ts'
import { NATIVE_RUNTIME_VERSION } from '../../backup/native/native-archive.ts'
import { isSafeRestorePath } from '../../backup/safe-paths.ts'
import { localStoreDir } from '../../memory/memory-folder.ts'
import { breathe, SLICE_BYTES } from '../../system/breathe.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { passingWork } from '../passing-work.ts'
import type { RecoveryReadback } from '../readback.ts'
import { gitEvidence } from './git-evidence.ts'
import { MAX_FILE_BYTES, safeRead, withPlainFile } from './plain-file.ts'
import { directory, isCopyId, recordsFolderOf } from './real-folders.ts'

/**
 * Each of these may be absent. One that isn't there is left out of the list, so its coming or
 * going changes the fingerprint as much as an edit would.
 */
const RECOVERY_PROVENANCE = ['message-mappings.jsonl', 'cloud-placements.jsonl', 'conversion-report.json']
/**
 * 4 GiB, four times what add() lets through, because these records are hashed slice by slice and
 * never held whole.
 */
const MAX_PROVENANCE_BYTES = 4 * 1024 ** 3
/**
 * Counted over memory, repositories, native files and records together.
 */
const MAX_ARTIFACTS = 100_000

interface ReadbackOptions {
  agentId: string
  runtimeHome: string
  storageDir?: string
  /** Fails while the copy may be changing. */
  assertQuiescent?: (() => Promise<void>) | undefined
}

/**
 * Gathers path, hash and size of everything that belongs to the copy, then digests the sorted list
 * into one fingerprint. Paths of memory files and records are given without the runtime home, so
 * where that folder lies doesn't enter their entries.
 */
export async function readLocalRecoveryCopy(options: ReadbackOptions): Promise<RecoveryReadback> {
  const { agentId, runtimeHome, assertQuiescent = async () => {} } = options
  const { signal } = passingWork
  // Both values become parts of paths below, so they are checked before the first join. The split
  // finds ".." only as a whole name: "/a/../b" is refused, "/a..b" is not.
  if (!isCopyId(agentId) || !isAbsolute(runtimeHome) || runtimeHome.split(/[/\\]/).includes('..')) {
    throw new Error('Invalid local recovery location')
  }
  const storageDir = options.storageDir ?? localStoreDir(runtimeHome)
  const artifacts: ReadbackArtifact[] = []

  // The count is checked before the push, so the list can reach 100,000 entries but not pass it.
  function add(path: string, hash: string, size: number): void {
    if (size > MAX_FILE_BYTES || artifacts.length >= MAX_ARTIFACTS) throw new Error('Recovery readback exceeds limit')
    artifacts.push({ path, hash, size })
  }
  const addBytes = async (path: string, bytes: Buffer) => add(path, await objectHash(bytes), bytes.length)

  /** `folder` is relative to the store. */
  async function walk(folder: string): Promise<void> {
    // directory() refuses a link anywhere on the way before the folder is listed.
    for (const name of (await readdir(directory(join(storageDir, folder)))).sort()) {
      await breathe()
      signal.throwIfAborted()
      if (!isSafeRestorePath(name)) throw new Error('Unsafe recovery readback path')
      // The repository that the runtime made for the new companion, which the restore has set aside.
      if (name.startsWith('recovery-bootstrap-git-')) continue
      const path = join(storageDir, folder, name)
      // A repository isn't walked file by file: its evidence stands in the list as a single entry.
      if (name === '.git') {
        await addBytes(`${folder}/.git-state.json`, await gitEvidence(path))
        continue
      }
      // lstat tells of the link itself, where stat would follow it out of the copy. Whatever is
      // neither link nor folder goes to safeRead, which refuses pipes and files with a second
      // name.
      const status = await lstat(path)
      if (status.isSymbolicLink()) throw new Error('Unsafe recovery readback path')
      if (status.isDirectory()) await walk(`${folder}/${name}`)
      else await addBytes(`${folder}/${name}`, await safeRead(path))
    }
  }

  // Must pass before the first read. captureNativeState is handed the same check for its own part.
  await assertQuiescent()
  await walk(`memfs/${agentId}/memory`)
  const repositories = `memfs/${agentId}/recovered-repositories`
  if (existsSync(join(storageDir, repositories))) await walk(repositories)

  const runtimeVersion = NATIVE_RUNTIME_VERSION
  const native = await captureNativeState({ storageDir, agentId, runtimeVersion, assertQuiescent, signal })
  for (const { path, sha256, size } of native.files) add(path, sha256, size)

  for (const name of RECOVERY_PROVENANCE) {
    const path = join(recordsFolderOf(runtimeHome, agentId), name)
    if (!existsSync(path)) continue
    const { hash, size, isWhole } = await measureRecord(path)
    // Pushed directly, because add() would refuse a record above 1 GiB. The limit on entries is
    // therefore repeated here.
    if (!isWhole || artifacts.length >= MAX_ARTIFACTS)
      throw new Error('Recovery readback file changed while it was read')
    artifacts.push({ path: `tallowmere-recovery/${agentId}/${name}`, hash, size })
  }

  // The sort works in place, so the artifacts returned stand in the very order that was digested.
  // Without a fixed order, the same files could give two fingerprints.
  const fingerprint = jsonDigest(artifacts.sort((a, b) => byCodeUnits(a.path, b.path)))
  return { fingerprint, dataMark: fingerprint, artifacts }
}

/** A record may be too large to be held. */
function measureRecord(path: string) {
  return withPlainFile(path, MAX_PROVENANCE_BYTES, async (file, statedSize) => {
    const hash = createHash('sha256')
    const buffer = Buffer.allocUnsafe(SLICE_BYTES)
    let size = 0
    for (;;) {
      // Reads at an explicit offset, which is the number of bytes hashed so far.
      const { bytesRead } = await file.read(buffer, 0, buffer.length, size)
      // Zero bytes means the end. A file stated as 10 bytes that grew to 12 during the reading
      // ends with size 12, and isWhole is false.
      if (bytesRead === 0) return { hash: hash.digest('hex'), size, isWhole: size === statedSize }
      // Only the part just filled is hashed: the buffer starts uninitialised, and later holds
      // leftovers of the slice before.
      hash.update(buffer.subarray(0, bytesRead))
      size += bytesRead
    }
  })
}
