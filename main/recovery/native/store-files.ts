// Creates an archive's files, and tells whether files of the store are still the very same.
import { constants, lstatSync } from 'node:fs'
import { mkdir, open } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { objectHash } from '../../backup/digests.ts'
import { fileBytes, type KeptNativeFile, type NativeFile } from '../../backup/native/native-archive.ts'
import { refuse } from '../../backup/native/native-rules.ts'
import { directory, diskFile } from '../../backup/native/safe-read.ts'
import { jsonDigest } from '../../system/sha256.ts'
import { passingWork } from '../passing-work.ts'

const NEW_FILE = constants.O_WRONLY | constants.O_CREAT | constants.O_EXCL | (constants.O_NOFOLLOW ?? 0)

/** Fails where there is a file already, or a link on the way. */
export async function writeExclusive(root: string, file: NativeFile, { flush = false } = {}): Promise<void> {
  const bytes = await fileBytes(file)
  passingWork.signal.throwIfAborted()
  const path = join(root, file.path)
  await mkdir(dirname(path), { recursive: true, mode: 0o700 })
  directory(dirname(path))
  const handle = await open(path, NEW_FILE, 0o600)
  try {
    for (let at = 0; at < bytes.length; ) at += (await handle.write(bytes, at)).bytesWritten
    if (flush) await handle.sync()
  } finally {
    await handle.close()
  }
}

/** Puts bytes on the disk, from where they are read and proven again at each use. */
export async function stageFile(root: string, path: string, bytes: Uint8Array): Promise<KeptNativeFile> {
  await writeExclusive(root, { path, bytes })
  const file = await diskFile(path, join(root, path))
  return file.sha256 === (await objectHash(bytes)) ? file : refuse(`native file changed since it was written: ${path}`)
}

/** Changes when a file or a folder is replaced, even by one that holds the same. */
export function identityFingerprint(storageDir: string, files: NativeFile[]): string {
  const onDisk = files.map(file => join(storageDir, file.path))
  const paths = [...new Set([storageDir, ...onDisk, ...onDisk.map(path => dirname(path))])].sort()
  return jsonDigest(
    paths.map(path => {
      const { dev, ino, mode, nlink } = lstatSync(path, { bigint: true })
      return [path, dev, ino, mode, nlink].map(String)
    }),
  )
}
