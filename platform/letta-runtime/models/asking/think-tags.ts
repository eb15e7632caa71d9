const CLOSE = '</think>'
/** What stands before a model's reasoning, and what between that and its answer. */
const MARKS = [
  ['<think>', CLOSE],
  ['<thinking>', '</thinking>'],
  ['[THINK]', '[/THINK]'],
  ['<|channel|>analysis<|message|>', '<|end|><|start|>assistant<|channel|>final<|message|>'],
] as const

/** Where the end of the text may be the beginning of the mark. */
function beginningOf(mark: string, text: string): number {
  let at = Math.max(0, text.length - mark.length + 1)
  while (!mark.startsWith(text.slice(at))) at++
  return at
}

/** Parts the reasoning that some models write between marks, at the start of their text, from the text itself. */
export class ThinkTags {
  private place: 'start' | 'thinking' | 'after' | 'text' = 'start'
  /** May be the beginning of a tag. */
  private held = ''
  private close: string = CLOSE
  wereUsed = false
  private readonly thinksFirst: boolean

  /** `thinksFirst`: the template writes the first tag itself, and nobody sees it. */
  constructor(thinksFirst = false) {
    this.thinksFirst = thinksFirst
  }

  /** It was taken for thinking, and was the answer. */
  get tookAllForThoughts(): boolean {
    return this.thinksFirst && !this.wereUsed && this.place === 'thinking'
  }

  /** With `isLast` nothing is held back. */
  take(piece: string, isLast = false): { thinking: string; text: string } {
    let rest = this.held + piece
    let thinking = ''
    this.held = ''
    if (this.place === 'start') {
      const begun = rest.trimStart()
      const marks = MARKS.find(([open]) => begun.startsWith(open))
      if (marks) {
        this.place = 'thinking'
        this.wereUsed = true
        this.close = marks[1]
        rest = begun.slice(marks[0].length)
      } else if (!isLast && MARKS.some(([open]) => open.startsWith(begun))) {
        this.held = rest
        return { thinking, text: '' }
      } else this.place = this.thinksFirst ? 'thinking' : 'text'
    }
    if (this.place === 'thinking') {
      const end = rest.indexOf(this.close)
      if (end < 0) {
        if (!isLast) this.held = rest.slice(beginningOf(this.close, rest))
        return { thinking: rest.slice(0, rest.length - this.held.length), text: '' }
      }
      this.wereUsed = true
      thinking = rest.slice(0, end)
      rest = rest.slice(end + this.close.length)
      this.place = 'after'
    }
    if (this.place === 'after') {
      rest = rest.trimStart()
      if (rest !== '') this.place = 'text'
    }
    return { thinking, text: rest }
  }
}
