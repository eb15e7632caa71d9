// The limits within which a snapshot's record is believed, be it in the backup folder or in a recovery capsule.

import { isRecord } from '../../../ground/is-record.ts'
import { isHash } from '../../backup/digests.ts'
import { isCount, isFilledText } from '../../backup/values.ts'

const MIB = 1024 * 1024

/**
 * Sizes are in bytes. manifestBytes plays no part in the walk below, which gets the record already
 * parsed; that walk applies entries, objectBytes and a total.
 */
export const RESTORE_LIMITS = { entries: 100_000, manifestBytes: 32 * MIB, objectBytes: 1024 * MIB }
export const RECOVERY_CAPSULE_LIMITS = { ...RESTORE_LIMITS, objectBytes: 256 * MIB, totalBytes: 512 * MIB }

/**
 * With an infinite total only the number of entries and the size of each piece can stop a
 * snapshot. The map of sizes is dropped, so the caller learns just that nothing was thrown.
 */
export function restoreInventory(snapshot: unknown): void {
  inventory(snapshot, 'snapshot', { ...RESTORE_LIMITS, totalBytes: Number.POSITIVE_INFINITY })
}

/** The size of each distinct piece, in the order in which the record first names them. */
export const capsuleInventory = (manifest: unknown) => inventory(manifest, 'recovery capsule', RECOVERY_CAPSULE_LIMITS)

function inventory(record: unknown, subject: string, limits: typeof RECOVERY_CAPSULE_LIMITS): Map<string, number> {
  const exceeded = (limit: string) =>
    new Error(`${subject[0]!.toUpperCase()}${subject.slice(1)} ${limit} limit exceeded`)
  // Anything that isn't a record becomes an empty one, so its fields are undefined and it fails
  // with the same "Invalid … manifest" error.
  const { id, agentId, entries, omissions } = isRecord(record) ? record : ({} as Record<string, unknown>)
  const hasNotes = Array.isArray(omissions) && omissions.every(note => typeof note === 'string')
  if (typeof id !== 'string' || typeof agentId !== 'string' || !Array.isArray(entries) || !hasNotes) {
    throw new Error(`Invalid ${subject} manifest`)
  }
  if (entries.length > limits.entries) throw exceeded('entry')

  const paths = new Set<string>()
  const sizes = new Map<string, number>()
  let total = 0
  for (const entry of entries) {
    const { path, kind, hash, size } = isRecord(entry) ? entry : ({} as Record<string, unknown>)
    if (!isFilledText(path) || paths.has(path) || typeof kind !== 'string' || !isHash(hash) || !isCount(size)) {
      throw new Error(`Invalid ${subject} entry`)
    }
    paths.add(path)
    // The comparison is strict: a piece of exactly the limit passes, one byte more fails.
    if (size > limits.objectBytes) throw exceeded('object size')
    const known = sizes.get(hash)
    if (known !== undefined && known !== size) throw new Error(`Conflicting ${subject} object sizes`)
    // A piece that several paths share counts once. In a capsule, two paths with the same hash of
    // 200 MiB add 200 to the total; three different pieces of 200 MiB make 600 and fail at the
    // third, over 512.
    if (known === undefined) total += size
    if (total > limits.totalBytes) throw exceeded('total size')
    sizes.set(hash, size)
  }
  return sizes
}
