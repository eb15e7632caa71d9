// How the files of a backup folder are written: whole or not at all, and readable by whoever may read the folder,
// since on another computer that is another user.
import { existsSync, mkdirSync, readdirSync } from 'node:fs'
import { mkdir, open, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { errorCode, isMissing } from '../../../ground/error-code.ts'
import { syncRecoveryDirectory, writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import { renamePatiently } from '../../../ground/files/files-in-use.ts'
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
 * the next check finds and the next backup mends. Each step may take minutes on a network drive that is out of reach or
 * is sent the bytes only as the file is closed, so none is done on the main process' own thread. `mayMakeParents`
 * throws where only the file's own folder may be made.
 */
export async function writeAtomic(
  path: string,
  content: string | AsyncIterable<Uint8Array> | Uint8Array[],
  mayMakeParents = () => {},
): Promise<void> {
  const temporary = temporaryBeside(path)
  const file = await open(temporary, 'wx').catch(async error => {
    if (!isMissing(error)) throw error
    await makeFolder(dirname(path), mayMakeParents)
    return open(temporary, 'wx')
  })
  try {
    try {
      for await (const slice of typeof content === 'string' ? [content] : content) await file.writeFile(slice)
    } finally {
      await file.close()
    }
    await renamePatiently(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {})
    throw error
  }
}

/** First without its parents: those are missing where a drive was pulled out, perhaps a moment ago. */
async function makeFolder(folder: string, mayMakeParents: () => void): Promise<void> {
  try {
    await mkdir(folder)
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return
    if (!isMissing(error)) throw error
    mayMakeParents()
    await mkdir(folder, { recursive: true })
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
