// The files that an import has written or removed, each with what it held before. Others work in the same folder, so
// going back touches these files alone.
import { existsSync, mkdirSync, readFileSync, rmdirSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { textEncoding } from '../../../../ground/files/text-encoding.ts'

interface Change {
  file: string
  /** Null: there was no such file. */
  before: Buffer | null
  /** What the import left there, or null; absent while it is being written, when it may hold anything. */
  after?: () => string | null
}

export class FileChanges {
  readonly #root: string
  readonly #changes: Change[] = []
  readonly #newFolders: string[] = []

  constructor(root: string) {
    this.#root = root
  }

  read(path: string): string | null {
    const bytes = bytesOf(join(this.#root, path))
    return bytes && new TextDecoder(textEncoding(bytes)?.name).decode(bytes)
  }

  /** False when the file holds just this already. `content` is asked again by `putBack`, in place of keeping a copy. */
  write(path: string, content: () => string): boolean {
    const file = join(this.#root, path)
    const change: Change = { file, before: bytesOf(file) }
    const bytes = Buffer.from(content())
    if (change.before?.equals(bytes)) return false
    if (!change.before) this.#makeFolder(dirname(file))
    this.#changes.push(change)
    writeFileSync(file, bytes)
    change.after = content
    return true
  }

  remove(path: string): void {
    const file = join(this.#root, path)
    this.#changes.push({ file, before: bytesOf(file), after: () => null })
    rmSync(file, { force: true })
  }

  /** False when some file stays as it is: somebody has changed it since, or it can't be written. */
  putBack(): boolean {
    const left = this.#changes.toReversed().filter(change => !putBack(change))
    for (const folder of this.#newFolders.toReversed()) {
      try {
        rmdirSync(folder)
      } catch {
        // Somebody else has put a file there.
      }
    }
    return left.length === 0
  }

  #makeFolder(folder: string): void {
    if (existsSync(folder)) return
    this.#makeFolder(dirname(folder))
    mkdirSync(folder, { recursive: true })
    this.#newFolders.push(folder)
  }
}

function putBack({ file, before, after }: Change): boolean {
  try {
    const now = bytesOf(file)
    if (isSame(now, before)) return true
    if (after && !isSame(now, after())) return false
    if (before) writeFileSync(file, before)
    else rmSync(file)
    return true
  } catch {
    return false
  }
}

const isSame = (bytes: Buffer | null, content: Buffer | string | null) =>
  bytes === null || content === null ? bytes === content : bytes.equals(Buffer.from(content))

const bytesOf = (file: string) => (existsSync(file) ? readFileSync(file) : null)
