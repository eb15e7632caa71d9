// Cuts Markdown where no block can reach across, so that of a text that grows only its end is parsed again.

/** Each piece has a cost of its own, so short ones stay together. */
const ENOUGH = 1500

/** Footnotes are counted through the whole text. */
const FOOTNOTE = /^ {0,3}\[\^[^\]\r\n\u2028\u2029]+\]:/m
const LIST_ITEM = /^\s*(?:[-*+]|\d{1,9}[.)])(?:\s|$)/
/** HTML that ends with a mark of its own, not with a blank line. */
const LONG_HTML = /^ {0,3}<(?:script|pre|style|textarea|!|\?)/i
const FENCE = /^(\s*(?:(?:[-*+]|\d{1,9}[.)])\s+)*)(`{3,}(?=[^`]*$)|~{3,})/

interface Fence {
  marks: string
  /** Inside a list item it ends with that item at the latest. */
  indent: number
}

/** Marks further in belong to the code, as those around an example in a function's description do. */
const INDENTED = /^(?: {4}| {0,3}\t)/

const closes = (line: string, { marks, indent }: Fence) => {
  if (indent === 0 && INDENTED.test(line)) return false
  const mark = line.trim()
  return mark.length >= marks.length && mark === marks[0]!.repeat(mark.length)
}

export interface MarkdownPieces {
  pieces: string[]
  /** The last piece is a code block without its end. */
  open: boolean
}

export function markdownPieces(text: string, enough = ENOUGH): MarkdownPieces {
  if (FOOTNOTE.test(text)) return { pieces: [text], open: false }
  const pieces: string[] = []
  let start = 0
  let fence: Fence | null = null
  let afterBlank = false
  let inList = false
  let hasCode = false
  const cut = (at: number) => {
    inList = false
    // A piece with an open code block may be drawn without colours, so it has no other one.
    if (at - start < enough && !hasCode) return
    pieces.push(text.slice(start, at))
    start = at
    hasCode = false
  }
  for (let at = 0; at < text.length; ) {
    const newline = text.indexOf('\n', at)
    const next = newline === -1 ? text.length : newline + 1
    const line = text.slice(at, newline === -1 ? undefined : newline)
    const blank = line.trim() === ''
    const atEdge = !blank && !/^\s/.test(line)
    if (fence && fence.indent > 0 && inList && atEdge) fence = null
    if (fence) {
      if (closes(line, fence)) {
        if (fence.indent === 0) cut(next)
        fence = null
      }
    } else if (LONG_HTML.test(line)) {
      break
    } else {
      const [, before, marks] = FENCE.exec(line) ?? []
      const listItem = LIST_ITEM.test(line)
      if (marks && before === '') cut(at)
      else if (afterBlank && atEdge && !listItem) cut(at)
      if (marks) {
        fence = { marks, indent: before!.length }
        hasCode = true
      }
      inList ||= listItem
    }
    afterBlank = blank
    at = next
  }
  if (start < text.length) pieces.push(text.slice(start))
  return { pieces, open: fence?.indent === 0 }
}
