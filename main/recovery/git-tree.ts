// Makes a git tree of a folder's plain files. Git is handed their bytes, never their places.
import { lstatSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { breathe } from '../system/breathe.ts'

const WALK_MS = 120_000
const MAX_FILES = 100_000
const MAX_FILE = 256 * 1024 * 1024
const MAX_TREE = 1024 * 1024 * 1024
const MAX_INDEX = 16 * 1024 * 1024
/** A process for each file would use up the time before an imported history of some thousand chats is stored. */
const BATCH = { files: 5000, bytes: 16 * 1024 * 1024 }
/** What some system takes for ".git". Git leaves such a path out of the index, and reports success all the same. */
const RESERVED_BY_GIT = /(?:^|\/)(?:\.git|git~1)[. ]*(?:[/\\:]|$)/i

type Git = (args: string[], input?: string | Uint8Array) => Promise<string>

interface TreeFile {
  path: string
  bytes: Buffer
}

/** Gives the tree's id, and leaves the tree in the index. No file in it is executable. */
export async function storeTree(root: string, git: Git): Promise<string> {
  let index = ''
  let batch: TreeFile[] = []
  let batchBytes = 0
  for await (const file of filesOf(root)) {
    batch.push(file)
    batchBytes += file.bytes.length
    if (batch.length < BATCH.files && batchBytes < BATCH.bytes) continue
    index += await storeFiles(batch, git)
    batch = []
    batchBytes = 0
  }
  if (batch.length > 0) index += await storeFiles(batch, git)
  if (Buffer.byteLength(index) > MAX_INDEX) throw new Error('Recovery Git index exceeds limit')
  await git(['read-tree', '--empty'])
  await git(['update-index', '-z', '--index-info'], index)
  return git(['write-tree'])
}

/** Gives their lines for the index. */
async function storeFiles(files: TreeFile[], git: Git): Promise<string> {
  const commands = files.flatMap(({ bytes }) => [
    Buffer.from(`blob\nmark :1\ndata ${bytes.length}\n`),
    bytes,
    Buffer.from('\nget-mark :1\n'),
  ])
  const ids = (await git(['fast-import', '--quiet'], Buffer.concat(commands))).split('\n')
  return files.map(({ path }, position) => `100644 ${ids[position]}\t${path}\0`).join('')
}

function filesOf(root: string): AsyncGenerator<TreeFile> {
  const deadline = Date.now() + WALK_MS
  let count = 0
  let total = 0
  async function* walk(prefix: string): AsyncGenerator<TreeFile> {
    for (const name of (await readdir(join(root, prefix))).sort()) {
      const path = prefix + name
      if (path === '.git') continue
      await breathe()
      if (Date.now() > deadline || count >= MAX_FILES) throw new Error('Recovery Git tree exceeds time/file limit')
      const status = lstatSync(join(root, path))
      if (status.isSymbolicLink()) throw new Error(`Unsafe recovery Git tree: ${path}`)
      if (status.isDirectory()) {
        yield* walk(`${path}/`)
        continue
      }
      if (!status.isFile() || status.nlink > 1 || status.size > MAX_FILE || RESERVED_BY_GIT.test(path)) {
        throw new Error(`Unsafe recovery Git file: ${path}`)
      }
      count++
      total += status.size
      if (total > MAX_TREE) throw new Error('Recovery Git tree exceeds 1 GiB limit')
      yield { path, bytes: await readFile(join(root, path)) }
    }
  }
  return walk('')
}
