// One folder that a restore fills: a copy's memory, or its copy of a shared repository. It follows no link, replaces no
// file, and notices when the folder itself is exchanged.
import { type BigIntStats, constants, lstatSync, readdirSync } from 'node:fs'
import { type FileHandle, lutimes, open, unlink, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isSafeRestorePath } from '../../backup/safe-paths.ts'
import { RecoveryGitHistory } from '../git-history.ts'
import { inertFile, RECOVERY_ARCHIVES } from '../restore/reserved-paths.ts'
import { directory } from './real-folders.ts'

/** What the runtime puts into a new memory. */
const STARTER = { name: 'MEMORY.md', content: '# Memory\n' }

/** A companion is told of notes that are newer than what its chats have read of them. */
const LONG_AGO = new Date('2000-01-01')

const { O_CREAT, O_EXCL, O_NOFOLLOW = 0, O_RDWR, O_WRONLY } = constants

/** Whole, or as the parts of a text. */
type Content = string | Uint8Array | Iterable<string>

const statusOf = (path: string) => lstatSync(path, { bigint: true })
const isSameNode = (a: BigIntStats, b: BigIntStats) => a.dev === b.dev && a.ino === b.ino

export class LocalTarget {
  readonly git: RecoveryGitHistory
  readonly #root: string
  readonly #identity: BigIntStats
  readonly #written = new Set<string>()
  /** By folder, its names by their lower case: a folder isn't listed again for each of thousands of files. */
  readonly #names = new Map<string, Map<string, string>>()
  #scaffold: BigIntStats | undefined

  constructor(root: string) {
    this.#root = directory(root)
    this.#identity = statusOf(root)
    this.git = new RecoveryGitHistory(root)
  }

  assertUnchanged(): void {
    directory(this.#root)
    if (!isSameNode(statusOf(this.#root), this.#identity)) throw new Error('Recovery destination was replaced')
  }

  /** Accepts the runtime's starter, as the one file that may be written over. */
  async noteStarter(): Promise<void> {
    const status = lstatSync(join(this.#root, STARTER.name), { bigint: true, throwIfNoEntry: false })
    if (!status) return
    this.#scaffold = status
    await this.#withStarter('Unexpected new memory scaffold; refusing recovery', async () => {})
  }

  /** Does nothing when the backup's own file has taken its place. */
  async removeStarter(): Promise<void> {
    if (!this.#scaffold) return
    await this.#withStarter('New memory scaffold changed; refusing overwrite', async () => {})
    await unlink(join(this.#root, STARTER.name))
    this.#scaffold = undefined
    this.#names.delete(this.#root)
  }

  /** For what comes from a backup. */
  async writeFile(path: string, bytes: Uint8Array): Promise<void> {
    if (!isSafeRestorePath(path) || !inertFile(path)) throw new Error(`Unsafe recovery path: ${path}`)
    await this.#write(path, bytes)
    await lutimes(join(this.#root, path), LONG_AGO, LONG_AGO)
  }

  /** For what the restore says of itself; `name` is inside the folder of such records. */
  async writeOwnFile(name: string, content: Content): Promise<void> {
    const path = `${RECOVERY_ARCHIVES}/${name}`
    if (!isSafeRestorePath(path) || !inertFile(name)) throw new Error(`Unsafe recovery path: ${path}`)
    await this.#write(path, content)
  }

  writeRecord(name: string, record: unknown): Promise<void> {
    return this.writeOwnFile(name, JSON.stringify(record, null, 2))
  }

  async #write(path: string, content: Content): Promise<void> {
    this.assertUnchanged()
    const folded = path.toLowerCase()
    if (this.#written.has(folded)) throw new Error(`Recovery collision: ${path}`)
    if (path === STARTER.name && this.#scaffold) {
      await this.#withStarter('New memory scaffold changed; refusing overwrite', async file => {
        await file.chmod(0o600)
        await file.truncate(0)
        await fill(file, content)
      })
      this.#scaffold = undefined
    } else {
      // A "memory.md" of the backup's couldn't stand beside it.
      if (folded === STARTER.name.toLowerCase()) await this.removeStarter()
      const file = await open(this.#makeWayFor(path), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0o600)
      await fill(file, content).finally(() => file.close())
    }
    this.#written.add(folded)
  }

  /** Makes the file's folders, and gives its whole path. */
  #makeWayFor(path: string): string {
    const whole = join(this.#root, path)
    directory(dirname(whole), true)
    let folder = this.#root
    for (const name of path.split('/')) {
      const names = this.#namesIn(folder)
      const known = names.get(name.toLowerCase()) ?? name
      if (known !== name) throw new Error(`Recovery case collision: ${path}`)
      names.set(name.toLowerCase(), name)
      folder = join(folder, name)
    }
    return whole
  }

  #namesIn(folder: string): Map<string, string> {
    const names = this.#names.get(folder) ?? new Map(readdirSync(folder).map(name => [name.toLowerCase(), name]))
    this.#names.set(folder, names)
    return names
  }

  /** Opens the starter when it is still the very file that the runtime made, with nothing added. */
  async #withStarter(refusal: string, use: (file: FileHandle) => Promise<void>): Promise<void> {
    const path = join(this.#root, STARTER.name)
    const isStarter = (status: BigIntStats) =>
      status.isFile() &&
      status.nlink === 1n &&
      status.size === BigInt(STARTER.content.length) &&
      isSameNode(status, this.#scaffold!)
    if (!isStarter(statusOf(path))) throw new Error(refusal)
    const file = await open(path, O_RDWR | O_NOFOLLOW)
    try {
      // Read from a named place, so that writing begins at the start.
      const { buffer } = await file.read(Buffer.alloc(STARTER.content.length), { position: 0 })
      if (!isStarter(await file.stat({ bigint: true })) || `${buffer}` !== STARTER.content) throw new Error(refusal)
      await use(file)
    } finally {
      await file.close()
    }
  }
}

async function fill(file: FileHandle, content: Content): Promise<void> {
  await writeFile(file, content)
  await file.sync()
}
