import type { Options } from 'react-markdown'
import remarkGfm from 'remark-gfm'

interface Node {
  type: string
  value?: string
  lang?: string
  children?: Node[]
}

const HOLDS_BLOCKS = ['root', 'blockquote', 'list', 'listItem', 'footnoteDefinition']

/** Markup in a text is never the page's own: it is shown as the code that it is. */
function showHtml(node: Node): void {
  if (!HOLDS_BLOCKS.includes(node.type)) return
  for (const child of node.children ?? []) {
    if (child.type === 'html') Object.assign(child, { type: 'code', lang: 'html' })
    else showHtml(child)
  }
}

export const remarkPlugins: Options['remarkPlugins'] = [remarkGfm, () => showHtml]
