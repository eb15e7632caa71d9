// Mod files as they lie on this computer. They are shown and copied, and never run here.
import { constants } from 'node:fs'
import { type FileHandle, lstat, open, readdir, readlink } from 'node:fs/promises'
import { join } from 'node:path'
import type { ModFile } from '../../bridge/requests/mods.ts'
import { isModFileName } from '../runtime/mods-folders.ts'

export const MAX_SOURCE_BYTES = 256 * 1024
const MAX_LISTED_FILES = 200

const LINK = "That mod file is a link. Tallowmere won't read through links."
const NO_FILE = "That isn't a mod file."

interface BoundedContent {
  /** At most as many bytes as the limit. */
  content: Buffer
  truncated: boolean
  /** The file's own size. */
  size: number
}

/** Reads a file to its end or to the limit. Anything but a plain file is refused, even one that is swapped meanwhile. */
export async function readBoundedFile(path: string, limit: number): Promise<BoundedContent> {
  const found = await lstat(path)
  if (found.isSymbolicLink()) throw new Error(LINK)
  if (!found.isFile()) throw new Error(NO_FILE)
  // Windows knows neither flag.
  const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0)
  const file = await open(path, flags).catch(error => {
    throw error.code === 'ELOOP' ? new Error(LINK) : error
  })
  try {
    const opened = await file.stat()
    if (!opened.isFile()) throw new Error(NO_FILE)
    const content = await readUpTo(file, opened.size, limit + 1)
    return { content: content.subarray(0, limit), truncated: content.length > limit, size: opened.size }
  } finally {
    await file.close()
  }
}

/** One read may bring less than there is. */
async function readUpTo(file: FileHandle, size: number, limit: number): Promise<Buffer> {
  let content = Buffer.allocUnsafe(Math.min(limit, size + 1))
  let length = 0
  for (;;) {
    const { bytesRead } = await file.read(content, length, content.length - length, length)
    length += bytesRead
    if (bytesRead === 0 || length === limit) return content.subarray(0, length)
    // It has grown since its size was looked at.
    if (length === content.length) content = Buffer.concat([content], Math.min(limit, length * 2))
  }
}

export async function readModFile(path: string, limit = MAX_SOURCE_BYTES) {
  const { content, truncated, size } = await readBoundedFile(path, limit)
  return { source: content.toString('utf8'), bytes: size, truncated }
}

/** An unreadable folder has no files. */
export async function listModFiles(folder: string): Promise<ModFile[]> {
  const names = await readdir(folder).catch(() => [])
  const files: ModFile[] = []
  for (const name of names.filter(isModFileName).sort((one, other) => one.localeCompare(other))) {
    if (files.length === MAX_LISTED_FILES) break
    const file = await describeFile(folder, name).catch(() => null)
    if (file) files.push(file)
  }
  return files
}

async function describeFile(folder: string, name: string): Promise<ModFile | null> {
  const path = join(folder, name)
  const found = await lstat(path)
  if (found.isSymbolicLink()) {
    const linkTarget = await readlink(path).catch(() => '(unreadable link)')
    return { name, path, bytes: 0, modifiedAt: 0, linkTarget, tooLarge: false }
  }
  if (!found.isFile()) return null
  const { size: bytes, mtimeMs: modifiedAt } = found
  return { name, path, bytes, modifiedAt, linkTarget: null, tooLarge: bytes > MAX_SOURCE_BYTES }
}
