const OPEN = '<think>'
const CLOSE = '</think>'

/** Parts the reasoning that some models write between tags, at the start of their text, from the text itself. */
export class ThinkTags {
  private place: 'start' | 'thinking' | 'after' | 'text' = 'start'
  /** May be the beginning of a tag. */
  private held = ''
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
      if (begun.startsWith(OPEN)) {
        this.place = 'thinking'
        this.wereUsed = true
        rest = begun.slice(OPEN.length)
      } else if (OPEN.startsWith(begun) && !isLast) {
        this.held = rest
        return { thinking, text: '' }
      } else this.place = this.thinksFirst ? 'thinking' : 'text'
    }
    if (this.place === 'thinking') {
      const end = rest.indexOf(CLOSE)
      if (end < 0) {
        const tag = rest.lastIndexOf('<')
        if (!isLast && tag >= 0 && CLOSE.startsWith(rest.slice(tag))) this.held = rest.slice(tag)
        return { thinking: rest.slice(0, rest.length - this.held.length), text: '' }
      }
      this.wereUsed = true
      thinking = rest.slice(0, end)
      rest = rest.slice(end + CLOSE.length)
      this.place = 'after'
    }
    if (this.place === 'after') {
      rest = rest.trimStart()
      if (rest !== '') this.place = 'text'
    }
    return { thinking, text: rest }
  }
}
