// The one way to the bytes of somebody's files. Only plain files are opened, since a pipe never ends and a device may do
// anything; and a file is replaced whole or not at all.
import { execFile } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { access, chown, type FileHandle, mkdir, open, rm, stat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { renamePatiently } from '../../../ground/files/files-in-use.ts'

/** More than this is never held at once. */
export const LARGEST = 50 * 1024 * 1024

/** What tells a file's state from a later one. */
export interface FileMark {
  size: bigint
  mtimeNs: bigint
  ino: bigint
}

const { O_RDONLY, O_NONBLOCK = 0, W_OK } = constants

/** Gives the open file to the work, and closes it after. */
export async function withPlainFile<Result>(
  path: string,
  work: (file: FileHandle, mark: FileMark) => Promise<Result>,
): Promise<Result> {
  refuseOthers(path, await stat(path))
  const file = await open(path, O_RDONLY | O_NONBLOCK)
  try {
    const mark = await file.stat({ bigint: true })
    refuseOthers(path, mark)
    return await work(file, mark)
  } finally {
    await file.close()
  }
}

function refuseOthers(path: string, found: { isFile(): boolean; isDirectory(): boolean }): void {
  if (found.isDirectory()) throw new Error(`${path} is a folder.`)
  if (!found.isFile()) throw new Error(`${path} is no plain file but a pipe, a socket or a device.`)
}

export async function markOfFile(path: string): Promise<FileMark | null> {
  const found = await stat(path, { bigint: true }).catch(error => {
    if (error.code === 'ENOENT') return null
    throw error
  })
  if (found) refuseOthers(path, found)
  return found
}

export const isSameMark = (one: FileMark, other: FileMark) =>
  one.size === other.size && one.mtimeNs === other.mtimeNs && one.ino === other.ino

export const readWhole = (path: string) =>
  withPlainFile(path, async (file, mark) => {
    if (mark.size > LARGEST) {
      const size = Math.round(Number(mark.size) / 1024 ** 2)
      throw new Error(`${path} has ${size} MB, which is too much to be changed at once.`)
    }
    return { bytes: await file.readFile(), mark }
  })

/**
 * Puts the pieces in the place of what is there, if that is still `before`. The file keeps its mode, its owner and its
 * attributes. `path` has no link in it.
 */
export async function replaceFile(path: string, pieces: Uint8Array[], before: FileMark | null): Promise<FileMark> {
  const replaced = Promise.allSettled([replacing.get(path)]).then(() => replace(path, pieces, before))
  replacing.set(path, replaced)
  try {
    return await replaced
  } finally {
    if (replacing.get(path) === replaced) replacing.delete(path)
  }
}

/** By the path: two chats, or a companion and its helpers, would both find the file unchanged, and one's text be lost. */
const replacing = new Map<string, Promise<FileMark>>()

async function replace(path: string, pieces: Uint8Array[], before: FileMark | null): Promise<FileMark> {
  await mkdir(dirname(path), { recursive: true })
  const found = before && (await stat(path))
  if (found) await refuseProtected(path, found)
  // Another name of the same file would keep the old text.
  if (found && found.nlink > 1) return await overwrite(path, Buffer.concat(pieces), before)
  const temporary = join(dirname(path), `.${basename(path).slice(0, 100)}.${randomUUID().slice(0, 8)}.tmp`)
  try {
    const isMade = found !== null && (await copyAttributes(path, temporary))
    const file = await open(temporary, isMade ? 'r+' : 'wx', found ? found.mode & 0o777 : 0o666)
    try {
      if (isMade) await file.truncate()
      await file.writeFile(pieces)
      if (found) {
        await file.chmod(found.mode & 0o7777)
        const made = await file.stat()
        if (made.uid !== found.uid || made.gid !== found.gid) await chown(temporary, found.uid, found.gid)
      }
      await file.sync()
    } finally {
      await file.close()
    }
    await refuseChanged(path, before)
    await renamePatiently(temporary, path)
  } catch (error) {
    await rm(temporary, { force: true })
    // A folder that takes no new files, a file of somebody else, or one that is mounted by itself.
    const isFixed = ['EACCES', 'EPERM', 'EBUSY', 'EROFS'].includes((error as NodeJS.ErrnoException).code ?? '')
    if (before && isFixed) return await overwrite(path, Buffer.concat(pieces), before)
    // Else the refusal would name a file that nobody knows.
    throw isFixed ? new Error(`${dirname(path)} takes no new files. Nothing was written.`) : error
  }
  return (await markOfFile(path))!
}

/** A rename would pass over it. */
async function refuseProtected(path: string, { mode }: { mode: number }): Promise<void> {
  const mayWrite = access(path, W_OK).then(
    () => true,
    () => false,
  )
  if ((mode & 0o222) === 0 || !(await mayWrite))
    throw new Error(`${path} is write-protected, and so nothing was changed. Leave that to the person, or ask them.`)
}

/**
 * Makes a file with the access lists, tags and notes that the other one has, which only the system's own program can
 * copy. Without it, and on Windows, they are lost.
 */
async function copyAttributes(from: string, to: string): Promise<boolean> {
  if (process.platform === 'win32') return false
  const how = process.platform === 'darwin' ? ['-p'] : ['--attributes-only', '--preserve=all']
  try {
    await promisify(execFile)('cp', [...how, from, to])
    return true
  } catch {
    await rm(to, { force: true })
    return false
  }
}

async function refuseChanged(path: string, before: FileMark | null): Promise<void> {
  const now = await markOfFile(path)
  const isSame = before && now ? isSameMark(before, now) : before === now
  if (!isSame)
    throw new Error(`${path} was changed by somebody else at this moment. Nothing was written; read it again.`)
}

/** Takes all the room that it needs before it touches what is there. */
async function overwrite(path: string, bytes: Uint8Array, before: FileMark): Promise<FileMark> {
  const old = Number(before.size)
  const file = await open(path, 'r+')
  try {
    await refuseChanged(path, before)
    try {
      await writeAt(file, bytes.subarray(old), old)
      await file.sync()
    } catch (error) {
      await file.truncate(old)
      throw error
    }
    await writeAt(file, bytes.subarray(0, old), 0)
    await file.truncate(bytes.length)
    await file.sync()
    return await file.stat({ bigint: true })
  } finally {
    await file.close()
  }
}

async function writeAt(file: FileHandle, bytes: Uint8Array, place: number): Promise<void> {
  for (let done = 0; done < bytes.length; ) {
    done += (await file.write(bytes, done, bytes.length - done, place + done)).bytesWritten
  }
}
