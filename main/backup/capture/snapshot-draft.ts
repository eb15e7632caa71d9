import type { BackupNote, BackupNoteCode } from '../../../bridge/records/backup-notes.ts'
import { BackupError } from '../backup-error.ts'
import { PathCollision, safePath, UnusablePath } from '../safe-paths.ts'
import type { PieceStore } from '../store/piece-store.ts'
import type { SnapshotEntry } from '../store/snapshot-format.ts'

/** As the systems that tell neither capitals nor the two ways of writing an accent apart see a name. */
export const folded = (path: string) => path.normalize('NFC').toLowerCase()

/** A snapshot while it's being captured: its entries so far, and what it will have to say that it lacks. */
export class SnapshotDraft {
  entries: SnapshotEntry[] = []
  readonly notes: BackupNote[] = []
  readonly #store: PieceStore
  readonly #signal: AbortSignal | undefined
  readonly #files = new Set<string>()
  readonly #folders = new Set<string>()

  constructor(store: PieceStore, signal?: AbortSignal) {
    this.#store = store
    this.#signal = signal
  }

  note(code: BackupNoteCode, text: string): void {
    this.notes.push({ text, code })
  }

  async put(path: string, kind: string, bytes: Uint8Array): Promise<void> {
    safePath(path.replace(/^conversations\/main:/, 'conversations/main-'))
    this.#register(path)
    this.entries.push(await this.store(path, kind, bytes))
  }

  putJson(path: string, kind: string, value: unknown): Promise<void> {
    return this.put(path, kind, Buffer.from(JSON.stringify(value, null, 1)))
  }

  /** For a file that a person or a companion named: one that no backup can hold is told so that it can be renamed. */
  async putNamed(what: string, folder: string, name: string, kind: string, read: () => Promise<Uint8Array>) {
    try {
      await this.put(`${folder}/${safePath(name)}`, kind, await read())
    } catch (error) {
      throw error instanceof UnusablePath ? unusableName(what, name, error) : error
    }
  }

  /** Stores a piece that is entered later, or never. */
  async store(path: string, kind: string, bytes: Uint8Array, file?: object): Promise<SnapshotEntry> {
    this.#signal?.throwIfAborted()
    const { hash } = await this.#store.putObject(bytes)
    if (file) this.#store.memory.pieces.set(file, { hash, size: bytes.length })
    return { path, hash, size: bytes.length, kind }
  }

  /** The entry for a file of this computer whose piece an earlier backup has stored, when that is still sound. */
  async storedBefore(path: string, kind: string, file: object): Promise<SnapshotEntry | null> {
    const piece = this.#store.memory.pieces.get(file)
    if (!piece) return null
    const isSound = await this.#store.checkObject(piece.hash).then(
      length => length === piece.size,
      () => false,
    )
    return isSound ? { path, ...piece, kind } : null
  }

  /** Enters a piece that is stored already. */
  carry(entry: SnapshotEntry): void {
    this.#register(entry.path)
    this.entries.push({ ...entry })
  }

  drop(paths: string[]): void {
    const dropped = new Set(paths)
    this.entries = this.entries.filter(entry => !dropped.has(entry.path))
    for (const path of paths) this.#files.delete(folded(path))
  }

  #register(path: string): void {
    const file = folded(path)
    const folders = [...file.matchAll(/\//g)].map(({ index }) => file.slice(0, index))
    if (this.#files.has(file) || this.#folders.has(file) || folders.some(folder => this.#files.has(folder))) {
      throw new PathCollision(`Backup path namespace collision: ${path}`)
    }
    this.#files.add(file)
    for (const folder of folders) this.#folders.add(folder)
  }
}

function unusableName(what: string, name: string, error: UnusablePath): BackupError {
  const named = `${what} ${JSON.stringify(name.slice(0, 200))}`
  return new BackupError(
    error instanceof PathCollision
      ? `${named} has the same name as another one apart from capitals, and a backup can't hold both. Rename one of them, then back up again.`
      : `${named} has a name a backup can't hold. Names can't contain : ? * " < > | or \\, end in a dot or a space, or be a reserved Windows name such as CON or AUX. Rename it, then back up again.`,
    'unusable-name',
  )
}
