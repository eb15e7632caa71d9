// Markdown hides what a text defines below itself, as in "[1]: https://…", and knows it only where it is parsed with the
// rest. Here a companion's sources are shown as they were written, and each piece of the text has those that it names.

/** In a block of code nothing is defined. */
const CODE = /^[ \t]*(`{3,}(?=[^`\n]*$)|~{3,}).*?(?:^[ \t]*\1|(?!.))/
/** In lists and quotes, too. */
const DEFINITION = /^((?:[ \t]*(?:>|[-*+]|\d{1,9}[.)]))*[ \t]{0,3})(\[[^\]\r\n]+\]):[ \t]*(\S*)/
const CODE_OR_DEFINITION = new RegExp(`${CODE.source}|${DEFINITION.source}`, 'gms')

const MARK = /\[[^[\]\r\n]+\](?!:)/g

/** In "[Ana]: Yes" there is none. */
const isAddress = (words: string) => /[:/#]|\.\w/.test(words)

/** What the marks of a text lead to. */
export type Sources = Map<string, string>

export function sourcesOf(text: string): Sources {
  const sources: Sources = new Map()
  for (const [, , , mark, address = ''] of text.matchAll(CODE_OR_DEFINITION)) {
    if (mark && !mark.startsWith('[^') && isAddress(address)) sources.set(mark.toLowerCase(), address)
  }
  return sources
}

/** The definitions of those that a piece names, as text. */
export function sourcesFor(piece: string, sources: Sources): string {
  if (sources.size === 0) return ''
  const marks = new Set(piece.match(MARK)?.map(mark => mark.toLowerCase()))
  return [...marks].map(mark => (sources.has(mark) ? `${mark}: ${sources.get(mark)}\n` : '')).join('')
}

/** With all that it defines in sight. Files are read as their authors know it: there an address stays out of sight. */
export function showDefinitions(piece: string, said: boolean): string {
  const marks = new Set(piece.match(MARK))
  return piece.replace(CODE_OR_DEFINITION, (written, code, before, mark, address) => {
    const isHidden = mark?.startsWith('[^') ? marks.has(mark) : !said && isAddress(address ?? '')
    return code || isHidden ? written : `${before}\\${written.slice(before.length)}`
  })
}
