// What of a companion's memory stands in its prompt: the notes of the core whole, of all others the names.
import { dirname } from 'node:path/posix'
import { isWritten } from '../../store/memory/memory-files.ts'
import { estimateTokens } from '../../store/message-size.ts'
import type { Note, NoteFile } from '../../store/store.ts'
import { shortenedText } from './fit-messages.ts'
import { memoryShare } from './small-models.ts'

/** In characters: of a file that has grown out of bounds only the beginning is shown. */
const MOST_OF_A_FILE = 20_000
const MOST_LISTED = 200

/** Who the companion is, and with whom: of these at least a part is always there. */
const IDENTITY = /^(?:system\/)?(?:MEMORY|persona|human|relationship)\.md$/

const listed = ({ relative_path, description }: Note) =>
  `- ${relative_path}${description ? `: ${description.slice(0, 300).toWellFormed()}` : ''}`

/** Each folder in turn gives one, or a diary would leave no room for what the companion knows of people. */
function inTurn<File extends NoteFile>(files: File[]): File[] {
  const folders = Map.groupBy(files, ({ relative_path }) => dirname(relative_path))
  const turns = new Map([...folders.values()].flatMap(beside => beside.map((file, turn) => [file, turn])))
  return files.toSorted((one, other) => turns.get(one)! - turns.get(other)!)
}

/** The core, and of all others those that can be listed. */
function partsOf<File extends NoteFile>(files: File[]): { core: File[]; others: File[] } {
  const texts = files.filter(({ relative_path: path }) => isWritten(path) && !path.startsWith('skills/'))
  const paths = texts.map(({ relative_path }) => relative_path)
  // Whoever clears the folder with a command deletes the index, too.
  const isRooted = paths.includes('MEMORY.md') || !paths.some(path => path.startsWith('system/'))
  const isCore = ({ kind, relative_path }: NoteFile) =>
    kind === 'markdown' && (isRooted ? !relative_path.includes('/') : relative_path.startsWith('system/'))
  const others = inTurn(texts.filter(file => !isCore(file)))
  // One more than is shown tells that there are more.
  return { core: texts.filter(isCore), others: others.slice(0, MOST_LISTED + 1) }
}

/** All that `coreMemory` needs to be given, so that the thousands of others needn't be read for each message. */
export function filesOfPrompt(files: NoteFile[]): NoteFile[] {
  const { core, others } = partsOf(files)
  return [...core, ...others]
}

/** `window`: how much the model takes, in tokens. `coreOnly` leaves out what lies beside the core, even its names. */
export function coreMemory(notes: Note[], window: number, coreOnly = false): string {
  const parts = partsOf(notes)
  const { core } = parts
  const others = coreOnly ? [] : parts.others
  const budget = memoryShare(window)
  const shown = shownOf(core, budget)
  if (core.length === 0 && others.length === 0) return ''
  return [
    '<memory>',
    ...core.flatMap(note => shown.get(note) ?? []),
    ...section(
      tooMuch(budget),
      core.filter(note => !shown.has(note)),
      budget,
    ),
    ...section('Further files:', others, budget),
    '</memory>',
  ].join('\n')
}

const tooMuch = (budget: number) =>
  `These notes belong here too, but there is room for about ${budget * 4} characters. Read them when you need them, and make room when you can: shorten notes, or move what you seldom need into a folder.`

export const noteOfPrompt = (path: string, content: string) =>
  `<memory_file path="${path}">\n${content.trim()}\n</memory_file>`

/** A part says that it is one, or what stands further down would be taken for missing. */
const beginningOf = (text: string) =>
  text.length <= MOST_OF_A_FILE
    ? text.trim()
    : `${text.slice(0, MOST_OF_A_FILE).toWellFormed()}\n(This is the beginning of a file of ${text.length} characters: Memory shows the rest.)`

/** As many as fit, the small ones first: so most of them are there. */
function shownOf(core: Note[], budget: number): Map<Note, string> {
  const shown = new Map<Note, string>()
  let left = budget
  const weigh = (note: Note) => (IDENTITY.test(note.relative_path) ? 0 : note.content.length)
  for (const note of core.toSorted((one, other) => weigh(one) - weigh(other))) {
    const beginning = beginningOf(note.content)
    const content = IDENTITY.test(note.relative_path) ? shortenedText(beginning, budget / 4) : beginning
    const text = noteOfPrompt(note.relative_path, content)
    const size = estimateTokens(text)
    if (size > left) continue
    left -= size
    shown.set(note, text)
  }
  return shown
}

/** A long list gives way too, and says so: a note that isn't named there would be taken for missing. */
function section(title: string, notes: Note[], budget: number): string[] {
  let left = budget / 2
  const lines = notes
    .slice(0, MOST_LISTED)
    .map(listed)
    .filter(line => (left -= estimateTokens(line)) > 0)
    .sort()
  const more = lines.length < notes.length ? ['(There are more: Memory lists and finds them.)'] : []
  return lines.length > 0 ? [title, ...lines, ...more] : []
}
