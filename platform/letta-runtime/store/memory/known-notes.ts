// The notes of one memory. Every message asks for some of them, so a file is only read again when it has changed.
import { lstatSync, readdirSync, readFileSync, type Stats } from 'node:fs'
import { join, posix } from 'node:path'
import type { Note, NoteFile } from '../store.ts'
import { takingTurns } from '../taking-turns.ts'
import { contentOf, isImported, kindOf, LARGEST_TEXT, textOf, unlessGone } from './memory-files.ts'

/** Of a file that was changed just before it was read, the clock of some disks can't tell the next change. */
const SURE_AFTER_MS = 2_000

interface Known {
  mark: string
  isSure: boolean
  note: Note
}

const markOf = ({ ino, size, mtimeMs, ctimeMs }: Stats) => [ino, size, mtimeMs, ctimeMs].join()

const byPath = (one: NoteFile, other: NoteFile) => (one.relative_path < other.relative_path ? -1 : 1)

export class KnownNotes {
  readonly #folder: string
  readonly #known = new Map<string, Known>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** In the order of their paths. Imported conversations are none. */
  async read(choose = (files: NoteFile[]) => files): Promise<Note[]> {
    const othersGoOn = takingTurns()
    const files = await this.#files(othersGoOn)
    const notes: Note[] = []
    for (const { relative_path } of choose(files)) {
      const known = unlessGone(() => this.#look(relative_path))
      if (known) notes.push(known.note)
      await othersGoOn()
    }
    const paths = new Set(files.map(file => file.relative_path))
    for (const path of this.#known.keys()) if (!paths.has(path)) this.#known.delete(path)
    return notes.sort(byPath)
  }

  async #files(othersGoOn: () => Promise<void>): Promise<NoteFile[]> {
    const files: NoteFile[] = []
    const folders = ['']
    for (const below of folders) {
      for (const item of unlessGone(() => readdirSync(join(this.#folder, below), { withFileTypes: true })) ?? []) {
        const path = posix.join(below, item.name)
        if (item.isDirectory() && item.name !== '.git' && !isImported(path)) folders.push(path)
        if (item.isFile()) files.push({ relative_path: path, kind: kindOf(path) })
      }
      await othersGoOn()
    }
    return files.sort(byPath)
  }

  #look(path: string): Known {
    const file = join(this.#folder, path)
    const stats = lstatSync(file)
    const mark = markOf(stats)
    const known = this.#known.get(path)
    if (known?.isSure && known.mark === mark) return known
    const kind = kindOf(path)
    const isSure = Date.now() - Math.max(stats.mtimeMs, stats.ctimeMs) > SURE_AFTER_MS
    const isText = kind === 'markdown' || (kind === 'other' && stats.size <= LARGEST_TEXT)
    const text = isText ? textOf(readFileSync(file)) : null
    const now = { mark, isSure, note: { relative_path: path, kind, ...contentOf(kind, text) } }
    this.#known.set(path, now)
    return now
  }
}
