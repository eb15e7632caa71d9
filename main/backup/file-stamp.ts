import type { BigIntStats } from 'node:fs'

/** A file could change once more within its system's smallest step of time. */
const SETTLED_MS = 2000

/**
 * Tells without reading a file that it's still the same: also one that was put back as it had been, or that lies in
 * another folder's place, has another inode or time of change. Null for one that has changed so lately that the next
 * change might show in nothing.
 */
export function stampOf({ dev, ino, size, mtimeMs, mtimeNs, ctimeMs, ctimeNs }: BigIntStats): string | null {
  const changedAt = Number(mtimeMs > ctimeMs ? mtimeMs : ctimeMs)
  return Date.now() - changedAt < SETTLED_MS ? null : [dev, ino, size, mtimeNs, ctimeNs].join(' ')
}
