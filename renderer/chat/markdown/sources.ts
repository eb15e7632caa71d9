// Below an answer its sources may stand as "[1]: https://…". They are read there as they were written; in the sentences
// above, "[1]" and "[the paper][1]" lead to them.
import type { Node } from './as-written.ts'

/** In "[Ana]: Yes" there is none. */
const SOURCE = /^[ \t>*+-]*(\[[^[\]\n^]+\]):[ \t]*(?=\S*(?:[:/#]|\.\w))(<[^<>\n]+>|[^\s<>]+)/gm
/** A mark with the words before it, but not where it stands before its own address. */
const NAMED = /(?:\[((?!\d+\])[^[\]]+)\])?(\[[^[\]]+\])(?!: *$)/g
/** Of a link. In "[1]:[1]:[1]:" without end, each mark would lead to all that follow. */
const LONGEST = 2000

/** What the marks lead to. */
export type Sources = Map<string, string>

export const sourcesOf = (text: string): Sources =>
  new Map([...text.matchAll(SOURCE)].map(([, mark, address]) => [mark!.toLowerCase(), address!.replace(/[<>]/g, '')]))

/** Those that a piece of the text names, as Markdown. */
export function sourcesFor(piece: string, sources: Sources): string {
  const named = piece.toLowerCase()
  return [...sources]
    .filter(([mark]) => named.includes(mark))
    .map(([mark, address]) => `${mark}: <${address}>`)
    .join('\n')
}

export function linkSources(sources: string): (tree: Node) => void {
  const addresses = sourcesOf(sources)

  function linked(text: string): Node[] {
    const nodes: Node[] = []
    let end = 0
    for (const { index, 0: named, 1: words, 2: mark } of text.matchAll(NAMED)) {
      const url = addresses.get(mark!.toLowerCase())
      if (!url || url.length > LONGEST) continue
      nodes.push({ type: 'text', value: text.slice(end, index) })
      nodes.push({ type: 'link', url, children: [{ type: 'text', value: words ?? mark }] })
      end = index + named.length
    }
    return [...nodes, { type: 'text', value: text.slice(end) }]
  }
  return function link(node) {
    node.children = node.children?.flatMap(child => {
      if (child.type === 'text') return linked(child.value!)
      if (child.type !== 'link') link(child)
      return child
    })
  }
}
