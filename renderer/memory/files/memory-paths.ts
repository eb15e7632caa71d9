import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { oneLine } from '../../../ground/cut-text.ts'
import { hasOwnEnding } from '../../../ground/note-name.ts'
import { portableName } from '../../../ground/portable-name.ts'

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

/** A path that this computer may take for the same file. */
export const clashingPath = (paths: string[], path: string) =>
  paths.find(existing => existing.toLowerCase() === path.toLowerCase())

/** The fields that a pasted note brings; a line of dashes alone is none. */
const OWN_HEADER = /^---[ \t]*\r?\n([\s\S]*?\n)---[ \t]*(?:\r?\n|$)/

/** The text of a new file, with the front matter by which a companion knows when to read it. */
export function withHeader(path: string, description: string, body: string): string {
  if (isIndexFile(path)) return body
  const own = [...(OWN_HEADER.exec(body)?.[1] ?? '').matchAll(/^([\w-]+):/gm)].map(([, field]) => field!.toLowerCase())
  const name = fileName(path).replace(/\.[^.]*$/, '')
  const missing = Object.entries({ name, description: oneLine(description) }).filter(([field]) => !own.includes(field))
  const header = ['---', ...missing.map(([field, value]) => `${field}: ${value}`)].join('\n')
  return own.length > 0 ? body.replace('---', () => header) : `${header}\n---\n\n${body}`
}

/** Versions travel as text, so only such a file can be given an older one. */
export const isText = ({ kind, content }: MemoryFile) => kind === 'markdown' || (kind !== 'image' && content !== '')
