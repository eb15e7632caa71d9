// Markdown counts, hides and cuts off what it takes for its own. In what people and companions write, that is dates,
// sources, paths and calculations: here they come back as they were written.

export interface Node {
  type: string
  value?: string
  url?: string
  lang?: string
  /** Of a numbered list. */
  start?: number | null
  /** Of a table's columns. */
  align?: (string | null)[] | null
  /** Of a footnote. */
  label?: string
  position?: { start: { offset: number }; end: { offset: number } }
  children?: Node[]
  data?: { hProperties?: Record<string, string> }
}

const text = (value: string): Node => ({ type: 'text', value })

export function keepAsWritten(tree: Node, source: string): void {
  const keep = (node: Node): void => {
    node.children = node.children?.flatMap(child => {
      keep(child)
      if (child.type === 'list' && typeof child.start === 'number') keepNumbers(child, source)
      if (child.type === 'table') keepCells(child)
      if (child.type === 'text') keepPaths(child, source)
      if (child.type === 'emphasis') return keepStars(child, source)
      if (child.type === 'footnoteDefinition') return keepFootnote(child, source)
      return child
    })
  }
  keep(tree)
}

const placeOf = ({ position }: Node): [from: number, to: number] => [position!.start.offset, position!.end.offset]

/**
 * "12. May" and "3. June" below one another aren't the 12th and the 13th of anything. Where all have the same number, as
 * in "1. 1. 1.", counting is left to Markdown.
 */
function keepNumbers(list: Node, source: string): void {
  const items = list.children!
  const numbers = items.map(item => Number.parseInt(source.slice(placeOf(item)[0]), 10))
  if (numbers.some(number => number !== list.start)) {
    items.forEach((item, place) => {
      item.data = { hProperties: { value: `${numbers[place]}` } }
    })
  }
  // Longer ones need their place.
  const last = numbers.reduce((most, number) => Math.max(most, number), list.start! + items.length - 1)
  if (last > 99) list.data = { hProperties: { style: `--digits: ${`${last}`.length}` } }
}

/**
 * Markdown drops the cells of a row that reach beyond the headings. Each row keeps its own, and no row is filled up to the
 * longest one: a single endless row would make all the others as long.
 */
function keepCells(table: Node): void {
  for (const row of table.children!) {
    row.children!.forEach((cell, column) => {
      const align = table.align?.[column]
      if (align) cell.data = { hProperties: { align } }
    })
  }
  table.align = null
}

const PATH = /(?<![\w:\\])(?:[a-z]:|\\(?=\\\w))(?:\\[^\\\n]*[^\\\s])+/gi
const ESCAPED = /\\([!-/:-@[-`{-~])/g

/** Before a sign, Markdown takes a backslash for its own: in "C:\Users\ana\.ssh" and "\\nas\photos" it is the path's. */
function keepPaths(words: Node, source: string): void {
  if (!words.position) return
  for (const [path] of source.slice(...placeOf(words)).matchAll(PATH)) {
    words.value = words.value!.replace(path.replace(ESCAPED, '$1'), () => path)
  }
}

const WORD = /[\d\p{sc=Latin}\p{sc=Greek}\p{sc=Cyrillic}]/u

/** Inside a word, a star is one of its signs: "2*3*4", "Lehrer*innen und Schüler*innen". */
function keepStars(emphasis: Node, source: string): Node | Node[] {
  const [from, to] = placeOf(emphasis)
  const isInWord = source[from] === '*' && WORD.test(source[from - 1] ?? '') && WORD.test(source[to] ?? '')
  return isInWord ? [text('*'), ...emphasis.children!, text('*')] : emphasis
}

/** Markdown leaves out a footnote that no sentence names, so that one is shown as a paragraph. */
function keepFootnote(footnote: Node, source: string): Node | Node[] {
  const mark = `[^${footnote.label}]`
  const isNamed = source.split(mark).length > 2
  return isNamed ? footnote : [{ type: 'paragraph', children: [text(`${mark}:`)] }, ...footnote.children!]
}
