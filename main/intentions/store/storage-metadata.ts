// What can be said of the database's files when it doesn't open, without naming them.
import { lstatSync, type Stats, statfsSync } from 'node:fs'
import { dirname } from 'node:path'
import { errorCode } from '../../../ground/error-code.ts'

/**
 * Describes the database file, its three companion files, their directory and the volume as flat
 * fields such as walStatus or volumeTotalBlocks. Each look runs by itself inside examine, so a
 * file that is absent or can't be read costs only its own fields. The path stays out of the
 * result, and a failure shows as one code from a fixed list or as unavailable.
 */
export const IN_MEMORY = ':memory:'

const CODES = ['ENOENT', 'EACCES', 'EPERM', 'ENOTDIR', 'EIO', 'EBUSY', 'ELOOP', 'EINVAL', 'ENOSYS', 'ENOTSUP']

export function collectStorageMetadata(path: string): Record<string, string | number> {
  if (path === IN_MEMORY) return { status: 'in_memory' }
  const metadata: Record<string, string | number> = { status: 'collected', timing: 'before_close' }

  function examine(label: string, look: () => Record<string, string | number>): void {
    try {
      for (const [name, value] of Object.entries(look())) {
        // A negative, fractional or unsafely large number is left out, so a reader must expect a
        // missing field.
        if (typeof value === 'string' || (Number.isSafeInteger(value) && value >= 0)) metadata[label + name] = value
      }
    } catch (error) {
      metadata[`${label}Status`] = CODES.find(code => code === errorCode(error)) ?? 'unavailable'
    }
  }

  try {
    const directory = dirname(path)
    const files = { database: path, wal: `${path}-wal`, shm: `${path}-shm`, journal: `${path}-journal`, directory }
    for (const [label, file] of Object.entries(files)) {
      examine(label, () => {
        // A link is described itself, not what it points to.
        const stats = lstatSync(file)
        // The mask keeps the permission bits alone: 0o100644 becomes 0o644, which is reported as
        // 420.
        return { Status: 'present', Type: typeOf(stats), Bytes: stats.size, Mode: stats.mode & 0o777 }
      })
    }
    examine('volume', () => {
      const { bsize, bavail, blocks } = statfsSync(directory)
      return { Status: 'available', BlockBytes: bsize, AvailableBlocks: bavail, TotalBlocks: blocks }
    })
  } catch {
    metadata.status = 'unavailable'
  }
  return metadata
}

function typeOf(stats: Stats): string {
  if (stats.isSymbolicLink()) return 'symlink'
  if (stats.isFile()) return 'file'
  return stats.isDirectory() ? 'directory' : 'other'
}
