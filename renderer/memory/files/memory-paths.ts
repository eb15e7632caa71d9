import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { oneLine } from '../../../ground/cut-text.ts'
import { portableName } from '../../../ground/files/portable-name.ts'
import { looksAlike } from '../../../ground/lookalikes.ts'
import { withFields } from '../../../ground/notes/note-fields.ts'
import { hasOwnEnding } from '../../../ground/notes/note-name.ts'

/** The file that says what its folder holds. */
export const INDEX = 'MEMORY.md'

/** Empty for a file at the root. */
export const directoryOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')))

export const fileName = (path: string) => path.slice(path.lastIndexOf('/') + 1)

export const isIndexFile = (path: string) => fileName(path) === INDEX

/** What a typed name is saved as: a note called "Why?" would stop every backup. */
export function newFilePath(raw: string): string {
  const path = raw.trim().replaceAll('\\', '/').replace(/^\/+/, '')
  const isWhole = fileName(path).includes('.') && hasOwnEnding(path)
  const file = path && !isWhole ? `${path}.md` : path
  return file.split('/').map(portableName).join('/')
}

/** The path in the folder that is there: "people/ana.md" belongs into "People", as when a companion writes it. */
export function inItsFolder(paths: string[], path: string): string {
  for (let depth = path.split('/').length - 1; depth > 0; depth--) {
    const folderOf = (other: string) => other.split('/').slice(0, -1).slice(0, depth).join('/')
    const wanted = folderOf(path)
    const folders = paths.map(folderOf)
    const kept = folders.includes(wanted) ? wanted : folders.find(folder => looksAlike(folder, wanted))
    if (kept) return kept + path.slice(wanted.length)
  }
  return path
}

/** A path that this computer may take for the same file. */
export const clashingPath = (paths: string[], path: string) => paths.find(existing => looksAlike(existing, path))

/** The text of a new file, with the front matter by which a companion knows when to read it. */
export const withHeader = (path: string, description: string, body: string) =>
  isIndexFile(path) ? body : withFields(path, body, oneLine(description))

/** Versions travel as text, so only such a file can be given an older one. */
export const isText = ({ kind, content }: MemoryFile) => kind === 'markdown' || (kind !== 'image' && content !== '')
