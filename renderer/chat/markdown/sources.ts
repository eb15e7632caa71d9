// Below an answer its sources may stand as "[1]: https://…". They are read there as they were written; in the sentences
// above, "[1]" and "[the paper][1]" lead to them.
import type { Node } from './as-written.ts'

/** In "[Ana]: Yes" there is none, nor in words without end: each mark would lead to all of them. */
const SOURCE = /^[ \t>*+-]*(\[[^[\]\n^]+\]):[ \t]*<?(?!\S{2000})([^\s<>]*(?:[:/#]|\.\w)[^\s<>]*)/gm
/** A mark with the words before it, but not where it stands before its own address. */
const NAMED = /(?:\[((?!\d+\])[^[\]]+)\])?(\[[^[\]]+\])(?!: *$)/g

export type Source = RegExpMatchArray

export const sourcesOf = (text: string): Source[] => [...text.matchAll(SOURCE)]

/** Those that a piece of the text names, as Markdown. */
export function sourcesFor(piece: string, sources: Source[]): string {
  const named = piece.toLowerCase()
  return sources
    .filter(([, mark]) => named.includes(mark!.toLowerCase()))
    .map(([, mark, address]) => `${mark}: <${address}>`)
    .join('\n')
}

export function linkSources(sources: string): (tree: Node) => void {
  const addresses = new Map(sourcesOf(sources).map(([, mark, address]) => [mark, address]))

  function linked(text: string): Node[] {
    const nodes: Node[] = []
    let end = 0
    for (const { index, 0: named, 1: words, 2: mark } of text.matchAll(NAMED)) {
      const url = addresses.get(mark)
      if (!url) continue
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
