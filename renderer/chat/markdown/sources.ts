// Markdown hides what a text defines below itself, as in "[1]: https://…", and knows it only where it is parsed with the
// rest. Here a companion's sources are shown as they were written, and each piece of the text has those that it names.

/** In lists and quotes, too. */
const LINE = /^(?:[ \t]*(?:>|[-*+]|\d{1,9}[.)]))*/.source
/** In a block of code nothing is defined. */
const CODE = `${LINE}[ \\t]*(\`{3,}(?=[^\`\\n]*$)|~{3,}).*?(?:^[ \\t>]*\\1|(?!.))`
const MARK = /\[(?!\s*\])[^[\]\\\r\n]+\]/
const DEFINITION = `(${LINE}[ \\t]{0,3})(${MARK.source}):[ \\t]*(<[^<>\\r\\n]*>|\\S*)`
const CODE_OR_DEFINITION = new RegExp(`${CODE}|${DEFINITION}`, 'gms')

/** In "[Ana]: Yes" there is none. */
const isAddress = (words: string) => /[:/#]|\.\w/.test(words)

/** What the marks of a text lead to. */
export type Sources = Map<string, string>

export function sourcesOf(text: string): Sources {
  const sources: Sources = new Map()
  for (const [, , , mark, address = ''] of text.matchAll(CODE_OR_DEFINITION)) {
    if (mark && !mark.startsWith('[^') && isAddress(address)) {
      sources.set(mark.toLowerCase(), address.replace(/[\\<>]+$|[<>]/g, ''))
    }
  }
  return sources
}

/** The definitions of those that a piece names, as text. */
export function sourcesFor(piece: string, sources: Sources): string {
  if (sources.size === 0) return ''
  const marks = new Set(piece.match(new RegExp(MARK, 'g'))?.map(mark => mark.toLowerCase()))
  return [...marks].map(mark => (sources.has(mark) ? `${mark}: <${sources.get(mark)}>\n` : '')).join('')
}

/** With all that it defines in sight. Files are read as their authors know it: there an address stays out of sight. */
export function showDefinitions(piece: string, said: boolean): string {
  const footnotes = new Set(piece.match(/\[\^[^[\]\r\n]+\](?!:)/g))
  return piece.replace(CODE_OR_DEFINITION, (written, code, before, mark, address) => {
    const isHidden = mark?.startsWith('[^') ? footnotes.has(mark) : !said && isAddress(address ?? '')
    return code || isHidden ? written : `${before}\\${written.slice(before.length)}`
  })
}
