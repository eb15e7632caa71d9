// The companion's own memory: Markdown files in a git repository, each change a commit.
import { lstatSync } from 'node:fs'
import { basename, isAbsolute, join, relative, sep } from 'node:path'
import { keptName } from '../../../ground/files/as-on-disk.ts'
import { refuseDoubled, refuseLeftOut, toldShorter } from '../../../ground/notes/left-out.ts'
import { beginningOf, isBeginning, withBeginning } from '../../../ground/notes/note-beginning.ts'
import { withFields } from '../../../ground/notes/note-fields.ts'
import { hasOwnEnding } from '../../../ground/notes/note-name.ts'
import { NOT_FOUND, withReplaced } from '../../../ground/notes/replace-text.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { comparable, wordsOf } from '../../../ground/search-words.ts'
import { type FrontMatter, frontMatter, isIndex, isWritten, kindOf } from '../store/memory/memory-files.ts'
import { ChangedMeanwhile, type Memory, type Note, type NoteFile } from '../store/store.ts'
import { failureText } from '../system/failure-text.ts'
import {
  isImportRecord,
  listAttached,
  mayBeAttached,
  readAttached,
  refuseAttached,
  searchArchives,
} from './archives.ts'
import { closestLines, latestFirst, type PlacedLine } from './closest-lines.ts'
import { isInside, withoutVariables } from './places.ts'
import { changedNote, deletedNote, hasNews, isGone, knowsNote, sawNote } from './seen-notes.ts'
import { flag, type Input, optional, record, string, type Tool, type ToolContext, text } from './tool.ts'

const path = string('Path of the file in the memory, such as "facts.md" or "people/ana.md"')
const reason = string('Why, in a few words')

export const noSuchFile = (file: string) => `There is no file ${file} in the memory.`

export const look: Tool = {
  name: 'Memory',
  description:
    'Looks into your memory: with path one file, with query the lines that speak of it, with neither the list of files. It also reaches past conversations that were imported from other apps, and repositories that are attached to you.',
  parameters: record({
    path,
    query: string('What to look for; in past conversations also the month of it, as in "trip 2026-04"'),
    character: { type: 'number', description: 'Where to go on in a long file, as its last page says' },
  }),
  kind: 'look',
  async run(input, context) {
    // A link to a folder means its index.
    const wanted = optional(input, 'path')?.replace(/\/$/, '/MEMORY.md')
    if (wanted) {
      const file = fileIn(input, context)
      const note = await existing(file, context)
      refuseNoText(file, note)
      const found = note ?? (await readAttached(context.memory, wanted))
      // Looking for what isn't there yet is no failure.
      if (found === null) return await missing(file, context)
      const start = Math.max(1, Math.floor(Number(input.character) || 1)) - 1
      // Its model would get less of a longer one.
      const page = pageOf(found, start + 1, Math.min(PAGE, context.window))
      if (note !== null) await sawNote(file, note, { start, end: page.end }, context)
      return page.text
    }
    const query = optional(input, 'query')
    const lines = await (query === undefined ? listFiles(context.memory) : search(query, context))
    return lines.join('\n') || (query === undefined ? 'The memory is empty.' : 'Nothing in the memory speaks of that.')
  },
}

const missing = async (file: string, context: ToolContext) => noSuchFile(file) + (await namesakes(file, context))

/** A note is easily taken for missing, or begun a second time, when its folder was left out. */
async function namesakes(file: string, { memory }: ToolContext): Promise<string> {
  const name = (path: string) => basename(path).toLowerCase()
  // Every skill has a SKILL.md, as every folder has its index.
  const isNamesake = ({ relative_path: path }: NoteFile) =>
    path !== file && name(path) === name(file) && !isIndex(path) && !path.endsWith('/SKILL.md')
  const others = await memory.notes(files => files.filter(isNamesake).slice(0, 5))
  const places = others.map(({ relative_path }) => relative_path).join(', ')
  return places && ` There is ${places}.`
}

const PAGE = 50_000

/** It ends with a line, where lines aren't as long as pages. */
function pageOf(text: string, character: number, most: number): { text: string; end: number } {
  if (character === 1 && text.length <= most) return { text, end: Infinity }
  if (character > text.length)
    return { text: `(The file ends before character ${character}: it has ${text.length}.)`, end: 0 }
  const rest = text.slice(character - 1)
  if (rest.length <= most) return { text: rest, end: Infinity }
  const lineEnd = rest.lastIndexOf('\n', most - 1) + 1
  const page = rest.slice(0, lineEnd > most / 2 ? lineEnd : most)
  const end = character - 1 + page.length
  const remark = `(This is a part of the file, which has ${text.length} characters. It goes on with character ${end + 1}.)`
  return { text: `${page.trimEnd()}\n${remark}`, end }
}

async function listFiles(memory: Memory): Promise<string[]> {
  const notes = await memory.notes()
  return [
    ...notes.map(({ relative_path, description }) => `- ${relative_path}${description ? `: ${description}` : ''}`),
    ...(await listAttached(memory)),
  ]
}

/** Of one note, so that a long one leaves room for the others. */
const MOST_OF_A_NOTE = 10
const MOST_LINES = 30
const MOST_IN_LONGER_WORDS = 10

/** Stands above notes that may be about something else: "parents" have a "rent", too. */
export const IN_LONGER_WORDS = '(These have it only as a part of longer words:)'

/** The files follow, and a colon. */
export const MORE_STANDS_IN = '(More of this stands in '

/** The line by which an import leads to what it brought. */
const SIGNPOST = '](history/)'

/** The companion's own notes come first, and no amount of history crowds them out. */
async function search(query: string, { memory, signal }: ToolContext): Promise<string[]> {
  const lines = (await memory.notes())
    .filter(({ relative_path: path }) => isWritten(path) && !/^skills\//.test(path) && !isImportRecord(path))
    .sort((one, other) => latestFirst(one.relative_path, other.relative_path))
    .flatMap(linesOf)
    .filter(({ line }) => !line.includes(SIGNPOST))
  const shown = new Map<string, number>()
  const closest = closestLines(lines, query)
  const own = closest.filter(({ path }) => {
    const before = shown.get(path) ?? 0
    shown.set(path, before + 1)
    return before < MOST_OF_A_NOTE
  })
  const left = [...shown].filter(([, count]) => count > MOST_OF_A_NOTE).map(([path]) => path)
  const found = [
    ...own.slice(0, MOST_LINES).map(asHit),
    // Else a companion takes these for all of them.
    ...(own.length > MOST_LINES ? [`(And ${own.length - MOST_LINES} more lines. Further words find fewer.)`] : []),
    ...(left.length > 0 ? [`${MORE_STANDS_IN}${left.slice(0, 5).join(', ')}: read it with path.)`] : []),
  ]
  const archived = await searchArchives(memory, query, signal)
  return [...found, ...archived, ...withinWords(lines, new Set(closest), query)]
}

const asHit = ({ place, line, heading }: NoteLine) => `${place}: ${line}${heading && ` (under “${heading}”)`}`

/** Some languages write several words as one: a "Suppe" may stand there as "Linsensuppe" alone. */
function withinWords(lines: NoteLine[], found: Set<NoteLine>, query: string): string[] {
  const long = wordsOf(query).filter(word => /^\p{L}{4,}$/u.test(word))
  if (long.length === 0) return []
  // Of "Suppen", what a "Linsensuppe" has too.
  const parts = long.map(word => (word.length > 5 ? word.slice(0, -1) : word))
  const longer = new RegExp(parts.map(part => `\\p{L}${part}|${part}\\p{L}{3}`).join('|'), 'u')
  const others = lines.filter((one, index) => {
    // Of a long note with such a name or heading the first line does.
    const isFirst = one.about !== lines[index - 1]?.about
    return !found.has(one) && longer.test(comparable(isFirst ? `${one.line}\n${one.about}` : one.line))
  })
  return others.length > 0 ? [IN_LONGER_WORDS, ...others.slice(0, MOST_IN_LONGER_WORDS).map(asHit)] : []
}

interface NoteLine extends PlacedLine {
  path: string
  /** The one right above it. */
  heading: string
}

/** What a note is about stands in its name, its description and its headings, and seldom again in its lines. */
function linesOf({ relative_path: path, name = '', description, content }: Note): NoteLine[] {
  const note = [path.replace(/\.md$/, ''), name, description ?? ''].join('\n')
  const own = { path, title: `${basename(path, '.md')}\n${name}`, about: note, heading: '' }
  // That of a short note is often its first line.
  const isNews = description && !content.startsWith(description)
  const lines: NoteLine[] = isNews ? [{ ...own, place: path, line: description }] : []
  /** What its front matter says beside those comes last: of a web clipping that is much, and seldom what is looked for. */
  const further: NoteLine[] = []
  const front = frontMatter(content)
  const start = front ? content.slice(0, -front.body.length || undefined).split('\n').length - 1 : 0
  let headings: string[] = []
  /** A heading that nothing stands under, so far. */
  let bare: NoteLine | undefined
  for (const [index, text] of content.split('\n').entries()) {
    const place = `${path}:${index + 1}`
    if (index < start) {
      const isTold = /^(?:---|name:|description:|\s*$)/i.test(text)
      if (!isTold) further.push({ ...own, place, line: text.trim() })
      continue
    }
    const [, marks, title] = /^\s*(#+)\s+(.*)/.exec(text) ?? []
    if (marks) {
      if (bare) lines.push(bare)
      headings = [...headings.slice(0, marks.length - 1), title!.trim()]
      bare = isIndex(path) ? undefined : { ...own, place, line: title!.trim() }
    } else if (/[^\s-]/.test(text)) {
      bare = undefined
      const [title, about] = [own.title, note].map(text => [text, ...headings].join('\n'))
      lines.push({ place, path, line: text.trim(), title: title!, about: about!, heading: headings.at(-1) ?? '' })
    }
  }
  return [...lines, ...(bare ? [bare] : []), ...further]
}

/** Else a companion says that it is gone. */
const STAYS_ELSEWHERE =
  ' If somebody wants this forgotten: other notes may still speak of it, and past chats keep it. Say so.'

const insert: Tool = {
  name: 'memory_insert',
  description: 'Adds text at the end of a memory file. The file is made when it is missing.',
  parameters: record({ path, text: string('What to add'), description: string('What a new file is about'), reason }, [
    'path',
    'text',
  ]),
  kind: 'memory',
  besides: ['reason'],
  async run(input, context) {
    const file = fileIn(input, context)
    const added = text(input, 'text')
    const old = await existing(file, context)
    refuseDoubled(added, old ?? '')
    const isNote = kindOf(file) === 'markdown'
    const front = isNote ? frontOf(added) : null
    // What the note says there already may have been copied from it.
    const more = front?.more && !frontMatter(old ?? '')?.more.includes(front.more) ? `${front.more}\n\n` : ''
    const body = more + (front?.body ?? added)
    if (old !== null) return await save(file, `${old.trimEnd()}\n${body}\n`, old, input, context)
    const description = optional(input, 'description') ?? front?.body ?? added
    const content = isNote && !isIndex(file) ? withFields(file, added, beginningOf(description)) : body
    return await save(file, `${content}\n`, null, input, context)
  },
}

const replace: Tool = {
  name: 'memory_replace',
  description: 'Replaces a piece of text in a memory file; an empty new text takes it out.',
  parameters: record(
    { path, old_string: string('The text as it stands'), new_string: string('The new text'), reason },
    ['path', 'old_string', 'new_string'],
  ),
  kind: 'memory',
  besides: ['reason'],
  async run(input, context) {
    const file = fileIn(input, context)
    const old = await existing(file, context)
    if (old === null) throw new Error(await missing(file, context))
    const [piece, given] = [text(input, 'old_string'), text(input, 'new_string')]
    if (piece.includes('\n')) refuseLeftOut(given, piece)
    const secrets = await context.secrets()
    const changed = async (part: string) => await withReplaced(part, secrets.original(piece, part), given)
    // First below the description: that may hold the same words, and prompts don't show it beside the text.
    const body = frontOf(old)?.body ?? old
    const content = await changed(body).then(
      said => old.slice(0, old.length - body.length) + said,
      error => (error.message === NOT_FOUND ? changed(old) : Promise.reject(error)),
    )
    const saved = await save(file, content, old, input, context)
    return given.trim() ? saved : saved + STAYS_ELSEWHERE
  },
}

const rewrite: Tool = {
  name: 'memory_rethink',
  description:
    'Writes a whole memory file anew, or deletes it. Without front matter in the new text, the old one stays.',
  parameters: record(
    {
      path,
      content: string('The whole new text'),
      delete: { type: 'boolean', description: 'True, in place of content: the file goes' },
      reason,
    },
    ['path'],
  ),
  kind: 'memory',
  besides: ['reason'],
  async run(input, context) {
    const file = fileIn(input, context)
    if (!flag(input, 'delete')) {
      const content = text(input, 'content')
      const old = await existing(file, context)
      if (old === null && (await isGone(file, context)))
        throw new Error(
          `${await missing(file, context)} Somebody has deleted or renamed it since you saw it, and nothing was written. If a new one is wanted, make it with memory_insert.`,
        )
      if (old?.trim() && [null, 'soon'].includes(await knowsNote(file, old, context)))
        throw new Error(
          `${file} would be replaced, and you don’t have the whole of it before you as it is now. Look at it with Memory first, and write it in the answer after that; or change a part of it with memory_replace.`,
        )
      refuseLeftOut(content, old ?? '')
      const whole = withFront(file, content, old)
      return (await save(file, whole, old, input, context, true)) + toldShorter(whole, old ?? '')
    }
    if (optional(input, 'content')) throw new Error('Give either "content" or "delete". Nothing was changed.')
    const old = await existing(file, context)
    if (old !== null && (await hasNews(file, old, context)))
      throw new Error(
        `${file} has changed since you saw it, and nothing was deleted. Look at it with Memory first, and keep what is new.`,
      )
    try {
      await context.memory.delete(file, message(input, `Delete ${file}`, context), old)
    } catch (error) {
      throw unchanged(error)
    }
    deletedNote(file, context)
    return `Deleted ${file}.${STAYS_ELSEWHERE}`
  },
}

/** A note whose name was given without its ".md" has one all the same: without it no search would find it. */
export function fileIn(input: Input, { memory }: Pick<ToolContext, 'memory'>): string {
  const given = withoutVariables(text(input, 'path'), { memory })
  const isWhole = isAbsolute(given) && isInside(memory.folder, given)
  const inside = isWhole ? relative(memory.folder, given).split(sep).join('/') : given
  const file = inside.replace(/^(?:\.?[\\/])+/, '').replace(/\/$/, '/MEMORY.md') || 'MEMORY.md'
  // Not a path in memory, which is said later.
  if (/\\|^[a-z]:/i.test(file)) return file
  if (hasOwnEnding(file)) return asKept(file, memory)
  const kept = asKept(file, memory)
  try {
    return lstatSync(join(memory.folder, kept)).isDirectory() ? `${kept}/MEMORY.md` : kept
  } catch {
    return asKept(`${file}.md`, memory)
  }
}

/** "People/Ana.md" is people/ana.md, and a new one "Why?.md" would stop every backup. */
export function asKept(file: string, { folder }: Pick<Memory, 'folder'>): string {
  let kept = ''
  for (const name of file.split('/')) kept += `${kept && '/'}${keptName(join(folder, kept), name)}`
  return kept
}

async function existing(file: string, { memory }: ToolContext): Promise<string | null> {
  try {
    return await memory.read(file)
  } catch (error) {
    if (String(error).includes('File not found')) return null
    throw error
  }
}

/** People keep documents and pictures there, too. Read as text they are nonsense, and written back they are destroyed. */
function refuseNoText(file: string, content: string | null): void {
  const kind = content?.startsWith('%PDF-') ? 'a PDF' : content?.includes('\0') ? 'a binary file' : null
  if (kind) throw new Error(`${file} is ${kind}, and no note. To read it, open it as a file: $MEMORY_DIR/${file}`)
}

/** Two lines across a text are no front matter. */
function frontOf(text: string): FrontMatter | null {
  const front = frontMatter(text)
  return front && Object.keys(front.fields).length > 0 ? front : null
}

/** Prompts show notes without it, and so they are written anew. */
function withFront(file: string, text: string, old: string | null): string {
  if (kindOf(file) !== 'markdown' || isIndex(file) || frontOf(text)) return text
  if (old === null) return withFields(file, text, beginningOf(text))
  const front = frontOf(old)
  return front ? old.slice(0, old.length - front.body.length) + text : text
}

/** Of a note in a folder the model is told the description alone, so it is reminded of one that may no longer hold. */
function givenDescription(file: string, text: string): string {
  const front = kindOf(file) === 'markdown' && file.includes('/') ? frontOf(text) : null
  const about = front?.fields.description
  return about && !isBeginning(about, front.body) ? ` Its description is still “${about}”.` : ''
}

const message = (input: Input, otherwise: string, { commitPrefix }: ToolContext) =>
  commitPrefix + (optional(input, 'reason') ?? otherwise).split('\n')[0]!.slice(0, 200)

/** What the refusal says of the memory's folder isn't so here. */
const unchanged = (error: unknown) =>
  error instanceof ChangedMeanwhile
    ? error
    : new Error(`${failureText(error).split('\n\n')[0]}\n\nNothing was changed.`)

/** A refused text is taken out again, so that the memory stays clean; the refusal says that it lay there. */
async function save(
  file: string,
  text: string,
  before: string | null,
  input: Input,
  context: ToolContext,
  isWhole = false,
): Promise<string> {
  refuseNoText(file, before)
  const knowledge = isWhole || before === null ? 'whole' : await knowsNote(file, before, context)
  const secrets = await context.secrets()
  // From one note to another a secret gets nowhere new.
  const others = text.includes('[secret ') ? await context.memory.notes() : []
  const known = [before ?? '', ...others.map(({ content }) => content)].join('\n')
  const content = secrets.restore(withBeginning(text, before ?? ''), before ?? '', known, true)
  secrets.refuseNames(content, words => known.includes(words))
  try {
    await context.memory.write(file, content, message(input, `Update ${file}`, context), before, true)
  } catch (error) {
    if (error instanceof ChangedMeanwhile) throw error
    const back =
      before === null
        ? context.memory.delete(file, undefined, content)
        : context.memory.write(file, before, undefined, content)
    await back.catch(() => {})
    throw unchanged(error)
  }
  await changedNote(file, content, knowledge, context)
  return `Saved ${file}.${before === null ? await namesakes(file, context) : givenDescription(file, content)}`
}

/** What lies in an attached repository alone is only read. */
const ofOwnNotes = (tool: Tool): Tool => ({
  ...tool,
  async run(input, context) {
    const file = fileIn(input, context)
    if (mayBeAttached(file) && (await existing(file, context)) === null) await refuseAttached(context.memory, file)
    return await tool.run(input, context)
  },
})

const changes = new WeakMap<Memory, OneAtATime>()

/** Each reads the file and then writes it: two calls at once would lose each other's change. The person writes there, too. */
const oneAfterAnother = (tool: Tool): Tool => ({
  ...tool,
  run(input, context) {
    const serial = changes.get(context.memory) ?? new OneAtATime()
    changes.set(context.memory, serial)
    const run = async () => await tool.run(input, context)
    return serial.run(() => run().catch(error => (error instanceof ChangedMeanwhile ? run() : Promise.reject(error))))
  },
})

export const memoryTools: Tool[] = [look, ...[insert, replace, rewrite].map(ofOwnNotes).map(oneAfterAnother)]
