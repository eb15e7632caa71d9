import { type FSWatcher, watch } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, relative, sep } from 'node:path'

/** Changes that come close together are told as one. */
const GATHER_MS = 100
/** The system has a limited number of watches for everybody. */
const MOST_FOLDERS = 500

/** Tells of changed files in memory folders, whoever changes them; the repositories inside are left out. */
export class MemoryWatch {
  readonly #tell: (agentId: string, paths: string[]) => void
  readonly #watched = new Map<string, Map<string, FSWatcher>>()
  readonly #changed = new Map<string, Set<string>>()
  #timer: NodeJS.Timeout | null = null

  constructor(tell: (agentId: string, paths: string[]) => void) {
    this.#tell = tell
  }

  async add(agentId: string, root: string): Promise<void> {
    if (this.#watched.has(agentId)) return
    this.#watched.set(agentId, new Map())
    await this.#addFolder(agentId, root, root)
  }

  remove(agentId: string): void {
    for (const watcher of this.#watched.get(agentId)?.values() ?? []) watcher.close()
    this.#watched.delete(agentId)
    this.#changed.delete(agentId)
  }

  /** For a change that is known already; it is told once, even when the disk reports it too. */
  note(agentId: string, paths: string[]): void {
    const changed = this.#changed.get(agentId) ?? new Set()
    for (const path of paths) changed.add(path)
    this.#changed.set(agentId, changed)
    this.#timer ??= setTimeout(() => this.#flush(), GATHER_MS)
  }

  close(): void {
    if (this.#timer) clearTimeout(this.#timer)
    for (const agentId of [...this.#watched.keys()]) this.remove(agentId)
  }

  #flush(): void {
    this.#timer = null
    const changed = [...this.#changed]
    this.#changed.clear()
    for (const [agentId, paths] of changed) this.#tell(agentId, [...paths].sort())
  }

  async #addFolder(agentId: string, root: string, folder: string): Promise<void> {
    const watchers = this.#watched.get(agentId)
    if (!watchers || watchers.has(folder) || watchers.size >= MOST_FOLDERS) return
    try {
      const watcher = watch(folder, { persistent: false }, (event, name) => {
        if (!name || (folder === root && name === '.git')) return
        const path = join(folder, name)
        this.note(agentId, [relative(root, path).split(sep).join('/')])
        if (event !== 'rename') return
        this.#drop(agentId, path)
        void this.#addFolder(agentId, root, path)
      })
      watcher.on('error', () => this.#drop(agentId, folder))
      watchers.set(folder, watcher)
      const items = await readdir(folder, { withFileTypes: true })
      for (const item of items) {
        if (item.isDirectory() && item.name !== '.git') await this.#addFolder(agentId, root, join(folder, item.name))
      }
    } catch {
      // A file, a folder that has gone again, or no watches left: the runtime's own changes are still told.
      this.#drop(agentId, folder)
    }
  }

  #drop(agentId: string, folder: string): void {
    const watchers = this.#watched.get(agentId)
    watchers?.get(folder)?.close()
    watchers?.delete(folder)
  }
}
