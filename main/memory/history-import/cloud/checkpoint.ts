// What imports that didn't finish have done to a repository. The manifest is written last, so until then this knows better.
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { renamePatientlySync } from '../../../../ground/files/files-in-use.ts'
import { sha256 } from '../../../system/sha256.ts'
import { versionOneWithFiles } from './manifest.ts'

/** In place of a digest, for a file that is being replaced: it may hold the old text or the new. */
export const UNCERTAIN = ''

export class ImportCheckpoint {
  /** The SHA-256 of each path's content. */
  readonly files = new Map<string, string>()
  readonly #repositoryId: string
  readonly #path: string

  private constructor(folder: string, repositoryId: string) {
    this.#repositoryId = repositoryId
    this.#path = checkpointPath(folder, repositoryId)
  }

  static async load(folder: string, repositoryId: string): Promise<ImportCheckpoint> {
    const checkpoint = new ImportCheckpoint(folder, repositoryId)
    const stored = versionOneWithFiles(await readFile(checkpoint.#path, 'utf8').catch(() => null))
    if (stored?.repositoryId === repositoryId) {
      for (const [path, sha] of Object.entries(stored.files)) checkpoint.files.set(path, String(sha))
    }
    return checkpoint
  }

  /** Written at once: a stop leaves at most the file in flight in doubt. */
  async note(path: string, sha: string): Promise<void> {
    this.files.set(path, sha)
    const stored = { version: 1, repositoryId: this.#repositoryId, files: Object.fromEntries(this.files) }
    await mkdir(dirname(this.#path), { recursive: true })
    await writeFile(`${this.#path}.tmp`, JSON.stringify(stored), { flush: true })
    renamePatientlySync(`${this.#path}.tmp`, this.#path)
  }

  remove(): Promise<void> {
    return rm(this.#path, { force: true })
  }
}

const checkpointPath = (folder: string, repositoryId: string) =>
  join(folder, `${sha256(repositoryId).slice(0, 32)}.json`)
