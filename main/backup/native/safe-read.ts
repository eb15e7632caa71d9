// Reads the runtime's files without following a link, and without being misled by one that is swapped meanwhile.
import { createHash } from 'node:crypto'
import { type BigIntStats, closeSync, constants, fstatSync, lstatSync, openSync, read } from 'node:fs'
import { dirname, join, parse, resolve, sep } from 'node:path'
import { promisify } from 'node:util'
import { breathe, SLICE_BYTES } from '../../system/breathe.ts'
import { objectHash } from '../digests.ts'
import { stampOf } from '../file-stamp.ts'
import { freeNow } from '../free-now.ts'
import { type KeptNativeFile, MAX_NATIVE_FILE } from './native-archive.ts'
import { changedMeanwhile, refuse } from './native-rules.ts'

const MAX_TRIES = 20

/** Fails unless every folder on the way is a real one. */
export function directory(path: string): void {
  const absolute = resolve(path)
  let reached = parse(absolute).root
  for (const name of absolute.slice(reached.length).split(sep).filter(Boolean)) {
    reached = join(reached, name)
    if (!lstatSync(reached).isDirectory()) refuse(`unsafe directory ${reached}`)
  }
}

type Use<Result> = (file: number, status: BigIntStats) => Promise<Result>

const readAt = promisify(read)

/**
 * The runtime replaces its files, and one that is replaced between the look and the opening is looked at again. All of it
 * happens in one step, so that this is rare.
 */
async function withSafeFile<Result>(path: string, use: Use<Result>): Promise<Result> {
  for (let tries = 1; ; tries++) {
    await breathe()
    directory(dirname(path))
    const before = plainStatus(path, lstatSync(path, { bigint: true }))
    const file = openSync(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
    try {
      const status = plainStatus(path, fstatSync(file, { bigint: true }))
      const isSame = ({ dev, ino }: BigIntStats) => dev === status.dev && ino === status.ino
      if (isSame(before) && isSame(lstatSync(path, { bigint: true }))) return await use(file, status)
    } finally {
      closeSync(file)
    }
    if (tries === MAX_TRIES) changedMeanwhile(`file is replaced again and again: ${path}`)
  }
}

function plainStatus(path: string, status: BigIntStats): BigIntStats {
  // One that was replaced while it was opened has no name any more.
  const isPlain = status.isFile() && status.nlink <= 1n && status.size <= MAX_NATIVE_FILE
  return isPlain ? status : refuse(`unsafe or oversized file ${path}`)
}

export const readSafe = (path: string): Promise<Buffer> => withSafeFile(path, readWhole)

/** On the disk, with what tells without reading it that it's still the same. */
export interface DiskFile extends KeptNativeFile {
  /** Null for one that has changed so lately that the next change might show in nothing. */
  stamp: string | null
  absolute: string
}

export type NotedFile = Pick<DiskFile, 'path' | 'size' | 'sha256' | 'stamp' | 'absolute'>

/** Whether it is the very file that was noted, whichever way leads there now. */
export function isStillThere(absolute: string, known: DiskFile | undefined): known is DiskFile {
  if (!known || known.stamp === null) return false
  const status = lstatSync(absolute, { bigint: true, throwIfNoEntry: false })
  return status?.isFile() === true && status.nlink <= 1n && stampOf(status) === known.stamp
}

/** Notes what the file holds now, without keeping it; every later read must find the same. `known` may spare the reading. */
export async function diskFile(path: string, absolute: string, known?: DiskFile): Promise<DiskFile> {
  const pause = breathe()
  if (pause) await pause
  // The folder may have moved since.
  if (isStillThere(absolute, known)) return known.absolute === absolute ? known : notedFile({ ...known, absolute })
  return withSafeFile(absolute, async (file, status) => {
    return notedFile({ path, ...(await measure(file, status)), stamp: stampOf(status), absolute })
  })
}

/** As it was noted once. */
export function notedFile({ path, size, sha256, stamp, absolute }: NotedFile): DiskFile {
  return {
    ...{ path, size, sha256, stamp, absolute },
    release: freeNow,
    read: () =>
      withSafeFile(absolute, async (file, status) => {
        const bytes = await readWhole(file, status)
        const isUntouched = stamp !== null && stampOf(status) === stamp
        const isSame = bytes.length === size && (isUntouched || (await objectHash(bytes)) === sha256)
        return isSame ? bytes : changedMeanwhile(`native file changed since it was read: ${path}`)
      }),
  }
}

/** In one go, beside the event loop: `readFile` would come back for every half megabyte. */
async function readWhole(file: number, status: BigIntStats): Promise<Buffer> {
  const length = Number(status.size)
  const bytes = Buffer.allocUnsafe(length)
  let size = 0
  while (size < length) {
    const { bytesRead } = await readAt(file, bytes, size, length - size, size)
    if (bytesRead === 0) break
    size += bytesRead
  }
  return bytes.subarray(0, size)
}

async function measure(file: number, status: BigIntStats): Promise<{ size: number; sha256: string }> {
  const length = Number(status.size)
  const hash = createHash('sha256')
  const buffer = Buffer.allocUnsafe(Math.min(length, SLICE_BYTES))
  let size = 0
  while (size < length) {
    const { bytesRead } = await readAt(file, buffer, 0, Math.min(buffer.length, length - size), size)
    if (bytesRead === 0) break
    hash.update(buffer.subarray(0, bytesRead))
    size += bytesRead
  }
  freeNow(buffer)
  return { size, sha256: hash.digest('hex') }
}
