// A pin keeps a snapshot from cleanup while a recovery depends on it. Several computers may share the folder.
import { randomUUID } from 'node:crypto'
import { closeSync, existsSync, fsyncSync, openSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { errorCode, isDiskFull } from '../../../ground/error-code.ts'
import { syncRecoveryDirectory } from '../../../ground/files/atomic-file.ts'
import { isOsJunkFile } from '../../../ground/files/os-junk.ts'
import { writeDurable } from '../../system/durable-file.ts'
import { BackupError } from '../backup-error.ts'
import { indentedJson, namesIn } from './folder-files.ts'
import { isSnapshotId } from './snapshot-format.ts'
import { SnapshotStore } from './snapshot-store.ts'

export interface SnapshotPin {
  id: string
  agentId: string
  snapshotId: string
  at: string
  reason: string
  /** The companion that a restore made from the snapshot. */
  destinationAgentId?: string
}

const LOCK_HELD =
  'Another Tallowmere is tidying or restoring from this backup folder. Try again when it has finished. If no other Tallowmere uses this folder, delete the file pins.lock in it.'

const isPinId = (text: string) => /^[0-9a-f-]{36}$/.test(text)

export class PinningStore extends SnapshotStore {
  /**
   * Keeps pinning and retiring apart. A lock is never taken over, since its owner may be another computer; so the work
   * is done in one step, which no quit can come between.
   */
  withPinLock<Result>(work: () => Result): Result {
    const path = join(this.root, 'pins.lock')
    const token = randomUUID()
    takeLock(path, token)
    try {
      return work()
    } finally {
      releaseLock(path, token)
    }
  }

  pin(agentId: string, snapshotId: string, reason: string, destinationAgentId?: string): SnapshotPin {
    return this.withPinLock(() => {
      this.readSnapshot(agentId, snapshotId)
      this.pins()
      const pin = { id: randomUUID(), agentId, snapshotId, at: new Date().toISOString(), reason }
      return this.#write({ ...pin, ...(destinationAgentId !== undefined && { destinationAgentId }) })
    })
  }

  updatePin(id: string, destinationAgentId: string): SnapshotPin {
    const file = this.#pinFile(id)
    if (!existsSync(file)) throw new BackupError("That protection isn't in this backup folder any more.")
    return this.#write({ ...readPin(file, id), destinationAgentId })
  }

  unpin(id: string): void {
    rmSync(this.#pinFile(id), { force: true })
    if (existsSync(this.#pinsDir)) syncRecoveryDirectory(this.#pinsDir)
  }

  /** All of them, or a failure: what can't be read may be a pin. */
  pins(): SnapshotPin[] {
    const names = namesIn(this.#pinsDir).filter(name => !name.endsWith('.tmp') && !isOsJunkFile(name))
    return names.map(name => {
      const id = name.slice(0, -5)
      if (name.endsWith('.json') && isPinId(id)) return readPin(join(this.#pinsDir, name), id)
      throw new BackupError(
        `The backup folder has a file Tallowmere doesn't recognise in its "pins" folder (${name.slice(0, 80)}). Move it out of there and try again; nothing was changed.`,
      )
    })
  }

  get #pinsDir(): string {
    return join(this.root, 'pins')
  }

  #pinFile(id: string): string {
    if (!isPinId(id)) throw new BackupError("That isn't a protection name.")
    return join(this.#pinsDir, `${id}.json`)
  }

  #write(pin: SnapshotPin): SnapshotPin {
    writeDurable(this.#pinFile(pin.id), indentedJson(pin))
    return pin
  }
}

function readPin(file: string, id: string): SnapshotPin {
  try {
    const pin = JSON.parse(readFileSync(file, 'utf8'))
    if (pin.id === id && typeof pin.agentId === 'string' && isSnapshotId(pin.snapshotId)) return pin
  } catch {
    // Told below, like any other damage.
  }
  throw new BackupError('A protection in this backup folder is damaged.')
}

function takeLock(path: string, token: string): void {
  let file: number
  try {
    file = openSync(path, 'wx', 0o600)
  } catch (error) {
    throw errorCode(error) === 'EEXIST' ? new BackupError(LOCK_HELD) : error
  }
  try {
    try {
      writeFileSync(file, JSON.stringify({ host: hostname(), pid: process.pid, token }))
      fsyncSync(file)
    } finally {
      closeSync(file)
    }
  } catch (error) {
    if (!isDiskFull(error)) {
      rmSync(path, { force: true })
      throw error
    }
    // On a full disk the lock stays an empty file. It locks as well, and the cleanup that makes room needs it.
    truncateSync(path)
  }
}

function releaseLock(path: string, token: string): void {
  try {
    const lock = readFileSync(path, 'utf8')
    if (lock === '' || JSON.parse(lock).token === token) rmSync(path)
  } catch {
    // Somebody has removed it, or it's another's by now.
  }
}
