// The files of one memory. Every message asks for some of them, and the window for all after each change, so a file is
// only read again when it has changed.
import { lstatSync, readdirSync, type Stats } from 'node:fs'
import { join, posix } from 'node:path'
import type { MemoryEntry, Note, NoteFile } from '../store.ts'
import { takingTurns } from '../taking-turns.ts'
import {
  type FileSaid,
  isImported,
  isMemorys,
  kindOf,
  memoryPaths,
  readSaid,
  references,
  unlessGone,
} from './memory-files.ts'

/** Of a file that was changed just before it was read, the clock of some disks can't tell the next change. */
const SURE_AFTER_MS = 2_000

interface Known {
  mark: string
  isSure: boolean
  said: FileSaid
}

const markOf = ({ ino, size, mtimeMs, ctimeMs }: Stats) => [ino, size, mtimeMs, ctimeMs].join()

const byPath = (one: NoteFile, other: NoteFile) => (one.relative_path < other.relative_path ? -1 : 1)

export class KnownFiles {
  readonly #folder: string
  readonly #known = new Map<string, Known>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** All that there is. With `excerpts`, imported conversations come without all but their first words. */
  async list(excerpts = false): Promise<MemoryEntry[]> {
    const paths = await memoryPaths(this.#folder)
    const known = new Set(paths)
    const entries: MemoryEntry[] = []
    const othersGoOn = takingTurns()
    for (const path of paths) {
      const said = unlessGone(() => this.#look(path, excerpts))
      if (said) entries.push(entryOf(said, known))
      await othersGoOn()
    }
    this.#keep(path => known.has(path))
    return entries
  }

  /** The notes, in the order of their paths. Imported conversations are none. */
  async notes(choose = (files: NoteFile[]) => files): Promise<Note[]> {
    const othersGoOn = takingTurns()
    const files = await this.#files(othersGoOn)
    const notes: Note[] = []
    for (const { relative_path } of choose(files)) {
      const said = unlessGone(() => this.#look(relative_path))
      if (said) notes.push(noteOf(said))
      await othersGoOn()
    }
    const paths = new Set(files.map(file => file.relative_path))
    this.#keep(path => paths.has(path) || isImported(path))
    return notes.sort(byPath)
  }

  async #files(othersGoOn: () => Promise<void>): Promise<NoteFile[]> {
    const files: NoteFile[] = []
    const folders = ['']
    for (const below of folders) {
      for (const item of unlessGone(() => readdirSync(join(this.#folder, below), { withFileTypes: true })) ?? []) {
        if (!isMemorys(item.name)) continue
        const path = posix.join(below, item.name)
        if (item.isDirectory() && !isImported(path)) folders.push(path)
        if (item.isFile()) files.push({ relative_path: path, kind: kindOf(path) })
      }
      await othersGoOn()
    }
    return files.sort(byPath)
  }

  #keep(isThere: (path: string) => boolean): void {
    for (const path of this.#known.keys()) if (!isThere(path)) this.#known.delete(path)
  }

  #look(path: string, excerpts = false): FileSaid {
    const stats = lstatSync(join(this.#folder, path))
    // The whole of a long history is too much to keep.
    if (!excerpts && isImported(path)) return readSaid(this.#folder, path, stats.size, false)
    const mark = markOf(stats)
    const known = this.#known.get(path)
    if (known?.isSure && known.mark === mark) return known.said
    const isSure = Date.now() - Math.max(stats.mtimeMs, stats.ctimeMs) > SURE_AFTER_MS
    const said = readSaid(this.#folder, path, stats.size, excerpts)
    this.#known.set(path, { mark, isSure, said })
    return said
  }
}

const noteOf = ({ size: _, links: __, told, ...note }: FileSaid): Note => ({ ...note, content: told })

function entryOf(said: FileSaid, known: ReadonlySet<string>): MemoryEntry {
  const { name: _, links: __, told: ___, ...entry } = said
  return { ...entry, references: references(said, known) }
}
