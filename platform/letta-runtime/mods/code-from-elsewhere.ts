// The memory of a companion on an account is written in many places: in sandboxes, on other computers, on the website.
// Mods that come with it would run here with the person's rights, so they allow them first, as they stand.
import { createHash } from 'node:crypto'
import { lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join, relative } from 'node:path'
import type { StateFile } from '../system/state-file.ts'

export interface Code {
  /** The files, for a person. */
  names: string
  text: string
  mark: string
  /** Of each file, by its name in the folder. */
  marks: Map<string, string>
}

/** By agent, what the person has said on this computer about the code with that mark. */
export type AnsweredCode = StateFile<Record<string, { mark: string; isAllowed: boolean }>>

const MOST_SHOWN = 200_000
const MOST_NAMED = 5

/**
 * Where a link leads is said and not followed: behind it may be anything, and nothing that ends. What can't be read, as a
 * file with a name from an older program, keeps nobody from an answer.
 */
const contentOf = (path: string): Buffer => {
  try {
    const found = lstatSync(path)
    if (found.isFile()) return readFileSync(path)
    return Buffer.from(found.isSymbolicLink() ? `(A link to ${readlinkSync(path)})` : '(Not a file.)')
  } catch {
    return Buffer.from('(It can’t be read.)')
  }
}

export const markOf = (content: Buffer) => createHash('sha256').update(content).digest('hex')

/** Of the whole folder: a mod may bring in any file that lies there. */
export function codeIn(folder: string): Code {
  const files = readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => !entry.isDirectory())
    .map(entry => join(entry.parentPath, entry.name))
    .sort()
  const names = files.map(path => relative(folder, path))
  const hash = createHash('sha256')
  const marks = new Map<string, string>()
  let text = ''
  for (const [index, path] of files.entries()) {
    const content = contentOf(path)
    hash.update(JSON.stringify([names[index], content.length])).update(content)
    marks.set(names[index]!, markOf(content))
    if (text.length < MOST_SHOWN) text += `// mods/${names[index]}\n${content}\n`
  }
  // Said first: the end is easily missed.
  if (text.length >= MOST_SHOWN) text = `(This is only a part of it.)\n${text.slice(0, MOST_SHOWN)}`
  const named = names.slice(0, MOST_NAMED).map(name => `mods/${name}`)
  const more = names.length - named.length
  const all = more > 0 ? `${named.join(', ')} and ${more} more` : named.join(', ')
  return { names: all, text, mark: hash.digest('hex'), marks }
}
