// Copies one repository of Ruror Oviva into memory, within hard limits of files, bytes and time. No failure quotes the
// address, the token or git.
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { GitFailure, runGit } from '../../system/programs/git.ts'
import { temporaryFolders } from '../../system/temporary-folders.ts'
import { diskBytes } from '../folder-size.ts'
import { type CloudRepository, cloudGitEnvironment, cloudGitUrl } from './cloud-git.ts'

export const MAX_REPOSITORY_FILES = 5000
export const MAX_REPOSITORY_BYTES = 200 * 1024 * 1024
/**
 * For all git commands of one capture together, not for each.
 */
const MAX_TIMEOUT_MS = 120_000
const DISK_WATCH_MS = 50
/**
 * Keeps the fetched HEAD under a name of its own, apart from the branches and tags, so readRefs
 * doesn't list it.
 */
const CAPTURED_HEAD = 'refs/backup/captured-head'
const FAILED = 'Cloud Git capture failed or exceeded limits'

export interface CloudGitSource extends CloudRepository {
  token: string
  maxFiles?: number
  maxBytes?: number
  timeoutMs?: number
  signal?: AbortSignal | undefined
}

export interface RepositoryContent {
  revision: string
  gitBundle: Buffer
  /** Of the commit that HEAD names. */
  files: { path: string; bytes: Buffer; readonly content: string }[]
  refs: { name: string; revision: string }[]
}

type Git = (args: string[], maxOutputBytes?: number, input?: string) => Promise<Buffer>

/**
 * Fetches into a bare repository in a temporary folder, fixes HEAD to the fetched commit, reads
 * that commit's files and then bundles the refs. Every git command goes through the local `git`,
 * which applies the shared deadline, the disk watch and the caller's signal.
 */
export async function captureCloudGit(source: CloudGitSource): Promise<RepositoryContent> {
  // A caller can lower a bound but not raise it. Zero stays zero, and only a missing value takes
  // the bound.
  const atMost = (given: number | undefined, bound: number) => Math.min(given ?? bound, bound)
  const maxBytes = atMost(source.maxBytes, MAX_REPOSITORY_BYTES)
  const url = cloudGitUrl(source)
  const env = cloudGitEnvironment(url, source.token)
  // It holds the memory unencrypted: only its owner can enter it, and it goes on every way out.
  const folder = temporaryFolders.make('tallowmere-cloud-git-')
  const deadline = Date.now() + atMost(source.timeoutMs, MAX_TIMEOUT_MS)
  const git: Git = async (args, maxOutputBytes = maxBytes, input) => {
    const disk = watchDisk(folder, maxBytes)
    const signal = source.signal ? AbortSignal.any([disk.signal, source.signal]) : disk.signal
    // Each command gets the time that the earlier ones left. Once the deadline has passed this is
    // 1 ms, never zero or less.
    const limits = { maxOutputBytes, timeoutMs: Math.max(1, deadline - Date.now()), signal, politeMs: 0 }
    try {
      return await runGit(args, { cwd: folder, env, ...limits, ...(input !== undefined && { input }) })
    } catch (error) {
      // The first error is dropped and not attached as a cause, because its text could quote the
      // address or git's output.
      throw new Error(
        error instanceof GitFailure && error.reason === 'not-started' ? 'Cloud Git process unavailable' : FAILED,
      )
    } finally {
      disk.end()
    }
  }
  try {
    // An empty template keeps this computer's own template files, such as hooks, out of the new
    // repository.
    await git(['init', '--bare', '--template=', '.'])
    const wanted = [`HEAD:${CAPTURED_HEAD}`, '+refs/heads/*:refs/heads/*', '+refs/tags/*:refs/tags/*']
    await git(['fetch', '--no-recurse-submodules', '--no-write-fetch-head', url, ...wanted])
    // 128 bytes hold a hash of 40 or 64 digits and its line feed.
    const revision = (await git(['rev-parse', `${CAPTURED_HEAD}^{commit}`], 128)).toString().trim()
    if (!/^[0-9a-f]{40,64}$/.test(revision)) throw new Error('Invalid Git revision')
    // HEAD itself, and not the branch that it happens to name in a new repository.
    await git(['update-ref', '--no-deref', 'HEAD', revision])
    const files = await readFiles(git, revision, atMost(source.maxFiles, MAX_REPOSITORY_FILES), maxBytes)
    // Comes after HEAD is set, because --all puts HEAD into the bundle too.
    await git(['bundle', 'create', 'capture.bundle', '--all'])
    // The watch measures only at intervals and ends with its command, so growth just before the
    // end would go unseen without this.
    if ((await diskBytes(folder)) > maxBytes) throw new Error('Repository disk limit exceeded')
    const gitBundle = await readFile(join(folder, 'capture.bundle'))
    // The refs are awaited here, since the folder is removed as soon as the try is left.
    return { revision, gitBundle, files, refs: await readRefs(git) }
  } finally {
    await temporaryFolders.remove(folder)
  }
}

/** Fires when the folder has grown too large, or can't be measured. */
function watchDisk(folder: string, maxBytes: number) {
  const full = new AbortController()
  let isMeasuring = false
  const timer = setInterval(async () => {
    // Measuring a large folder can take longer than the interval, and then the tick is skipped
    // instead of piling up.
    if (isMeasuring) return
    isMeasuring = true
    if ((await diskBytes(folder).catch(() => Number.POSITIVE_INFINITY)) > maxBytes) full.abort()
    isMeasuring = false
  }, DISK_WATCH_MS)
  return { signal: full.signal, end: () => clearInterval(timer) }
}

async function readFiles(git: Git, revision: string, maxFiles: number, maxBytes: number) {
  // With -z the paths come unquoted and end in a zero byte, so spaces, line feeds and other
  // letters arrive as they are.
  const tree = await git(['ls-tree', '-r', '-z', '--full-tree', revision], 4 * 1024 * 1024)
  const listed = tree
    .toString()
    .split('\0')
    .filter(Boolean)
    .map((record, index) => {
      // Takes regular files only, executable or not. A symbolic link (mode 120000) or a submodule
      // (160000) fails the whole capture.
      const [, object, path] = /^100(?:644|755) blob ([0-9a-f]+)\t(.+)$/s.exec(record) ?? []
      if (!object || !path) throw new Error('Unsupported repository tree entry')
      // U+FFFD is what decoding leaves for bytes that aren't UTF-8, so such a path can't be
      // written back under its true name.
      if (/[\\\uFFFD]/.test(path) || path.split('/').some(part => ['', '.', '..'].includes(part))) {
        throw new Error('Unsupported repository path')
      }
      if (index >= maxFiles) throw new Error('Repository file limit exceeded')
      return { object, path }
    })
  // One process for all: each file comes as a line with its size, its bytes and a line feed.
  const asked = listed.map(({ object }) => `${object}\n`).join('')
  // 100 bytes a file leave room for its header line and closing line feed: a 64-digit hash, the
  // type and a nine-digit size need about 80.
  const output = await git(['cat-file', '--batch'], maxBytes + listed.length * 100, asked)
  let at = 0
  let total = 0
  return listed.map(({ object, path }) => {
    // For a 40-digit hash and 8 bytes, the header takes 47 characters and a line feed, so the
    // bytes are at 48 to 55 and the next header begins at 57.
    const start = output.indexOf('\n', at) + 1
    const [name, type, size] = output.toString('latin1', at, start - 1).split(' ')
    const bytes = output.subarray(start, start + Number(size))
    total += bytes.length
    // A cut-off output gives fewer bytes than the header says, and an absent object has no blob
    // type. Either fails here, so the offsets can't drift into the next file.
    if (name !== object || type !== 'blob' || bytes.length !== Number(size) || total > maxBytes) throw new Error(FAILED)
    at = start + bytes.length + 1
    return {
      path,
      bytes,
      // Decoded on each read, so binary files cost no text unless asked for.
      get content() {
        return bytes.toString()
      },
    }
  })
}

async function readRefs(git: Git): Promise<RepositoryContent['refs']> {
  const output = await git(
    ['for-each-ref', '--format=%(refname) %(objectname)', 'refs/heads', 'refs/tags'],
    1024 * 1024,
  )
  const lines = output.toString().split('\n').filter(Boolean)
  return lines.map(line => line.split(' ')).map(([name, revision]) => ({ name: name!, revision: revision! }))
}
