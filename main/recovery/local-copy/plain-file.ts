import { constants } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { directory } from './real-folders.ts'

export const MAX_FILE_BYTES = 1024 * 1024 * 1024

/** Without waiting, so that a named pipe in a file's place is refused instead of listened to for ever. */
const { O_RDONLY, O_NOFOLLOW = 0, O_NONBLOCK = 0 } = constants

/** Opens a regular file that has no other name, and is reached without a link. */
export async function withPlainFile<Result>(
  path: string,
  maxBytes: number,
  use: (file: FileHandle, size: number) => Promise<Result>,
): Promise<Result> {
  directory(dirname(path))
  const file = await open(path, O_RDONLY | O_NOFOLLOW | O_NONBLOCK)
  try {
    const status = await file.stat()
    if (!status.isFile() || status.nlink !== 1 || status.size > maxBytes)
      throw new Error('Unsafe recovery readback file')
    return await use(file, status.size)
  } finally {
    await file.close()
  }
}

export const safeRead = (path: string): Promise<Buffer> => withPlainFile(path, MAX_FILE_BYTES, file => file.readFile())
