import type { Options } from 'react-markdown'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkGfm from 'remark-gfm'
import { keepAsWritten, type Node } from './as-written.ts'

/** Nobody writes so, and what is nested without end can be neither drawn nor read. */
const DEEPEST = 100

const HOLDS_BLOCKS = ['root', 'blockquote', 'list', 'listItem', 'footnoteDefinition']

/** The one markup that people write into tables, where a line can't be ended otherwise. */
const LINE_BREAK = /^<br *\/?>$/i

/** Markup in a text is never the page's own: it is shown as the code that it is. */
function showHtml(node: Node, depth = 0): void {
  if (depth > DEEPEST) throw new Error('The text is nested too deeply.')
  for (const child of node.children ?? []) {
    if (child.type !== 'html') showHtml(child, depth + 1)
    else if (HOLDS_BLOCKS.includes(node.type)) Object.assign(child, { type: 'code', lang: 'html' })
    else if (node.type === 'tableCell' && LINE_BREAK.test(child.value ?? '')) child.type = 'break'
  }
}

const HAS_DIRECTION = ['paragraph', 'heading', 'listItem', 'tableCell']
/** Their marks, bars and columns begin on the side of their first words; the page finds none behind what has its own. */
const HOLDS_DIRECTIONS = ['list', 'blockquote', 'table']
const STRONG = /[\p{L}]/u
const FROM_THE_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

/** Each block reads from the side where its own language begins; code always from the left. */
function findDirections({ children = [] }: Node): void {
  for (const child of children) {
    const has = child.data?.hProperties
    if (HAS_DIRECTION.includes(child.type)) child.data = { hProperties: { dir: 'auto', ...has } }
    else if (HOLDS_DIRECTIONS.includes(child.type)) {
      const isFromRight = FROM_THE_RIGHT.test(firstLetter(child) ?? '')
      child.data = { hProperties: { dir: isFromRight ? 'rtl' : 'ltr', ...has } }
    }
    findDirections(child)
  }
}

function firstLetter({ value, children = [] }: Node): string | undefined {
  const own = value && STRONG.exec(value)?.[0]
  if (own) return own
  for (const child of children) {
    const found = firstLetter(child)
    if (found) return found
  }
  return undefined
}

const FULL_WIDTH = /[\u3001-\u3003\u3008-\u3011\u3014-\u301f\uff01-\uff0f\uff1a-\uff20\uff3b-\uff40\uff5b-\uff65]/

/** In a text without blanks a bare address would swallow the rest of its sentence. */
function endAddresses(node: Node): void {
  node.children = node.children?.flatMap(child => {
    endAddresses(child)
    const said = child.children?.[0]
    const { value = '' } = said ?? {}
    const end = value.search(FULL_WIDTH)
    // Behind other words an address stands as its author wrote it.
    if (child.type !== 'link' || end < 1 || ![value, `http://${value}`].includes(child.url!)) return child
    said!.value = value.slice(0, end)
    child.url = child.url!.slice(0, end - value.length)
    return [child, { type: 'text', value: value.slice(end) }]
  })
}

const adapt = (tree: Node, file: object) => {
  showHtml(tree)
  keepAsWritten(tree, String(file))
  findDirections(tree)
  endAddresses(tree)
}

/** In what is said or noted a line ends where its author ended it, as in a poem or a list. Files are often wrapped by hand. */
function keepLines(node: Node): void {
  node.children = node.children?.flatMap(child => {
    keepLines(child)
    if (child.type !== 'text' || !child.value?.includes('\n')) return child
    const [first, ...lines] = child.value.split(/\r?\n/).map(value => ({ type: 'text', value }))
    return [first!, ...lines.flatMap(line => [{ type: 'break' }, line])]
  })
}

export type Plugins = NonNullable<Options['remarkPlugins']>

type State = (code: number | null) => State | undefined

/** As much of the parser as the rule below asks. */
interface Tokenizer {
  events: [kind: string, token: { type: string }][]
  sliceSerialize: (token: object, expandTabs: boolean) => string
  parser: { constructs: { flow: Record<number, { tokenize: (...then: [object, State, State]) => State }[]> } }
}

/** Without indented code, marks anywhere would end a block, also those around an example in a function's description. */
const codeUpToItsEdge = {
  concrete: true,
  tokenize(this: Tokenizer, ...then: [effects: object, ok: State, nok: State]): State {
    const before = this.events.at(-1)?.[1]
    if (before?.type === 'linePrefix' && this.sliceSerialize(before, true).length > 3) return then[2]
    const { constructs } = this.parser
    const parser = { ...this.parser, constructs: { ...constructs, disable: { null: [] } } }
    return constructs.flow[96]!.at(-1)!.tokenize.apply(Object.assign(Object.create(this), { parser }), then)
  },
}

/**
 * A companion's sources stand where it wrote them. In a file they stay out of sight, as its author knows it. Writers indent
 * their paragraphs, by which Markdown knows code, and get them back so; a companion's own code has a fence.
 */
const readAsSaid: Plugins[number] = function () {
  const { micromarkExtensions } = this.data() as { micromarkExtensions: object[] }
  micromarkExtensions.push({
    disable: { null: ['definition', 'codeIndented'] },
    // By the signs "`" and "~".
    flow: { 96: codeUpToItsEdge, 126: codeUpToItsEdge },
  })
}

/**
 * Some models underline each heading with a long line. Three dashes are a line of their own, as below a letter, and so is any
 * line below several others, as above a sum. Fewer signs begin a signature, or a list of which no more has been written yet.
 */
function keepLinesBelow(node: Node, file: object): void {
  node.children = node.children?.flatMap(child => {
    keepLinesBelow(child, file)
    if (child.type !== 'heading') return child
    const { start, end } = child.position!
    const [, ...below] = String(file).slice(start.offset, end.offset).split('\n')
    const marks = below.at(-1)?.replace(/[\s>]/g, '')
    if (!marks || (below.length === 1 && marks.length > 2 && marks !== '---')) return child
    child.type = 'paragraph'
    if (marks.length > 2) return [child, { type: 'thematicBreak' }]
    child.children!.push({ type: 'break' }, { type: 'text', value: marks })
    return child
  })
}

export const remarkPlugins: Plugins = [
  // With one tilde people write "7~8 hours", and two of those would be crossed out from one to the other.
  [remarkGfm, { singleTilde: false }],
  remarkCjkFriendly,
  () => adapt,
]
export const notePlugins: Plugins = [...remarkPlugins, () => keepLines]
export const saidPlugins: Plugins = [...notePlugins, readAsSaid, () => keepLinesBelow]
