// The pieces of a backup folder: encrypted files that are named by what they hold, so that equal bytes are stored once.
import { createHash, createHmac, type Hash, type Hmac } from 'node:crypto'
import { existsSync, statSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { breathe } from '../../system/breathe.ts'
import { BackupError } from '../backup-error.ts'
import { digestOf, isHash } from '../digests.ts'
import { stampOf } from '../file-stamp.ts'
import { freeNow } from '../free-now.ts'
import { writeAtomic } from './folder-files.ts'
import { type FolderKeys, markerPath, purposeKey } from './folder-keys.ts'
import { SEAL_BYTES, seal, sealInSlices, unsealFile } from './sealing.ts'
import { StoreMemory } from './store-memory.ts'

export const FOLDER_GONE = "The backup folder isn't there any more."

/** Written in one go: of thousands of notes, each further step would be felt. */
const SMALL_BYTES = 64 * 1024

/** Trusts nothing that it remembers of the folder without a look: another computer may change it between two calls. */
export class PieceStore {
  readonly root: string
  readonly storeId: string
  readonly version: 1 | 2
  /** Where this computer keeps what cleanups have counted; absent for a store of which nothing is remembered. */
  usesFile?: string
  protected readonly key: Buffer
  readonly #idKey: Buffer
  memory = new StoreMemory()
  /** The pieces that it has put there itself. */
  readonly written = new Set<string>()

  constructor({ root, storeId, version, key }: FolderKeys) {
    this.root = root
    this.storeId = storeId
    this.version = version
    this.key = key
    this.#idKey = purposeKey(key, storeId, 'object-id')
  }

  objectId(plain: Uint8Array): Promise<string> {
    return digestOf(this.#idHash(), plain)
  }

  objectPath(id: string): string {
    return join(this.root, 'objects', id.slice(0, 2), id)
  }

  hasObject(id: string): boolean {
    return existsSync(this.objectPath(id))
  }

  /** A copy that is there already counts only when it reads back; a damaged one is replaced. */
  async putObject(plain: Uint8Array): Promise<{ hash: string; written: boolean }> {
    await breathe()
    const hash = await this.objectId(plain)
    const isIntact =
      this.hasObject(hash) &&
      (await this.checkObject(hash).then(
        () => true,
        () => false,
      ))
    if (!isIntact) {
      const isSmall = plain.length < SMALL_BYTES
      await this.write(this.objectPath(hash), isSmall ? [seal(this.key, plain)] : sealInSlices(this.key, plain))
      this.written.add(hash)
    }
    return { hash, written: !isIntact }
  }

  /** The place of a drive that was pulled out may still be there, so the folder is known by its marker. */
  isThere(): boolean {
    return existsSync(markerPath(this.root))
  }

  /** Never makes the folder anew: where its drive was pulled out, that would fill the computer's own disk. */
  protected async write(path: string, content: Parameters<typeof writeAtomic>[1]): Promise<void> {
    const assertThere = () => {
      if (!this.isThere()) throw new BackupError(FOLDER_GONE)
    }
    assertThere()
    // The drive may be pulled out before the file is opened, too.
    await writeAtomic(path, content, assertThere)
  }

  async getObject(id: string): Promise<Buffer> {
    let whole: Buffer = Buffer.alloc(0)
    await this.#read(id, (slice, at, total) => {
      if (at === 0) whole = slice.length === total ? slice : Buffer.allocUnsafe(total)
      if (whole === slice) return
      whole.set(slice, at)
      freeNow(slice)
    })
    return whole
  }

  /** Proves a piece as `getObject` does, without holding it, and gives its length. Reads none a second time. */
  async checkObject(id: string): Promise<number> {
    const proven = this.memory.proven.get(id)
    if (proven === undefined) return this.#read(id, freeNow)
    // There may be thousands of pieces, and a look that is awaited costs several times as much.
    const pause = breathe()
    if (pause) await pause
    const status = statSync(this.objectPath(id), { bigint: true, throwIfNoEntry: false })
    return status && stampOf(status) === proven ? Number(status.size) - SEAL_BYTES : this.#read(id, freeNow)
  }

  async #read(id: string, take: (slice: Buffer, at: number, total: number) => void): Promise<number> {
    if (!isHash(id)) throw new BackupError('A backup piece has an invalid name.')
    const hash = this.#idHash()
    const stamp = await stat(this.objectPath(id), { bigint: true }).then(stampOf, () => null)
    const length = await unsealFile(this.key, this.objectPath(id), (slice, at, total) => {
      hash.update(slice)
      take(slice, at, total)
    }).catch(error => {
      throw isMissing(error) ? new BackupError(`A piece of the backup is missing (${id.slice(0, 12)}…).`) : error
    })
    if (hash.digest('hex') !== id) throw new BackupError(`A piece of the backup is damaged (${id.slice(0, 12)}…).`)
    if (stamp) this.memory.proven.set(id, stamp)
    return length
  }

  /** Keyed, so that a name doesn't tell whether the folder holds a known file. */
  #idHash(): Hash | Hmac {
    return this.version === 2 ? createHmac('sha256', this.#idKey) : createHash('sha256')
  }
}
