import { closeSync, openSync, readFileSync, readSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, posix } from 'node:path'
import { isMissing } from '../../../../ground/error-code.ts'
import { isOsJunkFile } from '../../../../ground/files/os-junk.ts'
import { textEncoding } from '../../../../ground/files/text-encoding.ts'
import { splitFront } from '../../../../ground/notes/front-block.ts'
import { frontFields } from '../../../../ground/notes/front-matter.ts'
import type { MemoryEntry, Note } from '../store.ts'

const IMAGES = /\.(png|jpe?g|gif|webp|svg|bmp|avif|ico)$/i
const LARGEST_TEXT = 1024 * 1024
/** Where past conversations from another app lie, a month each. There may be thousands. */
const IMPORTED = /^history\/[a-z]+-(?:\d{4}-\d\d|undated)(?:\/|$)/

export const isImported = (path: string) => IMPORTED.test(path)

/** What is read of an imported conversation for a list that shows its first words: the link to its next part ends it. */
const BEGINNING_BYTES = 4096
const END_BYTES = 512
const FIRST_WORDS = 600

export interface FrontMatter {
  fields: Record<string, string>
  body: string
  /** What it says beside a name and a description: people keep a birthday there, or a telephone number. */
  more: string
}

/** With the lines that belong to them. */
const LABELS = /^(?:name|description):.*\r?\n(?:[ \t].*\r?\n|\r?\n)*/gim

/** The fields between two lines of "---" at the very start; null when the text has none. */
export function frontMatter(text: string): FrontMatter | null {
  const front = splitFront(text)
  if (!front) return null
  const { block, body } = front
  return { fields: Object.fromEntries(frontFields(block)), body, more: block.replace(LABELS, '').trim() }
}

/** What a companion is told of a note and searches, beside its name and description. */
export function toldOf(text: string, front = frontMatter(text)): string {
  return front?.more === '' ? front.body : text
}

export function isIndex(path: string): boolean {
  return posix.basename(path) === 'MEMORY.md'
}

/** Whether an item of the folder belongs to the memory: neither git's own, nor what a file manager leaves. */
export const isMemorys = (name: string) => name !== '.git' && !isOsJunkFile(name)

/** Every file below the folder in order. */
export async function memoryPaths(folder: string, below = ''): Promise<string[]> {
  const items = await readdir(join(folder, below), { withFileTypes: true }).catch(error => {
    if (isMissing(error)) return []
    throw error
  })
  const found = await Promise.all(
    items
      .filter(item => isMemorys(item.name))
      .map(async item => {
        const path = posix.join(below, item.name)
        if (item.isDirectory()) return memoryPaths(folder, path)
        return item.isFile() ? [path] : []
      }),
  )
  return found.flat().sort()
}

/** Nothing when the file has gone since it was listed. */
export function unlessGone<T>(look: () => T): T | undefined {
  try {
    return look()
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

export const kindOf = (path: string): MemoryEntry['kind'] =>
  /\.md$/i.test(path) ? 'markdown' : IMAGES.test(path) ? 'image' : 'other'

/** Phones give their notes as plain text. */
export const isWritten = (path: string) => /\.(?:md|txt)$/i.test(path)

/** What a file says, without its front matter; nothing when it isn't text. */
function contentOf(kind: MemoryEntry['kind'], text: string | null) {
  const front = kind === 'markdown' && text ? frontMatter(text) : null
  const { name, description } = front?.fields ?? {}
  return {
    content: front?.body ?? text ?? '',
    told: toldOf(text ?? '', front),
    ...(name && { name }),
    ...(description && { description }),
  }
}

/** What a file gives by itself: `links` are as its text has them. */
export interface FileSaid extends Note {
  size: number
  links: string[]
  told: string
}

/** With `excerpts`, an imported conversation comes without all but its first words. */
export function readSaid(folder: string, path: string, size: number, excerpts: boolean): FileSaid {
  const kind = kindOf(path)
  const file = join(folder, path)
  const isCut = excerpts && kind === 'markdown' && isImported(path) && size > BEGINNING_BYTES + END_BYTES
  const isText = kind === 'markdown' || (kind === 'other' && size <= LARGEST_TEXT)
  const text = isCut ? bothEnds(file, size) : isText ? wordsOf(readFileSync(file)) : null
  const links = text !== null && kind === 'markdown' ? linksOf(text) : []
  const said = { relative_path: path, kind, size, ...contentOf(kind, text), links }
  // As a copy, since each part of a text keeps the whole of it in memory.
  const beginning = () => said.content.slice(0, FIRST_WORDS).toWellFormed()
  return isCut ? structuredClone({ ...said, content: beginning(), told: '', excerpt: true }) : said
}

function bothEnds(file: string, size: number): string {
  const bytes = Buffer.alloc(BEGINNING_BYTES + END_BYTES)
  const opened = openSync(file, 'r')
  try {
    readSync(opened, bytes, 0, BEGINNING_BYTES, 0)
    readSync(opened, bytes, BEGINNING_BYTES, END_BYTES, size - END_BYTES)
  } finally {
    closeSync(opened)
  }
  return bytes.toString()
}

/** The text of a file, or null when it holds something else. */
export function textOf(bytes: Uint8Array): string | null {
  if (bytes.includes(0)) return null
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return null
  }
}

/** For reading: programs on Windows write notes in other forms than UTF-8, too. Null for what is no text. */
export function wordsOf(bytes: Uint8Array): string | null {
  const text = textOf(bytes)
  const encoding = text === null && textEncoding(bytes)
  return encoding ? new TextDecoder(encoding.name).decode(bytes) : text
}

/** What stands in `[[path]]`, `[[path|words]]` and `[[path#heading]]`. */
const linksOf = (text: string) => [
  ...new Set([...text.matchAll(/\[\[([^[\]\n|#]+)(?:[|#][^[\]\n]*)?\]\]/g)].map(match => match[1]!)),
]

/** The files that the links lead to, from the root or from beside the file. */
export function references({ relative_path: from, links }: FileSaid, known: ReadonlySet<string>): string[] {
  const found = new Set<string>()
  for (const link of links) {
    const target = link.trim().replaceAll('\\', '/').replace(/^\//, '')
    const beside = posix.join(posix.dirname(from), target)
    const choices = [target, `${target}.md`, posix.join(target, 'MEMORY.md'), beside, `${beside}.md`]
    const path = choices.map(choice => posix.normalize(choice)).find(choice => known.has(choice))
    if (path) found.add(path)
  }
  return [...found]
}
