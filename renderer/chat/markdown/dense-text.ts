// Some texts take the parser time that grows with the square of their length or faster: a model that repeats itself
// writes them, and a window can't wait for them.

/** In one paragraph: each mark that ends an emphasis looks back for the one that begins it. */
const MOST_MARKS = 500
const MARK = /\*+|~+|(?<![\p{L}\p{N}])_+|_+(?![\p{L}\p{N}])/gu

/** Lines that make the one above them a heading. */
const MOST_UNDERLINES = 200
const UNDERLINE = /^ {0,3}(?:=+|-+)\s*$/

/** Lists and quotes inside each other, all begun on one line. */
const NESTED = /^(?:\s*(?:>|(?:[-*+]|\d{1,9}[.)])(?=\s|$))){50}/

const FENCE = /^\s*(?:```|~~~)/
const LIST_ITEM = /^\s*(?:[-*+]|\d{1,9}[.)])\s/
const HEADING = /^ {0,3}#{1,6}\s/
const TABLE = /^ {0,3}\|?[ \t]*:?-+:?[ \t]*\|/m

/** Whether a piece of Markdown had better be shown as it is written. */
export function isTooDense(text: string): boolean {
  if (text.length < MOST_UNDERLINES) return false
  const hasTable = TABLE.test(text)
  let marks = 0
  let underlines = 0
  let isCode = false
  for (const line of text.split('\n')) {
    if (NESTED.test(line)) return true
    if (FENCE.test(line)) isCode = !isCode
    if (isCode) continue
    const begins = line.trim() === '' || LIST_ITEM.test(line) || HEADING.test(line) || (hasTable && line.includes('|'))
    if (begins) marks = 0
    if (UNDERLINE.test(line)) underlines++
    marks += line.match(MARK)?.length ?? 0
    if (marks > MOST_MARKS || underlines > MOST_UNDERLINES) return true
  }
  return false
}

/** In one message. */
const MOST_BLOCKS = 2500
const BLOCK = /\n[ \t]*(?=\n)|^[ \t]*(?:```|~~~)/gm

/** How many pieces of a message come before it has too many blocks: each is quick to format, and thousands aren't. */
export function beforeTooMany(pieces: string[]): number {
  let blocks = 0
  const end = pieces.findIndex(piece => {
    blocks += piece.match(BLOCK)?.length ?? 0
    return blocks > MOST_BLOCKS
  })
  return end === -1 ? pieces.length : end
}
