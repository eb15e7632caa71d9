// The folder that the person chose for backups. Everybody reaches it through `openStore`.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { access } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { AdoptedFolder, BackupSettingsInfo } from '../../../bridge/requests/backups.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { BackupError } from '../backup-error.ts'
import { BackupStore } from '../store/backup-store.ts'
import { markerPath } from '../store/folder-keys.ts'
import type { BackupKeyRing } from './backup-keys.ts'

/** The tab asks again for what took longer. */
const MEASURE_MS = 50
/** The lists that the tab reads meanwhile come first. */
const REST_MS = 1000

/**
 * The marker's presence is enough here, whatever it contains.
 */
const isBackupFolder = (folder: string) => existsSync(markerPath(folder))

/** As the marker says it; opening the store tests it. */
function storeIdAt(folder: string): string | null {
  // A marker that is gone, can't be parsed or has no text as its id gives null, so callers have a
  // single case to handle.
  try {
    const { storeId } = JSON.parse(readFileSync(markerPath(folder), 'utf8'))
    return typeof storeId === 'string' ? storeId : null
  } catch {
    return null
  }
}

export class BackupFolder {
  readonly #settings: Settings
  readonly #keys: BackupKeyRing
  readonly #usesFolder: string | undefined
  /** A network drive that is out of reach may hang for minutes: then it isn't there. */
  patienceMs = 5000
  /** The look that is under way. One that hangs is shared by all who ask. */
  #look: { folder: string; finds: Promise<boolean> } | undefined
  /**
   * `bytes` is the last finished count for `root`, and null before the first. `measuring` is there
   * only while a count runs.
   */
  #size: { root: string; bytes: number | null; measuring?: Promise<void> } | undefined

  /** `usesFolder` keeps what cleanups have counted. */
  constructor(settings: Settings, keys: BackupKeyRing, usesFolder?: string) {
    this.#settings = settings
    this.#keys = keys
    this.#usesFolder = usesFolder
  }

  /**
   * Each obstacle has its own message, tested in this order: no folder chosen, no marker in it, no
   * key for it. These looks at the disk are synchronous and would hold up the whole process on a
   * drive that hangs, hence `isThere`.
   */
  openStore(): BackupStore {
    const { folder } = this.#settings.backupSettings()
    if (!folder) throw new BackupError('Choose a backup folder first (Settings → Backups).')
    if (!isBackupFolder(folder)) throw new BackupError("The backup folder isn't there any more. Choose it again.")
    const key = this.#folderKey(folder)
    if (!key) throw new BackupError(this.#missingKeyMessage(storeIdAt(folder)))
    const store = BackupStore.open(folder, key)
    // Named after the store, so that the counts of two backup folders don't get mixed.
    if (this.#usesFolder) store.usesFile = join(this.#usesFolder, store.storeId)
    return store
  }

  /** Whether the chosen folder can be had now. To be asked before the folder is opened for what nobody waits for. */
  async isThere(): Promise<boolean> {
    const { folder } = this.#settings.backupSettings()
    if (!folder) return false
    // A look at another folder says nothing about this one, so a changed choice starts a new look
    // even while the old one hangs.
    if (this.#look?.folder !== folder) {
      // Both outcomes are turned into a value, so this promise never rejects and may be left
      // without a handler.
      const finds = access(markerPath(folder)).then(
        () => true,
        () => false,
      )
      const look = { folder, finds }
      this.#look = look
      void finds.then(() => {
        // A look that ends late, after the folder was changed, must not clear the newer one.
        if (this.#look === look) this.#look = undefined
      })
    }
    // After `patienceMs` the answer is false, but the look goes on and later callers join it. The
    // timer doesn't keep the process alive.
    return Promise.race([this.#look.finds, wait(this.patienceMs, false, { ref: false })])
  }

  async getBackupSettingsInfo(): Promise<BackupSettingsInfo> {
    const isThere = await this.isThere()
    const { folder, includePictures, daily, dailyAt, keepDays, lastRun, lastError } = this.#settings.backupSettings()
    // A folder that is there but can't be opened gives null here: it is reported as not ready, and
    // not as missing.
    const store = isThere ? this.#openIfPossible() : null
    const sizeOnDisk = store && (await this.#measured(store))
    return {
      ...{ folder, ready: store !== null, includePictures, daily, dailyAt, keepDays },
      ...{ missing: folder !== null && !isThere, lastRun, lastError: lastError ?? {}, sizeOnDisk },
      ...(store && !store.opensWithCode() && { codeLost: true }),
    }
  }

  /** Takes a backup folder as it is, or makes an empty folder one. */
  adoptBackupFolder(folder: string): Omit<AdoptedFolder, 'folder'> {
    // The choice is saved before the key is looked up. Unlocking works on the chosen folder, so it
    // needs this even when the key is lacking.
    if (isBackupFolder(folder)) {
      this.#settings.updateBackupSettings({ folder })
      return { recoveryCode: null, needsRecoveryCode: !this.#folderKey(folder) }
    }
    if (existsSync(folder) && readdirSync(folder).length > 0) {
      throw new BackupError(
        'Pick an empty folder (or one that already holds a Tallowmere backup), so nothing else gets mixed in with it.',
      )
    }
    // If the key can't be remembered, the callback throws and the line below isn't reached, so the
    // folder chosen before stays chosen.
    const { recoveryCode } = BackupStore.create(folder, (storeId, key) => this.#keys.rememberBackupKey(storeId, key))
    this.#settings.updateBackupSettings({ folder })
    return { recoveryCode, needsRecoveryCode: false }
  }

  async unlockBackupFolder(recoveryCode: string): Promise<BackupSettingsInfo> {
    // The code is tried first. A wrong one throws here, before the key ring is touched.
    const { store, key } = BackupStore.openWithRecoveryCode(this.#chosenFolder(), recoveryCode)
    this.#keys.rememberBackupKey(store.storeId, key)
    return this.getBackupSettingsInfo()
  }

  async newBackupRecoveryCode(): Promise<{ recoveryCode: string }> {
    const folder = this.#chosenFolder()
    const key = this.#folderKey(folder)
    // Asked only with a key in hand, because `openStore` would throw its own message without one.
    const writeProblem = key && (await this.openStore().writeProblem())
    if (writeProblem) throw new BackupError(writeProblem)
    // The folder's key stays the same and only the code that opens it changes, so computers that
    // already hold the key aren't affected.
    if (key) return { recoveryCode: BackupStore.rewrapRecoveryCode(folder, key) }
    const problem = this.#keys.backupKeyringProblem()
    // Three cases: the ring itself has a problem, the ring holds a key that can't be opened, or
    // there is simply no key, which adds no detail.
    let detail = problem ? ` (${problem})` : ''
    if (!problem && this.#isUnreadable(storeIdAt(folder))) {
      detail = ' (this computer keeps one, but its keychain can no longer open it)'
    }
    throw new BackupError(
      `This computer doesn't hold this backup's key${detail}, so it can't make a new code. Open the folder with the old code first, on a computer that has it.`,
    )
  }

  #openIfPossible(): BackupStore | null {
    try {
      return this.openStore()
    } catch {
      return null
    }
  }

  /** Nobody waits until hundreds of thousands of pieces are counted: then it's the size of the last time, or none yet. */
  async #measured(store: BackupStore): Promise<number | null> {
    if (this.#size?.root !== store.root) this.#size = { root: store.root, bytes: null }
    // Kept in a local variable, so that a count still running for an earlier folder writes its
    // result into that folder's object and not into the new one.
    const size = this.#size
    const began = performance.now()
    let resting: Promise<void> | undefined
    // Called between steps of the count. It lets the first 50 ms run freely, then returns one
    // shared pause of a second. Once that is over the same settled promise comes back, so the
    // count is held up once and not at each step.
    const rest = () => {
      if (performance.now() - began > MEASURE_MS) resting ??= wait(REST_MS, undefined, { ref: false })
      return resting
    }
    // Whoever asks during a count joins it. A failed count is passed over and leaves the last
    // number standing, and in both cases `measuring` is removed so that the next call counts
    // again.
    size.measuring ??= store
      .sizeOnDisk(rest)
      .then(bytes => void (size.bytes = bytes))
      .catch(() => {})
      .finally(() => delete size.measuring)
    // A count that ends within 50 ms shows its new number at once. A longer one shows the previous
    // number or null, and its result is there for a later call.
    await Promise.race([size.measuring, wait(MEASURE_MS, undefined, { ref: false })])
    return size.bytes
  }

  #chosenFolder(): string {
    const { folder } = this.#settings.backupSettings()
    if (!folder || !isBackupFolder(folder)) throw new BackupError('Choose the backup folder first.')
    return folder
  }

  #folderKey(folder: string): Buffer | null {
    const storeId = storeIdAt(folder)
    return storeId ? this.#keys.backupKeyFor(storeId) : null
  }

  #isUnreadable(storeId: string | null): boolean {
    return storeId !== null && this.#keys.backupKeyUnreadable(storeId)
  }

  #missingKeyMessage(storeId: string | null): string {
    // Asked first, because with a ring that can't be read neither of the sentences below could be
    // known to be true.
    const problem = this.#keys.backupKeyringProblem()
    if (problem) {
      return `Tallowmere can't tell whether this computer has the key for that backup folder, because ${problem}. Unlock the folder with the recovery code, or fix that file first.`
    }
    return this.#isUnreadable(storeId)
      ? "This computer keeps a key for that backup folder but can't open it any more (its keychain changed). Unlock the folder with the recovery code."
      : "This computer doesn't have the key for that backup folder. Unlock it with the recovery code."
  }
}
