// The notes of one memory. Every message asks for all of them, so a file is only read again when it has changed.
import { lstatSync, readdirSync, readFileSync, type Stats } from 'node:fs'
import { join, posix } from 'node:path'
import type { Note } from '../store.ts'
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

export class KnownNotes {
  readonly #folder: string
  #known = new Map<string, Known>()

  constructor(folder: string) {
    this.#folder = folder
  }

  /** In the order of their paths. Imported conversations are none. */
  async read(): Promise<Note[]> {
    const now = new Map<string, Known>()
    const folders = ['']
    const othersGoOn = takingTurns()
    for (const below of folders) {
      for (const item of unlessGone(() => readdirSync(join(this.#folder, below), { withFileTypes: true })) ?? []) {
        const path = posix.join(below, item.name)
        if (item.isDirectory() && item.name !== '.git' && !isImported(path)) folders.push(path)
        const known = item.isFile() && unlessGone(() => this.#look(path))
        if (known) now.set(path, known)
        await othersGoOn()
      }
    }
    this.#known = now
    return [...now].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, { note }]) => note)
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
    return { mark, isSure, note: { relative_path: path, kind, ...contentOf(kind, text) } }
  }
}
