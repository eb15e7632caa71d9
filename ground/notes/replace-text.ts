import { setImmediate as breathe } from 'node:timers/promises'
import { inStyleOf, inUsual, literally, looksOf } from '../lookalikes.ts'

export const NOT_FOUND = 'The text to replace was not found. Read the file again and copy it exactly.'

const SEVERAL = 'The text to replace stands there several times. Give more of what surrounds it.'

/**
 * The piece as it stands in the text, where some of its characters only look the same, and the new text with what both have
 * in common left as it is there. With `all`, what stands there exactly so is meant.
 */
export function asItStands(whole: string, piece: string, given: string, all = false): [old: string, next: string] {
  const text = plainBreaks(whole)
  if (piece === '' || (all && text.includes(plainBreaks(piece)))) return [piece, given]
  const [old, next] = [piece, given].map(part => plainBreaks(part).normalize()) as [string, string]
  const { usual, placeOf } = inUsual(text)
  const wanted = looksOf(old)
  const same = sameEnds(old, next)
  // The marks of a letter belong to it.
  while (same.start > 0 && (isMark(old[same.start]) || isMark(next[same.start]))) same.start--
  while (isMark(old[old.length - same.end])) same.end--
  const [from, to] = [same.start, next.length - same.end]
  const inserted = { before: next[from - 1], text: next.slice(from, to), after: next[to] }
  const standing = new Map<string, string>()
  for (let at = usual.indexOf(wanted); at >= 0; at = usual.indexOf(wanted, at + wanted.length)) {
    if (isMark(usual[at + wanted.length])) continue
    const part = (from: number, to: number) => text.slice(placeOf(at + from), placeOf(at + to))
    const found = part(0, old.length)
    const end = part(old.length - same.end, old.length)
    standing.set(found, part(0, same.start) + inStyleOf(found, old, inserted) + end)
  }
  if (standing.size > 1) throw new Error(SEVERAL)
  const [[found, changed] = [piece, given]] = standing
  return found === plainBreaks(piece) ? [piece, given] : [found, changed]
}

/** A string, or a file that is read as one. */
export interface Text {
  length: number
  slice(from: number, to: number): string
}

/** What has changed, and from where to where the old text stays. */
type Piece = string | { from: number; to: number }

/** So much is looked through before others may work. */
const PART = 256 * 1024
/** A longer one makes no pattern. */
const LONGEST = 50_000

/**
 * Replaces a piece of a text. A model writes plain line breaks, also for a file that has those of Windows, or both kinds:
 * what isn't changed keeps its own.
 */
export async function replaceText(text: Text, old: string, next: string, all = false): Promise<Piece[]> {
  if (old === '') throw new Error('The text to replace is empty.')
  if (old.length > LONGEST) throw new Error('The text to replace is too long. Replace it in several pieces.')
  const wanted = plainBreaks(old)
  const found = new RegExp(literally(wanted).replaceAll('\n', '\r?\n'), 'g')
  const longest = wanted.length + wanted.split('\n').length
  const given = plainBreaks(next)
  const same = sameEnds(wanted, given)
  const inserted = given.slice(same.start, given.length - same.end)

  const pieces: Piece[] = []
  let count = 0
  let done = 0
  let searched = 0
  let lineBreak = inserted.includes('\n') ? await firstBreak(text) : '\n'
  for (let start = 0; start < text.length; start += PART) {
    const end = Math.min(start + PART, text.length)
    const part = text.slice(start, end + longest)
    const breakBefore = lineBreaks(part, lineBreak)
    const changed: string[] = []
    const keep = (to: number) => changed.push(part.slice(done - start, to - start))
    found.lastIndex = Math.max(0, searched - start)
    for (let match = found.exec(part); match && start + match.index < end; match = found.exec(part)) {
      searched = start + found.lastIndex
      if (++count > 1 && !all) continue
      const from = match.index + placeIn(match[0], same.start)
      keep(start + from)
      changed.push(inserted.replaceAll('\n', breakBefore(from)))
      done = start + match.index + placeIn(match[0], wanted.length - same.end)
    }
    if (done < end) {
      if (changed.length > 0) keep(end)
      else pieces.push({ from: done, to: end })
      done = end
    }
    if (changed.length > 0) pieces.push(changed.join(''))
    lineBreak = breakBefore(end - start)
    await breathe()
  }
  if (count === 0) throw new Error(NOT_FOUND)
  if (count > 1 && !all)
    throw new Error(`The text to replace stands there ${count} times. Give more of what surrounds it.`)
  return pieces
}

/** The text with the piece replaced that stands there once. */
export async function withReplaced(text: string, old: string, next: string): Promise<string> {
  const replaced = async (piece: string, given: string) => {
    const pieces = await replaceText(text, piece, given)
    return pieces.map(piece => (typeof piece === 'string' ? piece : text.slice(piece.from, piece.to))).join('')
  }
  const [, before, after] = /^([\r\n]*).*?([\r\n]*)$/s.exec(old)!
  // What follows stays on a line of its own.
  const [piece, given] = asItStands(text, old, (next || before) && !next.endsWith('\n') ? next + after : next)
  const changed = await replaced(piece, given)
  // A line that is taken out leaves no empty one.
  const isLine = next === '' && !before && !after && `\n${plainBreaks(text)}`.includes(`\n${plainBreaks(piece)}\n`)
  return isLine ? await replaced(`${piece}\n`, '') : changed
}

const isMark = (character = '') => /\p{M}/u.test(character)

const plainBreaks = (text: string) => text.replaceAll('\r\n', '\n')

/** How much both texts have in common at their start and at their end. */
function sameEnds(one: string, other: string): { start: number; end: number } {
  const most = Math.min(one.length, other.length)
  let start = 0
  while (start < most && one[start] === other[start]) start++
  let end = 0
  while (end < most - start && one.at(-1 - end) === other.at(-1 - end)) end++
  return { start, end }
}

/** Where a place of the text with plain line breaks lies in the text as it is. */
function placeIn(text: string, place: number): number {
  let at = 0
  for (let passed = 0; passed < place; passed++) at += text.startsWith('\r\n', at) ? 2 : 1
  return at
}

const kindOf = (isOfWindows: boolean) => (isOfWindows ? '\r\n' : '\n')

async function firstBreak(text: Text): Promise<string> {
  for (let start = 0; start < text.length; start += PART) {
    const place = text.slice(start, start + PART).indexOf('\n')
    if (place >= 0) return kindOf(text.slice(start + place - 1, start + place) === '\r')
    await breathe()
  }
  return '\n'
}

/** Gives the line break that is usual at a place of this part, asked from its front to its end. */
function lineBreaks(part: string, earlier: string): (place: number) => string {
  let last = earlier
  let next = part.indexOf('\n')
  return place => {
    for (; next >= 0 && next < place; next = part.indexOf('\n', next + 1)) {
      // Of the very first character nobody sees here what stands before it.
      if (next > 0) last = kindOf(part[next - 1] === '\r')
    }
    return last
  }
}
