// What a companion has read of which file in one chat. A file that somebody has changed since, or that it never saw, isn't
// overwritten.
import { hash } from 'node:crypto'
import { type FileMark, isSameMark } from './plain-file.ts'

interface Seen {
  mark: FileMark
  /** Absent for a large file, and when only a part was looked at. */
  digest?: string
}

const MOST = 1_000
/** In bytes. */
const LARGE = 1024 * 1024

const digestOf = (bytes: Uint8Array) => hash('sha256', bytes)

export class SeenFiles {
  private readonly files = new Map<string, Seen>()

  /** `path` without links; `whole`: the pieces of the file, when all is known. */
  saw(path: string, mark: FileMark, whole?: Uint8Array[]): void {
    this.files.delete(path)
    this.files.set(path, { mark, ...(whole && mark.size < LARGE && { digest: digestOf(Buffer.concat(whole)) }) })
    if (this.files.size > MOST) this.files.delete(this.files.keys().next().value!)
  }

  /** Some programs write a file anew without a change. */
  state(path: string, mark: FileMark, bytes: Uint8Array): 'unseen' | 'same' | 'changed' {
    const seen = this.files.get(path)
    if (!seen) return 'unseen'
    return isSameMark(seen.mark, mark) || (seen.digest !== undefined && seen.digest === digestOf(bytes))
      ? 'same'
      : 'changed'
  }
}
