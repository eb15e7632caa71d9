import { randomUUID } from 'node:crypto'
import { closeSync, fchmodSync, fsyncSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { renamePatientlySync } from './files-in-use.ts'

interface AtomicWriteOptions {
  /** The temporary file's path, when other programs know it by its name; in the same folder as `path`. */
  temporary?: string
  /** Also makes sure that the new name outlives a power cut. */
  flushFolder?: boolean
  /** Its permissions, for a file that isn't the application's own. */
  mode?: number
  /** Gets the permissions that any new file gets in its place, also on a drive that can't change them. */
  shared?: boolean
  /** What the new content was made from: the file isn't replaced when somebody has written there since. */
  before?: Uint8Array
}

/**
 * Replaces a whole file: a reader finds the old content or the new, never a part.
 * The folder must exist; the file is readable by its owner only.
 */
export function writeFileAtomically(
  path: string,
  content: string | Uint8Array,
  options: AtomicWriteOptions = {},
): void {
  const temporary = options.temporary ?? `${path}.${randomUUID()}.tmp`
  const file = openSync(temporary, 'wx', options.shared ? 0o666 : 0o600)
  try {
    try {
      if (options.mode !== undefined) fchmodSync(file, options.mode)
      writeFileSync(file, content)
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
    if (options.before && !readFileSync(path).equals(options.before))
      throw new Error('The file was changed by somebody else at this moment. Nothing was written; read it again.')
    renamePatientlySync(temporary, path)
  } catch (error) {
    removeQuietly(temporary)
    throw error
  }
  if (options.flushFolder) syncRecoveryDirectory(dirname(path))
}

/** Makes a folder's entries outlive a power cut. Windows can't flush a folder, and doesn't need to. */
export function syncRecoveryDirectory(folder: string): void {
  if (process.platform === 'win32') return
  const handle = openSync(folder, 'r')
  try {
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
}

function removeQuietly(path: string): void {
  try {
    rmSync(path, { force: true })
  } catch {
    // The failure that led here says more than this one.
  }
}
