// A companion's history repository while an import writes to it: gently, and nothing that is there already.
import { sha256 } from '../../../system/sha256.ts'
import { entryFromText, type HistoryIndexEntry, isConversationFile } from '../files/history-indexes.ts'
import { ImportCheckpoint, UNCERTAIN } from './checkpoint.ts'
import type { HistoryCloudAccess } from './cloud-access.ts'
import { ensureFile } from './ensure-file.ts'
import { type HistoryManifest, MANIFEST_PATH, type ManifestEntry, manifestText, readManifest } from './manifest.ts'

const GAP_MS = 300

interface Found {
  manifest: HistoryManifest
  listed: Set<string>
  checkpoint: ImportCheckpoint
}

export class HistoryRepository {
  readonly counts = { written: 0, unchanged: 0 }
  readonly manifest: HistoryManifest
  readonly #cloud: HistoryCloudAccess
  readonly #id: string
  readonly #listed: Set<string>
  readonly #checkpoint: ImportCheckpoint
  #hasUploaded = false

  private constructor(cloud: HistoryCloudAccess, id: string, { manifest, listed, checkpoint }: Found) {
    this.#cloud = cloud
    this.#id = id
    this.manifest = manifest
    this.#listed = listed
    this.#checkpoint = checkpoint
    // A stopped import may have replaced a file, also one that this import doesn't bring.
    for (const [path, sha] of checkpoint.files) {
      const entry = manifest.files.get(path)
      if (entry) entry.sha = sha
    }
  }

  static async open(cloud: HistoryCloudAccess, id: string, checkpointFolder: string): Promise<HistoryRepository> {
    const manifest = await readManifest(cloud, id)
    const listed = await cloud.listPaths(id)
    const checkpoint = await ImportCheckpoint.load(checkpointFolder, id)
    return new HistoryRepository(cloud, id, { manifest, listed, checkpoint })
  }

  get paths(): Set<string> {
    return this.#listed.union(this.manifest.files)
  }

  /**
   * All that lie there. What the manifest doesn't know, another computer has brought meanwhile, or an import that stopped:
   * it is read, and known from then on. What somebody has removed is forgotten.
   */
  async conversations(): Promise<HistoryIndexEntry[]> {
    const { files } = this.manifest
    for (const path of files.keys()) if (!this.#listed.has(path)) files.delete(path)
    for (const path of await this.#cloud.listPaths(this.#id)) {
      if (!isConversationFile(path) || files.get(path)?.title) continue
      const text = await this.#cloud.readFile(this.#id, path)
      if (text === null) continue
      const { title, messages } = entryFromText(path, text)
      files.set(path, { sha: sha256(text), title, messages })
    }
    return [...files].flatMap(([path, { title, messages }]) =>
      typeof title === 'string' && title ? [{ path, title, messages: Number(messages) || 0 }] : [],
    )
  }

  /** `content` is only asked for when it has to be sent. */
  async put(path: string, entry: ManifestEntry & { sha: string }, content: () => Promise<string>): Promise<void> {
    const earlier = this.manifest.files.get(path)
    const known = this.#checkpoint.files.get(path) ?? earlier?.sha
    const isListed = this.#listed.has(path)
    if (known === entry.sha && isListed) {
      this.counts.unchanged++
    } else {
      if (this.#hasUploaded) await this.#cloud.pause(GAP_MS)
      this.#hasUploaded = true
      if (known) await this.#checkpoint.note(path, UNCERTAIN)
      const outcome = await ensureFile(this.#cloud, this.#id, path, await content(), isListed)
      this.counts[outcome === 'written' ? 'written' : 'unchanged']++
      this.#listed.add(path)
      await this.#checkpoint.note(path, entry.sha)
    }
    this.manifest.files.set(path, { ...earlier, ...entry })
  }

  putText(path: string, text: string): Promise<void> {
    return this.put(path, { sha: sha256(text) }, async () => text)
  }

  async remove(path: string): Promise<void> {
    await this.#cloud.pause(GAP_MS)
    if (this.#listed.has(path)) await this.#cloud.deleteFile(this.#id, path)
    for (const known of [this.#listed, this.manifest.files, this.#checkpoint.files]) known.delete(path)
    this.counts.written++
  }

  /** From here on the manifest says what is there, and the companion can read it. */
  async finishFor(agentId: string): Promise<void> {
    await this.#cloud.pause(GAP_MS)
    await ensureFile(this.#cloud, this.#id, MANIFEST_PATH, manifestText(this.manifest), this.#listed.has(MANIFEST_PATH))
    if (!(await this.#cloud.isAttached(agentId, this.#id))) await this.#cloud.attach(agentId, this.#id)
    await this.#checkpoint.remove()
  }
}
