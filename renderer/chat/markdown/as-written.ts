// Markdown counts, hides and cuts off what it takes for its own. In what people and companions write, that is dates,
// sources and calculations: here they come back as they were written.

export interface Node {
  type: string
  value?: string
  url?: string
  lang?: string
  /** Of a numbered list. */
  start?: number | null
  /** Of a table's columns. */
  align?: (string | null)[] | null
  /** Of references and what they lead to. */
  identifier?: string
  label?: string
  referenceType?: string
  position?: { start: { offset: number }; end: { offset: number } }
  children?: Node[]
  data?: { hProperties?: Record<string, string> }
}

const text = (value: string): Node => ({ type: 'text', value })
const link = (url: string, words: string): Node => ({ type: 'link', url, children: [text(words)] })

export function keepAsWritten(tree: Node, source: string): void {
  const wanted = new Set<string>()
  const addresses = new Map<string, string>()
  const written = (node: Node) => source.slice(...placeOf(node))
  /** "[1]" and "[1][2]" are a sentence's sources, which are to be read below. */
  const isSource = (node: Node) => node.type === 'linkReference' && /^(?:\[\d+\]){1,2}$/.test(written(node))

  const findReferences = (node: Node): void => {
    const { type, identifier = '', url = '' } = node
    if (type === 'footnoteReference') wanted.add(`^${identifier}`)
    if (type === 'definition' && isAddress(node) && !addresses.has(identifier)) addresses.set(identifier, url)
    if (node.referenceType && !isSource(node)) wanted.add(identifier)
    node.children?.forEach(findReferences)
  }
  const toSources = (marks: string): Node[] =>
    marks.split(/(?<=\])/).map(mark => {
      const address = addresses.get(mark.slice(1, -1))
      return address ? link(address, mark) : text(mark)
    })
  const keep = (node: Node): void => {
    node.children = node.children?.flatMap(child => {
      keep(child)
      if (child.type === 'list' && typeof child.start === 'number') keepNumbers(child, source)
      if (child.type === 'table') keepCells(child)
      if (child.type === 'emphasis') return keepStars(child, source)
      if (isSource(child)) return toSources(written(child))
      if (child.type === 'footnoteDefinition' && !wanted.delete(`^${child.identifier}`)) return footnote(child)
      if (child.type === 'definition' && !(isAddress(child) && wanted.delete(child.identifier!))) {
        return definition(written(child))
      }
      return child
    })
  }
  findReferences(tree)
  keep(tree)
}

const placeOf = ({ position }: Node): [from: number, to: number] => [position!.start.offset, position!.end.offset]

/**
 * "12. May" and "3. June" below one another aren't the 12th and the 13th of anything. Where all have the same number, as
 * in "1. 1. 1.", counting is left to Markdown.
 */
function keepNumbers(list: Node, source: string): void {
  const start = list.start!
  const written = list.children!.map(item => Number.parseInt(source.slice(placeOf(item)[0]), 10))
  const isCounted = written.every(number => number === start)
  const numbers = isCounted ? written.map((_, place) => start + place) : written
  numbers.forEach((number, place) => {
    const next = place === 0 ? start : numbers[place - 1]! + 1
    if (number !== next) list.children![place]!.data = { hProperties: { value: `${number}` } }
  })
  // Longer ones need their place.
  const last = numbers.reduce((most, number) => Math.max(most, number))
  if (last > 99) list.data = { hProperties: { style: `--digits: ${`${last}`.length}` } }
}

/** Behind the last heading, too. Each row has only its own: one that is long without end would make all others so. */
function keepCells(table: Node): void {
  const { align, children: rows = [] } = table
  if (!align || rows.every(row => row.children!.length <= align.length)) return
  for (const row of rows) {
    row.children!.forEach((cell, column) => {
      if (align[column]) cell.data = { hProperties: { align: align[column] } }
    })
  }
  table.align = null
}

const WORD = /[\d\p{sc=Latin}\p{sc=Greek}\p{sc=Cyrillic}]/u

/** Inside a word, a star is one of its signs: "2*3*4", "Lehrer*innen und Schüler*innen". */
function keepStars(emphasis: Node, source: string): Node | Node[] {
  const [from, to] = placeOf(emphasis)
  const isInWord = source[from] === '*' && WORD.test(source[from - 1] ?? '') && WORD.test(source[to] ?? '')
  return isInWord ? [text('*'), ...emphasis.children!, text('*')] : emphasis
}

/** In "[Ana]: Yes" there is none. */
const isAddress = ({ url = '' }: Node) => /[:/#]|\.\w/.test(url)

function definition(written: string): Node {
  const [before, url, after] = written.split(/(https?:\/\/[^\s<>]+)/)
  return { type: 'paragraph', children: [text(before!), ...(url ? [link(url, url), text(after!)] : [])] }
}

function footnote({ label, children = [] }: Node): Node[] {
  const mark = text(`[^${label}]: `)
  const [first, ...rest] = children
  if (first?.type !== 'paragraph') return [{ type: 'paragraph', children: [mark] }, ...children]
  return [{ ...first, children: [mark, ...first.children!] }, ...rest]
}
