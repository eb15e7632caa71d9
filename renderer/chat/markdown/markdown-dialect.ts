import type { Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'

interface Node {
  type: string
  value?: string
  lang?: string
  children?: Node[]
  data?: { hProperties?: Record<string, string> }
}

/** Nobody writes so, and what is nested without end can be neither drawn nor read. */
const DEEPEST = 100

const HOLDS_BLOCKS = ['root', 'blockquote', 'list', 'listItem', 'footnoteDefinition']

/** Markup in a text is never the page's own: it is shown as the code that it is. */
function showHtml(node: Node, depth = 0): void {
  if (depth > DEEPEST) throw new Error('The text is nested too deeply.')
  for (const child of node.children ?? []) {
    if (child.type === 'html' && HOLDS_BLOCKS.includes(node.type)) Object.assign(child, { type: 'code', lang: 'html' })
    else showHtml(child, depth + 1)
  }
}

/** Each block reads from the side where its own language begins; code always from the left. */
function findDirections({ children = [] }: Node): void {
  for (const child of children) if (child.type !== 'code') child.data = { hProperties: { dir: 'auto' } }
}

const adapt = (tree: Node) => {
  showHtml(tree)
  findDirections(tree)
}

export const remarkPlugins: Options['remarkPlugins'] = [remarkGfm, () => adapt]
