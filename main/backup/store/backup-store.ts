// An opened backup folder. It is encrypted and self-contained: with its recovery code it opens on any computer.
//
//     tallowmere-backup.json, keys/recovery.json     folder-keys.ts
//     objects/<xx>/<id>                              piece-store.ts
//     companions/<companion>/snapshots/<time>.json   snapshot-store.ts
//     pins/<id>.json, pins.lock                      pins.ts

import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { BackupCheck } from '../../../bridge/requests/backups.ts'
import { isDiskFull } from '../../../ground/error-code.ts'
import { diskBytes } from '../folder-size.ts'
import { type Cleanup, type CleanupOptions, prune } from './cleanup.ts'
import {
  type KeyKeeper,
  openFolder,
  openFolderWithCode,
  opensWithCode,
  rewrapRecoveryCode,
  setUpFolder,
  setUpThrowAwayFolder,
} from './folder-keys.ts'
import { FOLDER_GONE } from './piece-store.ts'
import { PinningStore } from './pins.ts'
import { type CheckOptions, checkSnapshot } from './snapshot-check.ts'

export class BackupStore extends PinningStore {
  static create(root: string, keep?: KeyKeeper): { store: BackupStore; recoveryCode: string; key: Buffer } {
    const folder = setUpFolder(root, keep)
    return { store: new BackupStore(folder), recoveryCode: folder.recoveryCode, key: folder.key }
  }

  static throwAway(root: string): BackupStore {
    return new BackupStore(setUpThrowAwayFolder(root))
  }

  static open(root: string, key: Buffer): BackupStore {
    return new BackupStore(openFolder(root, key))
  }

  static openWithRecoveryCode(root: string, code: string): { store: BackupStore; key: Buffer } {
    const folder = openFolderWithCode(root, code)
    return { store: new BackupStore(folder), key: folder.key }
  }

  static rewrapRecoveryCode = rewrapRecoveryCode

  /** Gives way to other work all along. Fails only when the snapshot itself can't be read. */
  async verify(agentId: string, snapshotId: string, options?: CheckOptions): Promise<BackupCheck> {
    return checkSnapshot(this, await this.readSnapshotPatiently(agentId, snapshotId), options)
  }

  /** Whether a snapshot that has passed its check is still as it was then. Reads what has changed since. */
  async isStillSound(agentId: string, snapshotId: string, signal?: AbortSignal): Promise<boolean> {
    const { sound } = this.memory
    if (sound?.agentId !== agentId || sound.id !== snapshotId) return false
    const file = await this.readSnapshotPatiently(agentId, snapshotId).catch(() => null)
    if (!file) return false
    for (const piece of sound.pieces) {
      signal?.throwIfAborted()
      try {
        await this.checkObject(piece)
      } catch {
        return false
      }
    }
    return true
  }

  /** Never fails: what it had to hold back stands in the result. */
  prune(keepDays: number, now = Date.now(), options?: CleanupOptions): Promise<Cleanup> {
    return prune(this, keepDays, now, options)
  }

  /** Why nothing can be written into the folder, in a sentence; null when it can. */
  async writeProblem(): Promise<string | null> {
    const probe = join(this.root, 'write-check.tmp')
    try {
      await this.write(probe, ' '.repeat(4096))
      await rm(probe, { force: true })
      return null
    } catch (error) {
      if (!this.isThere()) return FOLDER_GONE
      return isDiskFull(error)
        ? 'The drive with the backup folder is full. Make some room on it, then try again.'
        : "The backup folder can't be written to. Make it writable, or choose a copy of it on another drive, then try again."
    }
  }

  opensWithCode(): boolean {
    return opensWithCode(this.root, this.key)
  }

  sizeOnDisk(rest?: () => Promise<void> | undefined): Promise<number> {
    return diskBytes(this.root, rest)
  }
}
