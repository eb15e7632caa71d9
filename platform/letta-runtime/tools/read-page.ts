// A page of a text file. It is read by pieces, and no further than need be: the file may be a log of many gigabytes.
import type { FileHandle } from 'node:fs/promises'
import { setImmediate as breathe } from 'node:timers/promises'
import { withPlainFile } from './plain-file.ts'

const PIECE = 256 * 1024
/** So much behind the page is looked through, to say how much is left. */
const LOOKED_THROUGH = 32 * 1024 * 1024

export interface PageOrder {
  /** The first line, from 1. */
  from: number
  /** Where in it to begin, from 1. */
  character: number
  lines: number
  characters: number
}

export interface Page {
  lines: string[]
  /** How many characters the last line has, when it isn't shown to its end. */
  lastLine: number | null
  /** Null when nobody has counted them. */
  linesInFile: number | null
  /** Which characters of the file these are, line breaks counted; endless when they go to its end. */
  start: number
  end: number
}

/** `text`: in pieces. */
export async function readPage(
  text: AsyncIterable<string> | string[],
  order: PageOrder,
  signal: AbortSignal,
): Promise<Page> {
  const { from, character, characters } = order
  const lines: string[] = []
  let room = characters
  let number = 1
  let current = { length: 0, shown: '' }
  let lastLine: number | null = null
  let isFull = false
  let passed = 0
  let lineStart = 0
  let start = 0
  let end = 0

  const endLine = () => {
    const nextLine = lineStart + current.length + 1
    if (number >= from && !isFull) {
      const skipped = number === from ? character - 1 : 0
      const isCut = skipped + current.shown.length < current.length
      if (number === from) start = lineStart + skipped
      end = isCut ? lineStart + skipped + current.shown.length : nextLine
      lines.push(current.shown.replace(/\r$/, ''))
      if (isCut) lastLine = current.length
      isFull = isCut || room <= 0 || lines.length >= order.lines
    }
    number++
    lineStart = nextLine
    current = { length: 0, shown: '' }
  }
  const take = (piece: string) => {
    if (number >= from && !isFull && room > 0) {
      const skipped = number === from ? Math.max(0, character - 1 - current.length) : 0
      const shown = piece.slice(skipped, skipped + room)
      current.shown += shown
      room -= shown.length
    }
    current.length += piece.length
  }

  for await (const piece of text) {
    signal.throwIfAborted()
    let at = 0
    for (let stop = piece.indexOf('\n'); stop >= 0; stop = piece.indexOf('\n', at)) {
      take(piece.slice(at, stop))
      endLine()
      at = stop + 1
    }
    take(piece.slice(at))
    if (isFull || room <= 0) passed += piece.length
    if (passed > LOOKED_THROUGH) {
      if (!isFull) endLine()
      return { lines, lastLine, linesInFile: null, start, end }
    }
    await breathe()
  }
  if (current.length > 0) endLine()
  const isToEnd = lines.length > 0 && lastLine === null && from - 1 + lines.length === number - 1
  return { lines, lastLine, linesInFile: number - 1, start, end: isToEnd ? Infinity : end }
}

/** How many stand in these bytes of a file. */
export const countCharacters = (path: string, { from, to }: { from: number; to: number }, encoding = 'utf-8') =>
  withPlainFile(path, async file => {
    let count = 0
    for await (const piece of piecesOf(file, encoding, from, to)) count += piece.length
    return count
  })

/** `encoding`: as `TextDecoder` knows it. */
export async function* piecesOf(file: FileHandle, encoding: string, from = 0, to = Infinity): AsyncGenerator<string> {
  const decoder = new TextDecoder(encoding)
  const buffer = Buffer.allocUnsafe(PIECE)
  for (let place = from; ; ) {
    const { bytesRead } = await file.read(buffer, 0, Math.min(PIECE, to - place), place)
    if (bytesRead === 0) break
    place += bytesRead
    yield decoder.decode(buffer.subarray(0, bytesRead), { stream: true })
  }
  yield decoder.decode()
}
