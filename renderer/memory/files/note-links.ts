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

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}

/** Gives what follows the links of a note; one that leads nowhere says so. */
export function useNoteLinks(isThere: IsThere, from: string, open: (path: string) => void) {
  const store = useStoreApi()
  return (address: string) => {
    const path = linkedNote(isThere, from, address)
    if (path) open(path)
    else store.getState().setNotice(`There is no memory file "${decoded(address)}".`)
  }
}
