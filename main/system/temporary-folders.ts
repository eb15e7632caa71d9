// Folders that hold a companion's data for a while, mostly in the clear. Each is noted down for as long as it is there,
// so that the next start removes what a killed application has left.
import { randomUUID } from 'node:crypto'
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { lstat, readdir, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

const WHOLLY = { recursive: true, force: true, maxRetries: 5 }

export class TemporaryFolders {
  #notesFolder: string | undefined
  /** The note of each folder of this run. */
  readonly #notes = new Map<string, string>()

  /** Keeps its notes there from now on, and removes the folders that earlier notes name. Never fails. */
  async removeLeftovers(notesFolder: string): Promise<void> {
    this.#notesFolder = notesFolder
    for (const name of await readdir(notesFolder).catch(() => [])) {
      const note = join(notesFolder, name)
      if ([...this.#notes.values()].includes(note)) continue
      await removeNoted(note).catch(error => console.warn(`[tallowmere] a temporary folder stays: ${error.message}`))
    }
  }

  /** Gives the real path of a new folder that only its owner can open. */
  make(prefix: string, parent = tmpdir()): string {
    return this.note(realpathSync(mkdtempSync(join(parent, prefix))))
  }

  /** For a folder that the caller is about to make. */
  note(folder: string): string {
    if (this.#notesFolder === undefined) return folder
    const note = join(this.#notesFolder, randomUUID())
    mkdirSync(this.#notesFolder, { recursive: true, mode: 0o700 })
    // As JSON: half a path would name a folder further up.
    writeFileSync(note, JSON.stringify(folder), { mode: 0o600 })
    this.#notes.set(folder, note)
    return folder
  }

  async remove(folder: string): Promise<void> {
    await rm(folder, WHOLLY)
    this.forget(folder)
  }

  /** Leaves the folder as it is, also at the next start. */
  forget(folder: string): void {
    const note = this.#notes.get(folder)
    if (note) rmSync(note, { force: true })
    this.#notes.delete(folder)
  }
}

/** The note goes last, so that what can't be removed now is tried again at the next start. */
async function removeNoted(note: string): Promise<void> {
  const folder = await readFile(note, 'utf8')
    .then(JSON.parse)
    .catch(() => '')
  const status = await lstat(folder).catch(() => null)
  // Where everybody has their temporary files, the name may be somebody else's by now.
  if (status?.isDirectory() && status.uid === (process.getuid?.() ?? status.uid)) await rm(folder, WHOLLY)
  await rm(note, { force: true })
}

export const temporaryFolders = new TemporaryFolders()
