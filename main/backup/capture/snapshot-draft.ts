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
  async putNamed(
    what: string,
    folder: string,
    name: string,
    kind: string,
    read: () => Promise<Uint8Array>,
    stamp: string | null = null,
  ) {
    try {
      const path = `${folder}/${safePath(name)}`
      if (!(await this.carryKnown(path, kind, stamp))) await this.putStamped(path, kind, stamp, await read())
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
    return piece && (await this.#isSound(piece)) ? { path, hash: piece.hash, size: piece.size, kind } : null
  }

  /** Enters what an earlier backup has stored when its `stamp` is still the same and its piece sound; else gives false. */
  async carryKnown(path: string, kind: string, stamp: string | null): Promise<boolean> {
    const known = this.#store.memory.stamped.get(path)
    if (!known || known.stamp !== stamp || !(await this.#isSound(known))) return false
    this.carry({ path, hash: known.hash, size: known.size, kind })
    return true
  }

  /** `stamp` was taken before the bytes were read, so that a change meanwhile is found the next time. Null tells nothing. */
  async putStamped(path: string, kind: string, stamp: string | null, bytes: Uint8Array): Promise<void> {
    const { stamped } = this.#store.memory
    stamped.delete(path)
    await this.put(path, kind, bytes)
    const { hash, size } = this.entries.at(-1)!
    if (stamp !== null) stamped.set(path, { hash, size, stamp })
  }

  #isSound({ hash, size }: Pick<SnapshotEntry, 'hash' | 'size'>): Promise<boolean> {
    return this.#store.checkObject(hash).then(
      length => length === size,
      () => false,
    )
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
