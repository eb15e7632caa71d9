// A native archive inside a snapshot: a manifest, and a piece for each file.

import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import type { CaptureArtifact } from '../captured-parts.ts'
import { isSafeRestorePath } from '../safe-paths.ts'
import type { PortableView } from '../store/portable-view.ts'
import { NATIVE_MANIFEST } from '../store/snapshot-format.ts'
import { validateNativeArchive } from './inspect-archive.ts'
import { enc, fileBytes, type KeptNativeFile, type NativeArchive } from './native-archive.ts'

const FILE_KIND = 'native-state-file'
/**
 * Used for writing and for reading: the name is worked out again from the native path and compared
 * with what the manifest says.
 */
const artifactPathOf = (path: string) => `native-state/files/${enc(path)}`

/**
 * Stands in the manifest's place when there is no archive to store, and carries the reason instead
 * of bytes and parts.
 */
export const withoutNativeState = (error: string): CaptureArtifact => ({
  path: NATIVE_MANIFEST,
  kind: 'native-state',
  error,
  code: 'no-chats',
})

/**
 * The manifest lists each path with its piece, and the parts follow in the same order, which is
 * why `index` finds the right name.
 */
export function nativeArtifact({ version, runtimeVersion, sourceAgentId, files }: NativeArchive): CaptureArtifact {
  const listed = files.map(({ path }) => ({ path, artifactPath: artifactPathOf(path) }))
  return {
    path: NATIVE_MANIFEST,
    kind: 'native-state',
    code: 'no-chats',
    bytes: Buffer.from(JSON.stringify({ version, runtimeVersion, sourceAgentId, files: listed })),
    parts: files.map((file, index) => ({
      // Stands before the spread, so a file with its own `read` keeps it and one that holds its
      // bytes gets this one. `path` and `kind` stand after it, because the file's native path
      // would otherwise replace the piece's.
      read: () => fileBytes(file),
      ...file,
      file,
      path: listed[index]!.artifactPath,
      kind: FILE_KIND,
    })),
  }
}

/** The archive that a snapshot holds, once it has passed every rule; null when it holds none. */
export async function readStoredArchive({ snapshot, readObject }: PortableView) {
  const entries = new Map(snapshot.entries.map(entry => [entry.path, entry]))
  const stored = entries.get(NATIVE_MANIFEST)
  if (!stored) return null
  const manifest = parseJson((await readObject(stored.hash)).toString())
  // A manifest that names another agent than the snapshot's is refused, even if all else fits.
  const isOwn = isRecord(manifest) && manifest.version === 1 && manifest.sourceAgentId === snapshot.agentId
  if (!isOwn || !Array.isArray(manifest.files)) throw new Error('Invalid native state manifest')

  // Holds paths in lower case: "agents/a.json" and "agents/A.json" would be one file on a disk
  // that ignores case.
  const taken = new Set<string>()
  const files = manifest.files.map((item: unknown): KeptNativeFile => {
    const path = isRecord(item) && typeof item.path === 'string' ? item.path : ''
    const entry = entries.get(artifactPathOf(path))
    // The entry's kind is tested first, so an item that leads to no entry is refused without its
    // fields being touched.
    const isListed = entry?.kind === FILE_KIND && (item as { artifactPath?: unknown }).artifactPath === entry.path
    if (!isSafeRestorePath(path) || !isListed || taken.has(path.toLowerCase())) {
      throw new Error('Invalid native state file reference')
    }
    taken.add(path.toLowerCase())
    // Size and hash come from the snapshot's entry, not from the manifest, and the bytes are
    // fetched when asked for.
    return { path, size: entry.size, sha256: entry.hash, read: () => readObject(entry.hash) }
  })
  const { runtimeVersion, visibility } = manifest
  // A missing policy is accepted and stays missing in the archive.
  if (visibility !== undefined && visibility !== 'source') throw new Error('Unsupported native visibility policy')
  const archive: NativeArchive = {
    version: 1,
    runtimeVersion: runtimeVersion as string,
    sourceAgentId: snapshot.agentId,
    files,
    ...(visibility === 'source' && { visibility }),
  }
  return { archive, expected: await validateNativeArchive(archive) }
}
