// How the files of a backup folder are written: whole or not at all, and readable by whoever may read the folder,
// since on another computer that is another user.
import { close, existsSync, mkdirSync, openSync, readdirSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { promisify } from 'node:util'
import { syncRecoveryDirectory, writeFileAtomically } from '../../../ground/atomic-file.ts'
import { errorCode, isMissing } from '../../../ground/error-code.ts'
import { renamePatientlySync } from '../../../ground/files-in-use.ts'
import { breathe } from '../../system/breathe.ts'
import { temporaryBeside } from '../../system/durable-file.ts'

export const indentedJson = (value: unknown) => JSON.stringify(value, null, 2)

/** None for a folder that isn't there. */
export function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder).sort()
  } catch (error) {
    if (isMissing(error) || errorCode(error) === 'ENOTDIR') return []
    throw error
  }
}

/**
 * For pieces, snapshots and marks. Not flushed, so a slice only goes into the system's cache: what a power cut takes,
 * the next check finds and the next backup mends.
 */
export async function writeAtomic(path: string, content: string | AsyncIterable<Uint8Array>): Promise<void> {
  mkdirSync(dirname(path), { recursive: true })
  const temporary = temporaryBeside(path)
  const file = openSync(temporary, 'wx')
  try {
    try {
      for await (const slice of typeof content === 'string' ? [content] : content) {
        writeFileSync(file, slice)
        await breathe()
      }
    } finally {
      // A network drive sends the bytes only now, which may take minutes.
      await promisify(close)(file)
    }
    renamePatientlySync(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

/** For the marker and the key file: without them nothing else can be opened, so they must outlive a power cut. */
export function writeFlushed(path: string, text: string): void {
  // Windows refuses to make the root of a drive, though it is there.
  if (!existsSync(dirname(path))) mkdirSync(dirname(path), { recursive: true })
  writeFileAtomically(path, text, { temporary: temporaryBeside(path), shared: true })
  flushFolderIfPossible(dirname(path))
}

export function flushFolderIfPossible(folder: string): void {
  try {
    syncRecoveryDirectory(folder)
  } catch {
    // Network drives and some file systems can't, and the file is in its place all the same.
  }
}
