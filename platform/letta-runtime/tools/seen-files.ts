// What a companion knows of which file in one chat. A file that somebody has changed since, or whose whole text its model
// doesn't have before it, isn't overwritten.
import { hash } from 'node:crypto'
import type { StoredMessage } from '../store/store.ts'
import { type FileMark, isSameMark } from './plain-file.ts'

/** From one character of the file to another; endless when it goes to the file's end. */
interface SeenPart {
  start: number
  end: number
  /** The calls that it is known by. */
  calls: string[]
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

export class SeenFiles {
  /** Those that the model had before it, with their whole results, when it was asked last. */
  calls: string[] = []
  private readonly files = new Map<string, Seen>()
  private readonly deleted = new Set<string>()

  /** `path` without links; `bytes`: those of the whole file, when they are at hand. */
  read(
    path: string,
    mark: FileMark,
    bytes: Uint8Array | undefined,
    { start, end }: { start: number; end: number },
    callId: string,
  ): void {
    const digest = bytes && mark.size < LARGE ? digestOf(bytes) : undefined
    const before = this.files.get(path)
    const isSame = before && isSameText(before, mark, digest)
    const part = { start, end, calls: [callId] }
    this.keep(path, { mark, digest, parts: isSame ? [...before.parts, part] : [part] })
  }

  wrote(path: string, mark: FileMark, pieces: Uint8Array[], callId: string): void {
    const parts = [{ start: 0, end: Infinity, calls: [callId] }]
    this.keep(path, { mark, digest: digestOfPieces(mark, pieces), parts })
  }

  /** The places of the parts aren't the same any more, but whoever knew all of it still does. */
  edited(path: string, mark: FileMark, pieces: Uint8Array[], callId: string): void {
    const before = this.files.get(path)
    if (!before) return
    const calls = [...new Set([...before.parts.flatMap(part => part.calls), callId])]
    const parts = isWhole(before.parts) ? [{ start: 0, end: Infinity, calls }] : []
    this.keep(path, { mark, digest: digestOfPieces(mark, pieces), parts })
  }

  /** `messages`: those that the model is asked with, and that it gets to their ends. What it doesn't get it forgets. */
  asksWith(messages: StoredMessage[]): void {
    const results = new Set(messages.flatMap(message => (message.role === 'toolResult' ? [message.toolCallId] : [])))
    const calls = messages.flatMap(message =>
      message.role === 'assistant' ? message.content.flatMap(part => (part.type === 'toolCall' ? [part.id] : [])) : [],
    )
    this.calls = calls.filter(id => results.has(id))
    const whole = new Set(this.calls)
    for (const seen of this.files.values()) {
      seen.parts = seen.parts.filter(({ calls }) => calls.every(id => whole.has(id)))
    }
  }

  has = (path: string) => this.files.has(path)

  /** Whether the model has deleted it itself, and nobody has made it anew since. */
  hasDeleted = (path: string) => this.deleted.has(path)

  wasDeleted(path: string): void {
    this.files.delete(path)
    this.deleted.add(path)
  }

  /**
   * "soon": what the model's last answer reads or writes comes before it with the next question. Calls in one answer don't
   * build on each other, and a whole text would undo what the one beside it has changed.
   */
  state(path: string, mark: FileMark, bytes: Uint8Array): 'known' | 'soon' | 'in part' | 'unknown' | 'changed' {
    const seen = this.files.get(path)
    if (!seen) return 'unknown'
    if (!isSameText(seen, mark, seen.digest && digestOf(bytes))) return 'changed'
    if (!isWhole(seen.parts)) return 'in part'
    return isWhole(seen.parts.filter(({ calls }) => calls.every(id => this.calls.includes(id)))) ? 'known' : 'soon'
  }

  private keep(path: string, seen: Seen): void {
    this.deleted.delete(path)
    this.files.delete(path)
    this.files.set(path, seen)
    if (this.files.size > MOST) this.files.delete(this.files.keys().next().value!)
  }
}

/**
 * Some programs write a file anew without a change, and somebody may have written it between a look at its text and one at
 * its mark: that counts only where nothing else is known.
 */
const isSameText = (seen: Seen, mark: FileMark, digest: string | undefined) =>
  seen.digest && digest ? seen.digest === digest : isSameMark(seen.mark, mark)

const digestOfPieces = ({ size }: FileMark, pieces: Uint8Array[]) =>
  size < LARGE ? digestOf(Buffer.concat(pieces)) : undefined

/** Pages may be read in any order. */
function isWhole(parts: SeenPart[]): boolean {
  let end = 0
  for (const part of parts.toSorted((one, other) => one.start - other.start)) {
    if (part.start <= end) end = Math.max(end, part.end)
  }
  return end === Infinity
}
