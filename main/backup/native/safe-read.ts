// Reads the runtime's files without following a link, and without being misled by one that is swapped meanwhile.
import { createHash } from 'node:crypto'
import { type BigIntStats, constants, lstatSync } from 'node:fs'
import { type FileHandle, open } from 'node:fs/promises'
import { dirname, join, parse, resolve, sep } from 'node:path'
import { breathe, SLICE_BYTES } from '../../system/breathe.ts'
import { objectHash } from '../digests.ts'
import { freeNow } from '../free-now.ts'
import { type KeptNativeFile, MAX_NATIVE_FILE } from './native-archive.ts'
import { refuse } from './native-rules.ts'

/** Fails unless every folder on the way is a real one. */
export function directory(path: string): void {
  const absolute = resolve(path)
  let reached = parse(absolute).root
  for (const name of absolute.slice(reached.length).split(sep).filter(Boolean)) {
    reached = join(reached, name)
    if (!lstatSync(reached).isDirectory()) refuse(`unsafe directory ${reached}`)
  }
}

async function withSafeFile<Result>(path: string, use: (file: FileHandle, size: number) => Promise<Result>) {
  const isPlain = (status: BigIntStats) => status.isFile() && status.nlink === 1n && status.size <= MAX_NATIVE_FILE
  await breathe()
  directory(dirname(path))
  const before = lstatSync(path, { bigint: true })
  if (!isPlain(before)) refuse(`unsafe or oversized file ${path}`)
  const file = await open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  try {
    const opened = await file.stat({ bigint: true })
    const isSame = (status: BigIntStats) => isPlain(status) && status.dev === before.dev && status.ino === before.ino
    if (!isSame(opened) || !isSame(lstatSync(path, { bigint: true }))) refuse(`unsafe or oversized file ${path}`)
    return await use(file, Number(opened.size))
  } finally {
    await file.close()
  }
}

export const readSafe = (path: string): Promise<Buffer> => withSafeFile(path, readWhole)

/** Notes what the file holds now, without keeping it; every later read must find the same. */
export async function diskFile(path: string, absolute: string): Promise<KeptNativeFile> {
  const { size, sha256 } = await withSafeFile(absolute, measure)
  return {
    path,
    size,
    sha256,
    release: freeNow,
    async read() {
      const bytes = await readSafe(absolute)
      const isSame = bytes.length === size && (await objectHash(bytes)) === sha256
      return isSame ? bytes : refuse(`native file changed since it was read: ${path}`)
    },
  }
}

/** In one go, beside the event loop: `readFile` would come back for every half megabyte. */
async function readWhole(file: FileHandle, length: number): Promise<Buffer> {
  const bytes = Buffer.allocUnsafe(length)
  let size = 0
  while (size < length) {
    const { bytesRead } = await file.read(bytes, size, length - size, size)
    if (bytesRead === 0) break
    size += bytesRead
  }
  return bytes.subarray(0, size)
}

async function measure(file: FileHandle, length: number): Promise<{ size: number; sha256: string }> {
  const hash = createHash('sha256')
  const buffer = Buffer.allocUnsafe(Math.min(length, SLICE_BYTES))
  let size = 0
  while (size < length) {
    const { bytesRead } = await file.read(buffer, 0, Math.min(buffer.length, length - size), size)
    if (bytesRead === 0) break
    hash.update(buffer.subarray(0, bytesRead))
    size += bytesRead
  }
  freeNow(buffer)
  return { size, sha256: hash.digest('hex') }
}
