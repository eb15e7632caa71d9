// What a companion has read of which file in one chat. A file that somebody has changed since, or that it never saw, isn't
// overwritten.
import { hash } from 'node:crypto'
import { type FileMark, isSameMark } from './plain-file.ts'

interface Seen {
  mark: FileMark
  /** Absent when only a part of the file was looked at. */
  digest?: string
}

const MOST = 1_000

export class SeenFiles {
  private readonly files = new Map<string, Seen>()

  /** `path` without links; `bytes` when they are the whole file. */
  saw(path: string, mark: FileMark, bytes?: Uint8Array): void {
    this.files.delete(path)
    this.files.set(path, { mark, ...(bytes && { digest: hash('sha256', bytes) }) })
    if (this.files.size > MOST) this.files.delete(this.files.keys().next().value!)
  }

  /** Some programs write a file anew without a change. */
  state(path: string, mark: FileMark, bytes: Uint8Array): 'unseen' | 'same' | 'changed' {
    const seen = this.files.get(path)
    if (!seen) return 'unseen'
    return isSameMark(seen.mark, mark) || seen.digest === hash('sha256', bytes) ? 'same' : 'changed'
  }
}
