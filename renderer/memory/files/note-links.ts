import { decoded } from '../../../ground/decoded.ts'
import { useStoreApi } from '../../store/use-app-store.tsx'
import { INDEX } from './memory-paths.ts'

type IsThere = (path: string) => boolean

/** The file to which a link in the note `from` leads. A folder stands for its index. */
function linkedNote(isThere: IsThere, from: string, address: string): string | undefined {
  // Companions name a file as seen from the note or from the memory's root.
  return [from, '']
    .map(base => decoded(URL.parse(address, `memory:/${encodeURI(base)}`)?.pathname ?? '').replace(/^\/+/, ''))
    .flatMap(path => [path, `${path}.md`, `${path.replace(/\/+$/, '')}/${INDEX}`])
    .find(isThere)
}

const OWN_LINK = /\[\[([^[\]\n|#]+)(?:#[^[\]\n|]*)?(?:\|([^[\]\n]*))?\]\]/g
/** Not code that ends on its own line. */
const FENCE = /^\s*(?:```[^`]*$|~~~)/

/** In Markdown's own form, the links that only memories have: `[[path]]` and `[[path|words]]`. Code stays as it is. */
function withPlainLinks(text: string, isThere: IsThere, from: string): string {
  const toRoot = '../'.repeat(from.split('/').length - 1)
  let isCode = false
  function plain(line: string): string {
    let [end, marks] = [0, 0]
    return line.replace(OWN_LINK, (written, path: string, words: string | undefined, at: number) => {
      marks += line.slice(end, at).split('`').length - 1
      end = at
      const address = encodeURI(path.trim().toWellFormed()).replaceAll('?', '%3F')
      // Unlike the other form, it names a file as seen from the root, if there is one.
      const target = [`${toRoot}${address}`, address].find(choice => linkedNote(isThere, from, choice))
      const isInCode = marks % 2 === 1
      return isInCode || !target ? written : `[${words || path}](<${target}>)`
    })
  }
  return text
    .split('\n')
    .map(line => {
      if (FENCE.test(line)) isCode = !isCode
      return isCode ? line : plain(line)
    })
    .join('\n')
}

/** For the links of a note; one that leads nowhere says so. */
export function useNoteLinks(isThere: IsThere, from: string, open: (path: string) => void) {
  const store = useStoreApi()
  return {
    withLinks: (text: string) => withPlainLinks(text, isThere, from),
    follow(address: string) {
      const path = linkedNote(isThere, from, address)
      if (path) open(path)
      else store.getState().setNotice(`There is no memory file "${decoded(address)}".`)
    },
  }
}
