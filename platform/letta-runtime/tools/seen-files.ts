// What a companion has read of which file in one chat. A file that somebody has changed since, or that it never saw whole,
// isn't overwritten.
import { hash } from 'node:crypto'
import { type FileMark, isSameMark } from './plain-file.ts'

/** From one character of the file to another; endless when it goes to the file's end. */
export interface SeenPart {
  start: number
  end: number
  /** Of the call that it was read with. */
  callId: string
}

interface Seen {
  mark: FileMark
  /** Absent for a large file, and when only a part was at hand. */
  digest: string | undefined
  parts: SeenPart[]
}

const MOST = 1_000
/** In bytes. */
const LARGE = 1024 * 1024

const digestOf = (bytes: Uint8Array) => hash('sha256', bytes)

const WHOLE = { start: 0, end: Infinity, callId: '' }

export class SeenFiles {
  private readonly files = new Map<string, Seen>()

  /** `path` without links; `bytes`: the pieces of the whole file, when they are at hand; `part`: what was shown of it. */
  saw(path: string, mark: FileMark, bytes?: Uint8Array[], part: SeenPart = WHOLE): void {
    const digest = bytes && mark.size < LARGE ? digestOf(Buffer.concat(bytes)) : undefined
    const before = this.files.get(path)
    const isSame = before && (isSameMark(before.mark, mark) || (digest !== undefined && before.digest === digest))
    this.files.delete(path)
    this.files.set(path, { mark, digest, parts: isSame ? [...before.parts, part] : [part] })
    if (this.files.size > MOST) this.files.delete(this.files.keys().next().value!)
  }

  /** Its model had no room for all that the call gave. */
  wasCut(callId: string): void {
    for (const seen of this.files.values()) seen.parts = seen.parts.filter(part => part.callId !== callId)
  }

  /** Some programs write a file anew without a change. */
  state(path: string, mark: FileMark, bytes: Uint8Array): 'unseen' | 'part' | 'whole' | 'changed' {
    const seen = this.files.get(path)
    if (!seen) return 'unseen'
    if (!isSameMark(seen.mark, mark) && (seen.digest === undefined || seen.digest !== digestOf(bytes))) return 'changed'
    return isWhole(seen.parts) ? 'whole' : 'part'
  }
}

/** Pages may be read in any order. */
function isWhole(parts: SeenPart[]): boolean {
  let end = 0
  for (const part of parts.toSorted((one, other) => one.start - other.start)) {
    if (part.start <= end) end = Math.max(end, part.end)
  }
  return end === Infinity
}
