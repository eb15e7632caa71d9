import { randomBytes } from 'node:crypto'
import { closeSync, fstatSync, openSync, readSync } from 'node:fs'
import { type FileHandle, open, stat, truncate } from 'node:fs/promises'
import { isMissing } from '../../../ground/error-code.ts'
import type { StoredMessage } from './store.ts'

// One chat's messages on disk: a line for each, only ever appended. Pages are read from the file, which may be far
// larger than memory should hold; of the lines themselves only the places of messages are remembered, and only when a
// reader asks for a place that isn't the end.

export interface Entry {
  /** Backups refuse a transcript with a line of another kind, and with it all chats of its companion. */
  type: 'message' | 'compaction'
  /** 16 hex digits; an entry of its own, since a message may be stored anew under its old id. */
  id: string
  parentId: string | null
  timestamp: string
  message: StoredMessage
  /** Of a compaction. */
  firstKeptEntryId?: string | null
}

export interface Line {
  /** Where the line begins in the file. */
  at: number
  entry: Entry
}

/** What `append` takes: it adds identity, parent and time. */
export type NewEntry =
  | { type: 'message'; message: StoredMessage }
  | {
      type: 'compaction'
      summary: string
      firstKeptEntryId: string | null
      tokensBefore: number
      message: StoredMessage
    }

const NEW_LINE = 0x0a
const SUMMARY_START = Buffer.from('{"type":"compaction"')
/** Read at once, and twice as much each time until a longer line has ended. */
const BLOCK = 128 * 1024
/** Most last lines are no longer. */
const TAIL = 16 * 1024

export class Transcript {
  readonly #path: string
  readonly #conversationId: string
  /** Bytes that are whole lines; null until the file was looked at. */
  #size: number | null = null
  #places: Map<string, number> | null = null
  #lastEntryId: string | null = null

  constructor(path: string, conversationId: string) {
    this.#path = path
    this.#conversationId = conversationId
  }

  async size(): Promise<number> {
    if (this.#size === null) {
      try {
        this.#size = (await stat(this.#path)).size
      } catch (error) {
        if (!isMissing(error)) throw error
        this.#size = 0
      }
    }
    return this.#size
  }

  /** Where the latest entry of each message begins, in the order in which the messages came. */
  async places(): Promise<ReadonlyMap<string, number>> {
    if (!this.#places) {
      const places = new Map<string, number>()
      let end = 0
      do {
        const from = end
        end = await this.size()
        for await (const block of this.#blocksForward(from)) {
          for (const line of block) {
            const id = messageIdOf(line.bytes)
            if (id !== undefined) places.set(id, line.at)
          }
        }
        // Lines may have been added while these were read.
      } while (end !== this.#size)
      this.#places = places
    }
    return this.#places
  }

  get knowsPlaces(): boolean {
    return this.#places !== null
  }

  /** Lets go of what can be read again. */
  forgetPlaces(): void {
    this.#places = null
  }

  /** The file was replaced by another. */
  begin(): void {
    this.#size = null
    this.#places = null
    this.#lastEntryId = null
  }

  /** The summaries among these messages, newest first. What stands before the first of them isn't looked at. */
  async summaries(ids: ReadonlySet<string>): Promise<Line[]> {
    const left = new Set(ids)
    const lines: Line[] = []
    for await (const block of this.#blocksBackward()) {
      for (const line of block) {
        const id = messageIdOf(line.bytes)
        // The first entry of a message that turns up is its latest.
        if (id === undefined || !left.delete(id)) continue
        if (line.bytes.subarray(0, SUMMARY_START.length).equals(SUMMARY_START)) lines.push(...entriesOf([line]))
        if (left.size === 0) return lines
      }
    }
    return lines
  }

  /** From the line that begins at `from` to the end of the file. */
  async *forward(from = 0): AsyncGenerator<Line> {
    for await (const block of this.#blocksForward(from)) yield* entriesOf(block)
  }

  /** From the line before `end` to the beginning of the file. */
  async *backward(end?: number): AsyncGenerator<Line> {
    for await (const block of this.#blocksBackward(end)) yield* entriesOf(block)
  }

  /** The lines of each block in that order too. */
  async *#blocksBackward(end?: number): AsyncGenerator<RawLine[]> {
    let position = end ?? (await this.size())
    if (position === 0) return
    const file = await open(this.#path, 'r')
    try {
      let size = BLOCK
      /** The end of a line that begins in an earlier block. */
      let rest: Buffer[] = []
      while (position > 0) {
        const start = Math.max(0, position - size)
        const block = await read(file, start, position - start)
        // Only here: a line break in what was read before is that line's own.
        const whole = start === 0 ? 0 : block.indexOf(NEW_LINE) + 1
        if (whole > 0 || start === 0) {
          yield splitLines(Buffer.concat([block, ...rest]), whole, start).reverse()
          rest = [block.subarray(0, whole)]
          size = BLOCK
        } else {
          rest.unshift(block)
          size *= 2
        }
        position = start
      }
    } finally {
      await file.close()
    }
  }

  /** The lines are on the disk when it answers; when it fails, the file is as before. */
  async append(entries: NewEntry[], now: number): Promise<void> {
    const size = await this.size()
    const timestamp = new Date(now).toISOString()
    let parentId = await this.#findLastEntryId()
    const places: [string, number][] = []
    const lines: string[] = []
    let at = size
    const add = (line: object) => {
      const text = `${JSON.stringify(line)}\n`
      lines.push(text)
      at += Buffer.byteLength(text)
    }
    if (await this.#unendedLine()) {
      lines.push('\n')
      at += 1
    }
    if (size === 0) add({ type: 'session', version: 3, id: this.#conversationId, timestamp, cwd: process.cwd() })
    for (const { type, ...fields } of entries) {
      const id = randomBytes(8).toString('hex')
      places.push([fields.message.id, at])
      add({ type, id, parentId, timestamp, ...fields })
      parentId = id
    }
    const file = await open(this.#path, 'a', 0o600)
    try {
      await file.appendFile(lines.join(''))
      await file.datasync()
    } catch (error) {
      // By its path: Windows doesn't shorten a file through a handle that appends.
      await truncate(this.#path, size).catch(() => {})
      throw error
    } finally {
      await file.close()
    }
    this.#size = at
    this.#lastEntryId = parentId
    for (const [id, place] of places) this.#places?.set(id, place)
  }

  /**
   * Whether a whole line ends the file, and holds the message, when there is one to look for. Without a promise for each
   * step: a start asks this of thousands of chats.
   */
  endsWell(messageId: string | undefined): boolean {
    let file: number | undefined
    try {
      file = openSync(this.#path, 'r')
      const { size } = fstatSync(file)
      const bytes = Buffer.alloc(Math.min(size, TAIL))
      if (readSync(file, bytes, 0, bytes.length, size - bytes.length) < bytes.length) return false
      if (bytes.at(-1) !== NEW_LINE) return false
      const start = bytes.lastIndexOf(NEW_LINE, -2) + 1
      return messageId === undefined || (start > 0 && parseEntry(bytes.subarray(start))?.message.id === messageId)
    } catch {
      return false
    } finally {
      if (file !== undefined) closeSync(file)
    }
  }

  /** A process that was killed while it wrote can leave half a line at the end: it goes, whole ones stay. */
  async mend(): Promise<void> {
    const last = await this.#unendedLine()
    if (!last || isObject(last)) return
    this.#size = (await this.size()) - last.length
    await truncate(this.#path, this.#size)
  }

  /** The last line, when no line break follows it. */
  async #unendedLine(): Promise<Buffer | null> {
    let start = await this.size()
    if (start === 0) return null
    const file = await open(this.#path, 'r')
    try {
      if ((await read(file, start - 1, 1))[0] === NEW_LINE) return null
      let tail = Buffer.alloc(0)
      for (let size = BLOCK; start > 0 && !tail.includes(NEW_LINE); size *= 2) {
        const length = Math.min(start, size)
        start -= length
        tail = Buffer.concat([await read(file, start, length), tail])
      }
      return tail.subarray(tail.lastIndexOf(NEW_LINE) + 1)
    } finally {
      await file.close()
    }
  }

  async #findLastEntryId(): Promise<string | null> {
    if (this.#lastEntryId === null) {
      for await (const { entry } of this.backward()) {
        this.#lastEntryId = entry.id
        break
      }
    }
    return this.#lastEntryId
  }

  /** The lines as they stand, a few hundred at a time. */
  blocks(from: number): AsyncGenerator<RawLine[]> {
    return this.#blocksForward(from)
  }

  async *#blocksForward(from: number): AsyncGenerator<RawLine[]> {
    const end = this.#size ?? (await this.size())
    if (from >= end) return
    const file = await open(this.#path, 'r')
    try {
      let position = from
      let size = BLOCK
      let rest = Buffer.alloc(0)
      while (position < end) {
        const length = Math.min(size, end - position)
        const bytes = Buffer.concat([rest, await read(file, position, length)])
        const start = position - rest.length
        position += length
        const whole = position === end ? bytes.length : bytes.lastIndexOf(NEW_LINE) + 1
        if (whole > 0) yield splitLines(bytes.subarray(0, whole), 0, start)
        rest = bytes.subarray(whole)
        size = whole > 0 ? BLOCK : size * 2
      }
    } finally {
      await file.close()
    }
  }
}

export interface RawLine {
  at: number
  bytes: Buffer
}

async function read(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const buffer = Buffer.allocUnsafe(length)
  let done = 0
  while (done < length) {
    const { bytesRead } = await file.read(buffer, done, length - done, position + done)
    if (bytesRead === 0) throw new Error('The transcript became shorter while it was read.')
    done += bytesRead
  }
  return buffer
}

function splitLines(bytes: Buffer, from: number, fileOffset: number): RawLine[] {
  const lines: RawLine[] = []
  let start = from
  while (start < bytes.length) {
    const found = bytes.indexOf(NEW_LINE, start)
    const end = found < 0 ? bytes.length : found
    lines.push({ at: fileOffset + start, bytes: bytes.subarray(start, end) })
    start = end + 1
  }
  return lines
}

function* entriesOf(lines: RawLine[]): Generator<Line> {
  for (const { at, bytes } of lines) {
    const entry = parseEntry(bytes)
    if (entry) yield { at, entry }
  }
}

/** Null for the first line, which names the session, and for a damaged one, which must not cost the others. */
export function parseEntry(bytes: Buffer): Entry | null {
  try {
    const entry = JSON.parse(bytes.toString())
    return entry.type === 'message' || entry.type === 'compaction' ? entry : null
  } catch {
    return null
  }
}

function isObject(bytes: Buffer): boolean {
  try {
    const value = JSON.parse(bytes.toString())
    return typeof value === 'object' && value !== null
  } catch {
    return false
  }
}

const LINE_START =
  /^\{"type":"message","id":"[!#-[\]-~]*","parentId":(?:null|"[!#-[\]-~]*"),"timestamp":"[!#-[\]-~]*","message":\{"id":"([!#-[\]-~]+)"/

const messageIdOf = (line: Buffer) => quickMessageId(line) ?? parseEntry(line)?.message.id

/** The message's id without parsing a line that may hold megabytes of pictures. */
function quickMessageId(line: Buffer): string | undefined {
  const match = LINE_START.exec(line.toString('latin1', 0, 300))
  if (!match) return undefined
  // Cut from the bytes anew: a part of a matched text would keep the whole text in memory.
  const end = match[0].length - 1
  return line.toString('latin1', end - match[1]!.length, end)
}
