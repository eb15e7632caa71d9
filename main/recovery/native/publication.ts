// Exchanges a companion's files in the store. A chat's folder enters and leaves it whole and flushed, by one rename:
// a folder without its record, as a kill could leave it, would stop the backups of every companion there.
import { lstatSync, mkdirSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { renamePatientlySync } from '../../../ground/files/files-in-use.ts'
import type { NativeFile } from '../../backup/native/native-archive.ts'
import { refuse } from '../../backup/native/native-rules.ts'
import { directory } from '../../backup/native/safe-read.ts'
import { breathe } from '../../system/breathe.ts'
import { temporaryFolders } from '../../system/temporary-folders.ts'
import { writeExclusive } from './store-files.ts'

const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined

/** What is moved as one: the companion's record, and the folder of each chat. */
const unitsOf = (files: NativeFile[]) => new Set(files.map(({ path }) => path.split('/').slice(0, 2).join('/')))

export class Publication {
  /**
   * Takes the former files, under their paths in the store. They are what the runtime gave a companion that is new, so
   * they needn't outlive a kill.
   */
  readonly rollbackFolder: string
  /** Holds the new files until they enter the store. */
  readonly #incoming: string
  readonly #store: string
  readonly #former: Set<string>
  readonly #files: NativeFile[]
  readonly #moves: [from: string, to: string][] = []

  constructor(storageDir: string, before: NativeFile[], files: NativeFile[]) {
    directory(storageDir)
    this.rollbackFolder = temporaryFolders.make('.native-rollback-', storageDir)
    this.#incoming = join(this.rollbackFolder, 'incoming')
    this.#store = storageDir
    this.#former = unitsOf(before)
    this.#files = files
  }

  async install(): Promise<void> {
    const units = unitsOf(this.#files)
    for (const unit of units) {
      await breathe()
      const target = join(this.#store, unit)
      if (exists(target) && !this.#former.has(unit)) refuse('destination path collision')
      directory(exists(dirname(target)) ? dirname(target) : this.#store)
    }
    for (const file of this.#files) await writeExclusive(this.#incoming, file, { flush: true })
    for (const unit of units) if (unit.startsWith('conversations/')) await flushFolder(join(this.#incoming, unit))

    for (const unit of this.#former) await this.#move(join(this.#store, unit), join(this.rollbackFolder, unit))
    for (const unit of units) await this.#move(join(this.#incoming, unit), join(this.#store, unit))
    await this.#flushStore()
  }

  /** When this fails, what wasn't moved back stays in the rollback folder. */
  async undo(): Promise<void> {
    try {
      for (const [from, to] of this.#moves.toReversed()) renamePatientlySync(to, from)
      await this.#flushStore()
    } catch (error) {
      this.keepRollbackFolder()
      throw error
    }
    await this.removeRollbackFolder()
  }

  removeRollbackFolder(): Promise<void> {
    return temporaryFolders.remove(this.rollbackFolder)
  }

  /** For somebody who will look into it. */
  keepRollbackFolder(): void {
    temporaryFolders.forget(this.rollbackFolder)
  }

  async #move(from: string, to: string): Promise<void> {
    await breathe()
    mkdirSync(dirname(to), { recursive: true, mode: 0o700 })
    // A rename would replace it without a word.
    if (exists(to)) refuse('destination path collision')
    renamePatientlySync(from, to)
    this.#moves.push([from, to])
  }

  async #flushStore(): Promise<void> {
    const folders = [join(this.#store, 'agents'), join(this.#store, 'conversations'), this.#store]
    for (const folder of folders.filter(exists)) await flushFolder(folder)
  }
}

/** Beside the event loop, since there may be thousands. Windows can't flush a folder, and doesn't need to. */
async function flushFolder(path: string): Promise<void> {
  if (process.platform === 'win32') return
  const folder = await open(path, 'r')
  await folder.sync().finally(() => folder.close())
}
