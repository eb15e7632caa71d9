// What a companion can look up beside its own notes: imported conversations, and attached repositories. Either may be
// far too large to be held at once.
import { readFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { nullWhenMissing } from '../../../ground/error-code.ts'
import { comparable, matchFor, rootOf, wordsOf } from '../../../ground/search-words.ts'
import { frontMatter, isImported, isWritten, memoryPaths, toldOf } from '../store/memory/memory-files.ts'
import type { AttachedCopy, Memory } from '../store/store.ts'
import { failureText } from '../system/failure-text.ts'
import { closestLines, latestFirst, type PlacedLine, partAround, writtenLines } from './closest-lines.ts'

const AT_ONCE = 32
const MOST_HITS = 20
/** A line of a conversation may be a whole page. */
const SHOWN = 400

interface ArchivedFile {
  /** As the companion names it. */
  path: string
  file: string
}

/** What an import writes around the words of a conversation: its dates and links would be taken for what was said. */
const FRAME = /^(?:\*\*.+\*\* · \d{4}-\d\d-\d\d |Imported from \w+\. |Continues (?:from|in) \[\[)/

/** What an import writes about itself, here or in an account: nobody said any of it. */
export const isImportRecord = (path: string) =>
  /^(?:history|attached\/tallowmere-history-[^/]+)\/(?:MEMORY|imports-[a-z]+)\.md$/.test(path)

/** Else a companion takes these for all of them. */
const HAS_MORE = '(There is more on this. Further words, or a month as in “2024-05”, find the rest.)'

const prefixOf = ({ name }: AttachedCopy) => `attached/${encodeURIComponent(name)}/`

/** A companion that can't look there is told so, and doesn't take it for empty. */
const unreachable = (error: unknown) => `Your attached repositories couldn't be read just now: ${failureText(error)}`

/** Plain files only: nothing here leads out of the copy. */
async function filesOf(copy: AttachedCopy): Promise<ArchivedFile[]> {
  return (await memoryPaths(copy.folder)).map(path => ({ path: prefixOf(copy) + path, file: join(copy.folder, path) }))
}

/** The files at the top of each, and its folders. */
export async function listAttached(memory: Memory): Promise<string[]> {
  try {
    const files = await Promise.all(((await memory.attached?.()) ?? []).map(filesOf))
    const tops = new Set(files.flat().map(({ path }) => path.replace(/^((?:[^/]+\/){3}).*/s, '$1')))
    return [...tops].filter(path => !path.includes('/.')).map(path => `- ${path} (read only)`)
  } catch (error) {
    return [unreachable(error)]
  }
}

/** An imported history links its files as if they lay under "history/". */
export const mayBeAttached = (path: string) => /^(?:attached|history)\//.test(path)

/** Null when there is no such file. */
export async function readAttached(memory: Memory, wanted: string): Promise<string | null> {
  if (!mayBeAttached(wanted)) return null
  for (const copy of (await memory.attached?.()) ?? []) {
    const path = wanted.replace(/^history\//, prefixOf(copy))
    const found = (await filesOf(copy)).find(file => file.path === path)
    if (found) return readFile(found.file, 'utf8')
  }
  return null
}

/** Fails for a file of an attached repository: the companion would make one of its own, and take it for the other. */
export async function refuseAttached(memory: Memory, file: string): Promise<void> {
  const isBelowOne = ((await memory.attached?.()) ?? []).some(copy => file.startsWith(prefixOf(copy)))
  if (isBelowOne || (await readAttached(memory, file)) !== null)
    throw new Error(
      `${file} lies in a repository that is attached to you and that you can only read. Nothing was changed.`,
    )
}

/** The closest lines, each after its place. A query that names nothing finds nothing here. */
export async function searchArchives(memory: Memory, query: string, signal: AbortSignal): Promise<string[]> {
  const words = wordsOf(query)
  if (words.length === 0) return []
  const imported = (await memoryPaths(memory.folder)).filter(isImported)
  let files = imported.map(path => ({ path, file: join(memory.folder, path) }))
  const remarks: string[] = []
  try {
    for (const copy of (await memory.attached?.()) ?? []) files = files.concat(await filesOf(copy))
  } catch (error) {
    remarks.push(unreachable(error))
  }

  const texts = files
    .filter(({ path }) => isWritten(path) && !isImportRecord(path))
    .sort((one, other) => latestFirst(one.path, other.path))
  // Words hold only letters and digits; "email" may be written "e-mail". This passes over most lines before they are taken
  // apart.
  const mayMatch = new RegExp(words.map(word => rootOf(word).replace(/^(\p{L})(\p{L})/u, '$1-?$2-?')).join('|'))
  let best: PlacedLine[] = []
  let isCut = false
  for (let start = 0; start < texts.length; start += AT_ONCE) {
    signal.throwIfAborted()
    const found = await Promise.all(texts.slice(start, start + AT_ONCE).map(file => linesWith(mayMatch, file)))
    const closest = closestLines([...best, ...found.flat()], query)
    isCut ||= closest.length > MOST_HITS
    best = closest.slice(0, MOST_HITS)
  }
  if (isCut && best.length === MOST_HITS) remarks.push(HAS_MORE)
  const match = matchFor(query)
  return [...best.map(({ place, line }) => `${place}: ${partAround(line, match, SHOWN)}`), ...remarks]
}

async function linesWith(pattern: RegExp, { path, file }: ArchivedFile): Promise<PlacedLine[]> {
  const text = (await readFile(file, 'utf8').catch(nullWhenMissing)) ?? ''
  if (!pattern.test(comparable(text))) return []
  const front = frontMatter(text)
  // That of an imported conversation quotes what it was called.
  const title = front?.fields.description ?? ''
  // And both tell when it was.
  const about = `${dirname(path)}\n${title}`
  return writtenLines(path, toldOf(text, front))
    .filter(({ line }) => !FRAME.test(line) && pattern.test(comparable(line)))
    .map(line => ({ ...line, about, title }))
}
