// This computer's key ring: the data key of every backup folder that it has opened, sealed by protected storage.
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { errorCode, isMissing } from '../../../ground/error-code.ts'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { protectedStorageMessage } from '../../settings/secrets.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { temporaryBeside } from '../../system/durable-file.ts'
import { flushFolderIfPossible, indentedJson } from '../store/folder-files.ts'

/** A key could not be kept. */
export class BackupKeyStorageError extends Error {}

/**
 * Maps a store id to the text that lies in the file: `enc:` starts a sealed key, `plain:` one in
 * bare base64. A text with neither start gives no key.
 */
type Ring = Record<string, string>
type Sealing = Pick<Settings, 'protectedStorageProblem' | 'sealSecret' | 'openSecret'>

/**
 * Nothing is cached: each question and each change reads the file again, so what is on the disk
 * always decides.
 */
export class BackupKeyRing {
  readonly #path: string
  readonly #sealing: Sealing

  constructor(path: string, sealing: Sealing) {
    this.#path = path
    this.#sealing = sealing
  }

  /** A clause for the caller's sentence; null when the ring can be used. */
  backupKeyringProblem(): string | null {
    return this.#readRing().problem
  }

  /**
   * The order matters. Protected storage is asked first, then the old ring is read, then the key
   * is sealed, and only then is anything written. A failure in one of the first three steps leaves
   * the file as it was.
   */
  rememberBackupKey(storeId: string, key: Buffer): void {
    const unprotected = this.#sealing.protectedStorageProblem()
    if (unprotected) throw new BackupKeyStorageError(protectedStorageMessage(unprotected, "this backup's key"))
    const { ring, problem } = this.#readRing()
    if (!ring) {
      throw new BackupKeyStorageError(
        `Tallowmere didn't save this backup's key, because ${problem}. Saving a new one would have thrown away the keys for every other backup folder on this computer. Nothing was changed.`,
      )
    }
    // The ring is written whole, with the other folders' entries carried over. A key already held
    // for this store id is replaced.
    this.#writeRing({ ...ring, [storeId]: this.#sealed(key) })
  }

  /**
   * Null has several causes: a ring that can't be read, no entry, or an entry that yields no
   * bytes. `backupKeyUnreadable` tells a lost key from one that was never there.
   */
  backupKeyFor(storeId: string): Buffer | null {
    const stored = this.#readRing().ring?.[storeId]
    if (typeof stored !== 'string') return null
    let text = ''
    if (stored.startsWith('enc:')) text = this.#sealing.openSecret(stored)
    // Earlier versions wrote keys in the clear.
    else if (stored.startsWith('plain:')) text = stored.slice('plain:'.length)
    // Decoding base64 doesn't throw on odd characters but skips them, so a useless text shows only
    // by its length of 0.
    const key = Buffer.from(text, 'base64')
    return key.length > 0 ? key : null
  }

  /** There may be a key, and it can't be had. */
  backupKeyUnreadable(storeId: string): boolean {
    const { ring } = this.#readRing()
    // An unreadable ring gives true, since the key may be in it; a sound ring without this id
    // gives false. `hasOwn` keeps an id such as `constructor` from being found on the prototype.
    return !ring || (Object.hasOwn(ring, storeId) && ring[storeId] !== '' && !this.backupKeyFor(storeId))
  }

  /**
   * `sealSecret` takes text, hence the base64, which `backupKeyFor` undoes after opening.
   */
  #sealed(key: Buffer): string {
    try {
      return this.#sealing.sealSecret(key.toString('base64'))
    } catch {
      throw new BackupKeyStorageError(
        "This computer's protected storage refused to keep this backup's key. Nothing was saved in the clear.",
      )
    }
  }

  #readRing(): { ring: Ring | null; problem: string | null } {
    const damaged = (how: string) => ({ ring: null, problem: `this computer's list of backup keys ${how}` })
    let ring: unknown
    try {
      ring = parseJson(readFileSync(this.#path, 'utf8'))
    } catch (error) {
      // A missing file counts as an empty ring, so that the first key can be saved. Any other
      // failure gives a null ring, which keeps `rememberBackupKey` from writing over keys it
      // couldn't read.
      if (isMissing(error)) return { ring: {}, problem: null }
      return damaged(`could not be read (${errorCode(error) ?? 'unknown'})`)
    }
    if (ring === undefined) return damaged('is damaged')
    // One value that isn't a text spoils the whole ring.
    const isSound = isRecord(ring) && Object.values(ring).every(value => typeof value === 'string')
    return isSound ? { ring: ring as Ring, problem: null } : damaged('is not in the expected form')
  }

  #writeRing(ring: Ring): void {
    try {
      mkdirSync(dirname(this.#path), { recursive: true })
      writeFileAtomically(this.#path, indentedJson(ring), { temporary: temporaryBeside(this.#path) })
    } catch (cause) {
      throw new BackupKeyStorageError(
        "This computer couldn't save its list of backup keys, so nothing was changed. Check free space and permissions in Tallowmere's app data folder.",
        { cause },
      )
    }
    // Stands outside the `try`: the new ring is in its place by now, so the message that nothing
    // was changed would be untrue.
    flushFolderIfPossible(dirname(this.#path))
  }
}
