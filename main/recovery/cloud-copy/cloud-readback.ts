// Reads a recovery copy back from Ruror Oviva, and writes nothing there. Whatever could change is asked for twice.
import type { Repository } from '#letta-client'
import type { ReadbackArtifact } from '../../../bridge/records/recovery.ts'
import { byCodeUnits, canonical, objectHash } from '../../backup/digests.ts'
import { isSafeRestorePath } from '../../backup/safe-paths.ts'
import { sha256 } from '../../system/sha256.ts'
import { passingWork } from '../passing-work.ts'
import type { RecoveryReadback } from '../readback.ts'
import { readAgentData } from './agent-data.ts'
import { canonicalDigest } from './canonical-digest.ts'
import { type CloudConnection, CloudService, isCloudAgentId } from './cloud-service.ts'
import { MAIN, type RemoteRepository } from './remote-repository.ts'

/**
 * Turns an agent and its repositories into a sorted list of paths, hashes and sizes, and reduces
 * that list to one data mark and one fingerprint. readCopy hashes the agent's data, passes the
 * memory repository and then the shared ones to readRepository, which appends to the same
 * artifacts array, and hashes the agent's data once more. Every repository is fetched into a
 * temporary folder of its own, removed before the next one starts. When two observations differ
 * the readback throws, so there is no partial result.
 */
const MAX_ARTIFACT = 256 * 1024 * 1024
const MAX_ARTIFACTS = 100_000
const BLOBS = { timeoutMs: 30_000, files: 5000, bytes: 16 * 1024 * 1024 }
/** More than the line with which git announces a file. */
const BLOB_FRAME = 100
const TOO_LARGE = 'Recovery readback artifact exceeds limit'
const CHANGED = 'Recovery repository changed during readback'

interface TreeFile {
  id: string
  size: number
  path: string
}

/** For a copy that an earlier restore made; `shared` are the repositories that were made for it. */
export async function readCloudRecoveryCopy(options: CloudConnection & { agentId: string; shared: Repository[] }) {
  const { agentId, shared } = options
  if (!isCloudAgentId(agentId)) throw new Error('Invalid Cloud recovery agent ID')
  const isPlain = ({ id, name }: Repository) => /^[A-Za-z0-9-]+$/.test(id) && /^[\w-]+$/.test(name)
  // Two entries with one id would share a prefix, since it is made from the hash of the id, and
  // their artifacts would have the same paths.
  if (!shared.every(isPlain) || new Set(shared.map(({ id }) => id)).size < shared.length) {
    throw new Error('Invalid Cloud recovery repository')
  }
  return readCopy(new CloudService(options), agentId, shared)
}

export async function readCopy(
  service: CloudService,
  agentId: string,
  shared: Repository[],
): Promise<RecoveryReadback> {
  async function agentArtifact(): Promise<ReadbackArtifact> {
    const { hash, size } = await canonicalDigest(await readAgentData(service.rest, agentId))
    if (size > MAX_ARTIFACT) throw new Error(TOO_LARGE)
    return { path: 'agent/configuration-and-context.json', hash, size }
  }
  await service.assertConnection()
  const agent = await agentArtifact()
  const artifacts = [agent]
  // Null stands for the primary repository. They are read one after the other because the file
  // limit counts what earlier ones have already added.
  for (const repository of [null, ...shared]) {
    const prefix = repository ? `repositories/shared-${sha256(repository.id)}` : 'repositories/primary'
    const temporary = passingWork.makeFolder('tallowmere-cloud-readback-')
    try {
      await readRepository(service.repository(agentId, repository?.name ?? null, temporary), prefix, artifacts)
    } finally {
      await passingWork.removeFolder(temporary)
    }
  }
  // This second reading comes after all repositories, so a change to the agent while they were
  // being fetched is noticed too.
  if ((await agentArtifact()).hash !== agent.hash) throw new Error('Recovery agent changed during readback')
  await service.assertConnection()
  // Sorting makes the mark independent of the order in which the shared repositories were given.
  // It sorts in place, so the returned list has the order that was hashed.
  const dataMark = sha256(canonical(artifacts.sort((a, b) => byCodeUnits(a.path, b.path))))
  const { connectionIdentity } = service
  return {
    fingerprint: sha256(canonical({ destinationAgentId: agentId, connectionIdentity, dataMark })),
    dataMark,
    artifacts,
  }
}

async function artifactOf(path: string, bytes: Buffer): Promise<ReadbackArtifact> {
  if (bytes.length > MAX_ARTIFACT) throw new Error(TOO_LARGE)
  return { path, hash: await objectHash(bytes), size: bytes.length }
}

async function readRepository(remote: RemoteRepository, prefix: string, artifacts: ReadbackArtifact[]): Promise<void> {
  const headListing = () => remote.git(['ls-remote', '--symref', remote.url, 'HEAD'])
  const sortedLines = (text: string) => text.split('\n').filter(Boolean).sort()
  await remote.createBare()
  const [refs, head] = [await remote.listing(), await headListing()]
  // A missing main branch gives an empty string, which fails the next test just as an id of 64
  // digits does.
  const main = /^(\S*)\trefs\/heads\/main$/m.exec(refs)?.[1] ?? ''
  if (!/^[0-9a-f]{40}$/.test(main)) throw new Error('Recovery readback lacks a supported primary commit')
  // All references land under refs/readback/, so refs/heads/main becomes refs/readback/heads/main.
  // That one is resolved and must still be the commit that was listed before the fetch.
  const fetched = await remote.fetch('refs/*', 'refs/readback/*', MAIN.replace('refs/', 'refs/readback/'))
  if (fetched !== main) throw new Error(CHANGED)
  // With --symref there can also be a line that starts with "ref:", which this pattern passes
  // over. Without an id for HEAD there is nothing to fetch or compare.
  const headId = /^([0-9a-f]{40})\s+HEAD$/m.exec(head)?.[1]
  if (headId && (await remote.fetch('HEAD', 'refs/readback-head/observed')) !== headId) throw new Error(CHANGED)
  await remote.git(['fsck', '--connectivity-only', '--no-reflogs'])
  // The lines are sorted so that the hash doesn't depend on the order in which the service lists
  // its references.
  const listings = canonical({ refs: sortedLines(refs), head: sortedLines(head) })
  artifacts.push(await artifactOf(`${prefix}/refs.json`, Buffer.from(listings)))

  // With -z git ends each entry with a NUL and leaves paths unquoted, so even a path with a line
  // break stays one entry.
  const tree = await remote.git(['ls-tree', '-r', '-z', '--long', '--full-tree', main])
  const files = tree.split('\0').filter(Boolean).map(treeFileOf)
  if (artifacts.length + files.length > MAX_ARTIFACTS) throw new Error('Recovery readback exceeds file limit')
  for await (const [path, bytes] of contentsOf(remote, files))
    artifacts.push(await artifactOf(`${prefix}/files/${path}`, bytes))
  // Whole listings are compared, so a branch or tag that was added, moved or deleted meanwhile
  // counts as a change, not only a new main.
  if ((await remote.listing()) !== refs || (await headListing()) !== head) throw new Error(CHANGED)
}

function treeFileOf(line: string): TreeFile {
  // Only ordinary and executable files match. A symbolic link (mode 120000) or a submodule
  // (160000) leaves the id undefined and is refused.
  const [, id, size, path = ''] = /^100(?:644|755) blob ([0-9a-f]{40}) +(\d+)\t(.+)$/s.exec(line) ?? []
  if (!id || !isSafeRestorePath(path)) throw new Error('Recovery readback contains an unsafe tree entry')
  if (Number(size) > MAX_ARTIFACT) throw new Error(TOO_LARGE)
  return { id, size: Number(size), path }
}

/** Many files to a process: an imported history has thousands. */
async function* contentsOf(remote: RemoteRepository, files: TreeFile[]): AsyncGenerator<[path: string, bytes: Buffer]> {
  for (let next = 0; next < files.length; ) {
    const batch: TreeFile[] = []
    let maxOutputBytes = 0
    // The byte limit decides whether another file may start, not how large a batch gets: a file of
    // 20 MiB is taken at 0 bytes and then ends its batch. So each batch holds at least one file
    // and the outer loop advances.
    while (next < files.length && batch.length < BLOBS.files && maxOutputBytes < BLOBS.bytes) {
      const file = files[next++]!
      batch.push(file)
      maxOutputBytes += file.size + BLOB_FRAME
    }
    const ids = batch.map(({ id }) => `${id}\n`).join('')
    const output = await remote.run(['cat-file', '--batch'], ids, { timeoutMs: BLOBS.timeoutMs, maxOutputBytes })
    let at = 0
    for (const { id, size, path } of batch) {
      const announcement = `${id} blob ${size}\n`
      const start = at + announcement.length
      // Latin-1 gives one character per byte, so string lengths serve as byte offsets. For a file
      // of 5 bytes at offset 0 the announcement takes 48 bytes, the content is 48 to 52, git's
      // newline is 53, and the next announcement starts at 54.
      if (output.toString('latin1', at, start) !== announcement) throw new Error(CHANGED)
      yield [path, output.subarray(start, start + size)]
      at = start + size + 1
    }
  }
}
