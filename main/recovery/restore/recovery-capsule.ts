// A capsule is the portable view of one snapshot inside a copy's memory: the copy's own evidence of where it came from,
// for when the backup folder can't supply the snapshot. Capsules are only ever read.
import { parseJson } from '../../../ground/parse-json.ts'
import { isHash, objectHash } from '../../backup/digests.ts'
import type { Snapshot } from '../../backup/store/snapshot-format.ts'
import { RECOVERY_CAPSULE_ROOT } from './reserved-paths.ts'
import { capsuleInventory, RECOVERY_CAPSULE_LIMITS } from './snapshot-inventory.ts'

/** `read` takes a path inside the copy's memory folder. */
export async function readRecoveryCapsule(
  read: (path: string) => Promise<Uint8Array>,
  expected: { snapshotIdentity: string; sourceAgentId: string },
): Promise<{ snapshot: Snapshot; objects: Map<string, Uint8Array> }> {
  if (!isHash(expected.snapshotIdentity)) throw new Error('Invalid expected capsule identity')
  const record = await read(`${RECOVERY_CAPSULE_ROOT}/snapshot.json`)
  if (!(record instanceof Uint8Array) || record.length > RECOVERY_CAPSULE_LIMITS.manifestBytes) {
    throw new Error('Recovery capsule manifest size limit exceeded')
  }
  if ((await objectHash(record)) !== expected.snapshotIdentity) {
    throw new Error('Recovery capsule manifest identity mismatch')
  }
  const snapshot = parseJson(Buffer.from(record).toString()) as Snapshot
  const sizes = capsuleInventory(snapshot)
  if (snapshot.agentId !== expected.sourceAgentId) throw new Error('Recovery capsule source identity mismatch')

  const objects = new Map<string, Uint8Array>()
  for (const [hash, size] of sizes) {
    const bytes = await read(`${RECOVERY_CAPSULE_ROOT}/objects/${hash}.bin`)
    if (!(bytes instanceof Uint8Array) || bytes.length !== size || (await objectHash(bytes)) !== hash) {
      throw new Error(`Recovery capsule object integrity failure: ${hash}`)
    }
    objects.set(hash, bytes)
  }
  return { snapshot, objects }
}
