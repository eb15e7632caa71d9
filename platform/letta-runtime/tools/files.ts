// Files in the chat's working folder.
import { existsSync } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import { basename, join, relative, sep } from 'node:path'
import type { PdfText } from '../../../ground/files/pdf-text.ts'
import { pictureType } from '../../../ground/files/picture-type.ts'
import { refuseLeftOut, toldShorter } from '../../../ground/notes/left-out.ts'
import { asItStands, replaceText, type Text } from '../../../ground/notes/replace-text.ts'
import { inThread } from '../system/in-thread.ts'
import { listFolder } from '../system/list-folder.ts'
import type { HiddenSecrets } from './hidden-secrets.ts'
import { asKept } from './memory.ts'
import { isInside, pathFrom, realPath } from './places.ts'
import { type FileMark, LARGEST, markOfFile, readWhole, replaceFile, withPlainFile } from './plain-file.ts'
import { piecesOf, readPage } from './read-page.ts'
import { type TextForm, textForm } from './text-form.ts'
import { flag, type Input, optional, record, string, type Tool, type ToolContext, text } from './tool.ts'

const MAX_LINES = 2_000
/**
 * Read caps a page at this many characters, and LS its listing of names.
 */
const MAX_TEXT = 100_000

/** Enough of a file to tell what it holds. */
const BEGINNING = 256 * 1024

/**
 * Offsets in text taken out of a PDF match no place in the file itself, so a PDF is recorded with
 * this range instead of the page's.
 */
const ALL = { start: 0, end: Infinity }

const ZIPPED = /\.(?:docx|xlsx|pptx|od[tsp])$/i
/** Else small models say that nobody can read a letter made with Word. */
const IN_ZIP =
  ' But it can be read: it is a zip archive with the text in XML files (of a .docx in word/document.xml), which a command can take out.'

/**
 * This is the path as the model gave it, neither resolved nor checked, with "." when it is absent;
 * the work itself uses target.
 */
const path = (input: Input) => optional(input, 'file_path') ?? '.'

/** Links are followed once, and the work is done where they lead. */
const target = (input: Input, { cwd }: ToolContext) => realPath(pathFrom(cwd, text(input, 'file_path')))

const file = string('Path of the file: absolute, from the working folder, or from the home with ~/')

export const readTool: Tool = {
  name: 'Read',
  description: `Reads a text file (with line numbers), a PDF or an image. It gives at most ${MAX_LINES} lines at a time, and says where to go on.`,
  parameters: record(
    {
      file_path: file,
      offset: { type: 'number', description: 'First line, from 1' },
      limit: { type: 'number', description: 'How many lines' },
      character: {
        type: 'number',
        description: 'Where to begin in a first line that is too long for one page, from 1',
      },
    },
    ['file_path'],
  ),
  kind: 'look',
  path,
  async run(input, context) {
    const path = target(input, context)
    return await withPlainFile(path, async (file, mark) => {
      const beginning = Buffer.alloc(Math.min(BEGINNING, Number(mark.size)))
      // The position is given as 0, so the handle's own position stays at the start, and a later
      // readFile still gets the whole file.
      const { bytesRead } = await file.read(beginning, 0, beginning.length, 0)
      // A read may bring fewer bytes than asked for; without this cut, the zeros left in the
      // buffer would be judged as content.
      const seen = beginning.subarray(0, bytesRead)
      const isWhole = mark.size <= BEGINNING
      // Records for later writes and edits which part the model was given. The bytes go along only
      // if the beginning is the whole file, at most 256 KB; otherwise undefined is passed. A
      // picture returns before this is called and leaves no record here.
      const knows = (part: { start: number; end: number }) =>
        context.seen.read(path, mark, isWhole ? seen : undefined, part, context.callId)
      const mimeType = pictureType(seen)
      if (mimeType) {
        if (mark.size > LARGEST) throw new Error(`${path} is a picture of ${inWords(mark.size)}, which is too large.`)
        const data = await file.readFile()
        return { content: [{ type: 'image', data: data.toString('base64'), mimeType }] }
      }
      // Null means "not a PDF", which is why the checks below compare with null. Past the binary
      // answer, either form or pdf is set, and the pdf! further down relies on that.
      const pdf = isPdf(seen) ? await textOfPdf(path, file, mark, context.signal) : null
      const form = pdf === null ? textForm(seen, isWhole) : null
      if (!form && pdf === null)
        return `${path} is a binary file of ${inWords(mark.size)}, not a text.${ZIPPED.test(path) ? IN_ZIP : ''}`
      // Missing or unusable numbers fall back to the start of the file and to MAX_LINES. The page
      // shrinks with the model's window: 40,000 gives 30,000 characters, while 200,000 would give
      // 150,000 and is held to MAX_TEXT.
      const order = {
        from: atLeastOne(input.offset) ?? 1,
        character: atLeastOne(input.character) ?? 1,
        lines: atLeastOne(input.limit) ?? MAX_LINES,
        // Tokens mostly have four characters, but in a table hardly more than one. The model would get less of a longer page.
        characters: Math.min(MAX_TEXT, Math.floor(context.window * 0.75)),
      }
      const page = await readPage(form ? piecesOf(file, form.encoding) : [pdf!], order, context.signal)
      // Called only once the page has been read, so a read that fails or is stopped doesn't count
      // as seen.
      knows(form ? page : ALL)
      return pageInWords(page, order, form?.name ?? null, await context.secrets())
    })
  },
}

/** Only by its beginning: the source of a program that reads PDFs has this mark, too, further down. */
const isPdf = (beginning: Buffer) => beginning.toString('latin1', 0, 5) === '%PDF-'

/** A model that was given its text, by Read or by a command, may take it for a text file, and would destroy it. */
function refuseNoText(path: string, bytes: Buffer): void {
  const kind = isPdf(bytes) ? 'a PDF' : textForm(bytes) ? null : 'a binary file'
  if (kind) throw new Error(`${path} is ${kind}, and no text. Write to another file, or use a command.`)
}

/** Small models save a “Word file” so, and say that it's done. */
function refuseDocumentName(path: string): void {
  // Without a match, the empty array leaves ending undefined. Write asks this only for a path
  // where no file exists yet; an existing file is judged by its bytes.
  const [ending] = /\.(?:pdf|docx|xlsx|pptx|od[tsp])$/i.exec(path) ?? []
  if (ending)
    throw new Error(`No program would open plain text as ${ending}. Make it by a command, or write a text file.`)
}

async function textOfPdf(path: string, file: FileHandle, { size }: FileMark, signal: AbortSignal): Promise<string> {
  // The size is checked before readFile, so that a huge file is never loaded into memory.
  if (size > LARGEST) throw new Error(`${path} is a PDF of ${inWords(size)}, which is too large.`)
  const read = await inThread<PdfText>('read-pdf', await file.readFile(), signal)
  // This stands before the check of the result, so that a stopped call ends as stopped and isn't
  // reported as a damaged PDF.
  signal.throwIfAborted()
  if (!read) throw new Error(`${path} is a PDF that can’t be read. It may be damaged, or protected by a password.`)
  if (read.text === '')
    throw new Error(`${path} is a PDF without text: its ${counted(read.pages, 'page')} may be scanned.`)
  return read.cut ? `${read.text}\n\n(Only the first part of its ${read.pages} pages is read.)` : read.text
}

/**
 * Turns a page into numbered lines and tells how to go on. A lastLine that isn't null means the
 * last line was cut; linesInFile is null when the count isn't known.
 */
function pageInWords(
  { lines, lastLine, linesInFile }: Awaited<ReturnType<typeof readPage>>,
  { from, character }: { from: number; character: number },
  form: string | null,
  secrets: HiddenSecrets,
): string {
  if (linesInFile === 0) return '(empty file)'
  if (lines.length === 0) return `(The file ends before line ${from}: it has ${counted(linesInFile!, 'line')}.)`
  const last = from + lines.length - 1
  const notes: string[] = []
  if (lastLine !== null) {
    // A page of one line may itself have begun further in. With character 101 and 500 characters
    // shown, 600 are done, and the note says to go on at 601. In a longer page the last line began
    // at its first character.
    const shown = lines.at(-1)!.length + (lines.length === 1 ? character - 1 : 0)
    notes.push(`Line ${last} is cut: it goes on with offset ${last} and character ${shown + 1}.`)
  }
  const left = linesInFile === null ? null : linesInFile - last
  // With from 11, five lines and 20 in the file, last is 15 and the note says "5 more lines, from
  // offset 16". If the count is unknown and the last line was cut, the note about the cut line is
  // enough.
  if (left === null ? lastLine === null : left > 0)
    notes.push(`${left === null ? 'Many more lines' : counted(left, 'more line')}, from offset ${last + 1}.`)
  if (form) notes.push(`The file is written in ${form}; an edit keeps that.`)
  const numbered = lines
    .map((line, index) => {
      // Only the first line can lack its beginning, and only the last its end. hide is told so,
      // because a secret may stand at such an edge only in part.
      const cut = { start: index === 0 && character > 1, end: lastLine !== null && index === lines.length - 1 }
      return `${from + index}\t${secrets.hide(line, cut)}`
    })
    .join('\n')
  return notes.length > 0 ? `${numbered}\n(${notes.join(' ')})` : numbered
}

const write: Tool = {
  name: 'Write',
  description:
    'Writes a file, replacing what is there; read it first. Missing folders are made. To change a part of a file, use Edit.',
  parameters: record({ file_path: file, content: string('The whole new text') }, ['file_path', 'content']),
  kind: 'edit',
  path,
  /** The new text alone reads as if it were added. */
  async titleFor(input, context) {
    const path = target(input, context)
    // A missing file and an empty one both give undefined, as nothing would be lost there.
    return (await markOfFile(path))?.size ? `Write: replace all of ${basename(path)}` : undefined
  },
  // Every refusal comes before replaceFile, so a refused call leaves the file as it was.
  async run(input, context) {
    const path = target(input, context)
    // A working folder that has gone would be made anew, with this file alone in it.
    if (isInside(realPath(context.cwd), path) && !existsSync(context.cwd))
      throw new Error(`The working folder ${context.cwd} is missing.`)
    const before = (await markOfFile(path)) && (await readWhole(path))
    const given = text(input, 'content')
    // PDF source can be written as text, so content that begins like a PDF skips both checks, of
    // the old bytes and of the new name.
    if (!given.startsWith('%PDF-')) {
      if (before) refuseNoText(path, before.bytes)
      else refuseDocumentName(path)
    }
    if (before) refuseUnseen(path, before, context, true)
    else refuseUnheld(path, context)
    // A new or empty file has no form to keep: form is null, old is "", and the content is written
    // as UTF-8.
    const form = before && before.bytes.length > 0 ? textForm(before.bytes) : null
    const old = before && form ? textIn(before.bytes, form, given) : ''
    refuseLeftOut(given, old)
    const secrets = (await context.secrets()).thatShow(given, old)
    const content = secrets.restore(given, old)
    // This looks at the content after restore, so names already replaced by their secrets no
    // longer count. The callback tells which words stood in the file before.
    secrets.refuseNames(content, words => old.includes(words))
    const bytes = before && form ? inFormOf(before.bytes, form, content) : Buffer.from(content)
    // replaceFile gets the mark from before the change, or null for a new file. The mark it
    // returns is recorded with the bytes, so that the next write or edit is held against this
    // state.
    context.seen.wrote(path, await replaceFile(path, [bytes], before?.mark ?? null), [bytes], context.callId)
    return `Wrote ${given.length} characters to ${path}.${toldShorter(given, old)}${uncommitted(path, context)}`
  },
}

/** A file that no backup can hold, or not beside another, would stop every backup of its companion. */
function refuseUnheld(path: string, { memory }: ToolContext): void {
  const folder = realPath(memory.folder)
  if (!isInside(folder, path)) return
  // Names are compared in the form with "/", whatever separator the system uses.
  const name = relative(folder, path).split(sep).join('/')
  const kept = asKept(name, memory)
  if (name !== kept)
    throw new Error(`No backup can hold a file of this name in your memory. Call it ${join(folder, kept)}.`)
}

/** Only what is committed there gets to an account and its other computers. */
const uncommitted = (path: string, { memory }: ToolContext) =>
  isInside(realPath(memory.folder), path)
    ? ' It lies in your memory and isn’t committed yet: do that with git, or change notes with the memory tools.'
    : ''

/** A person's programs go on reading the file as they did. */
function inFormOf(before: Buffer, form: TextForm, content: string): Buffer {
  const old = form.open(before.subarray(0, BEGINNING))
  // Breaks are converted only if the old beginning has Windows breaks alone and the new text has
  // no "\r". Then "x\ny" becomes "x\r\ny". With mixed breaks the new text stays as given, and text
  // that already has "\r\n" doesn't get a second "\r".
  const hasWindowsBreaks = old.includes('\r\n') && !/(?<!\r)\n/.test(old) && !content.includes('\r')
  const text = hasWindowsBreaks ? content.replaceAll('\n', '\r\n') : content
  try {
    return form.close((old.startsWith(form.mark) ? form.mark : '') + form.written(text))
  } catch {
    // Text that the old form can't express is written as UTF-8, without the old mark, rather than
    // failing the whole write.
    return Buffer.from(text)
  }
}

/** Looking through more of it at once would hold up everybody. */
const MOST_COMPARED = 4 * 1024 * 1024

/** What these pieces, written by a model, are held against; "" for a huge file, where they may name no secret. */
function textIn(bytes: Buffer, { encoding }: TextForm, ...pieces: string[]): string {
  // TextDecoder drops a byte order mark, so the returned text begins with the first real
  // character.
  if (bytes.length <= MOST_COMPARED) return new TextDecoder(encoding).decode(bytes)
  if (!pieces.some(piece => piece.includes('[secret '))) return ''
  throw new Error('The file is too large for a change that names a secret. Leave its line out, or use a command.')
}

const edit: Tool = {
  name: 'Edit',
  description:
    'Replaces one piece of text in a file. The piece must stand there exactly once, unless replace_all is true.',
  parameters: record(
    {
      file_path: file,
      old_string: string('The text to replace, exactly as it stands, without the line numbers that Read gives'),
      new_string: string('What takes its place'),
      replace_all: { type: 'boolean' },
    },
    ['file_path', 'old_string', 'new_string'],
  ),
  kind: 'edit',
  path,
  // Finds the piece in the file and swaps only that, keeping the other bytes. Unlike Write, it
  // doesn't need the whole file to have been read, only that the file hasn't changed since a read.
  async run(input, context) {
    const path = target(input, context)
    const before = await readWhole(path)
    refuseNoText(path, before.bytes)
    refuseUnseen(path, before, context, false)
    // Can't be null here, since refuseNoText has thrown for bytes without a text form.
    const form = textForm(before.bytes)!
    // Positions are counted in units of form.unit bytes. With a unit of 2, a file of 7 bytes would
    // leave one byte that belongs to no position.
    if (before.bytes.length % form.unit !== 0)
      throw new Error(`${path} ends in the middle of a character, and an edit would damage it. Nothing was changed.`)
    const [piece, given] = [text(input, 'old_string'), text(input, 'new_string')]
    if (piece === given) throw new Error('The new text is the same as the old one. Nothing was changed.')
    // "and so on" may become "…".
    if (piece.includes('\n')) refuseLeftOut(given, piece)
    const whole = textIn(before.bytes, form, piece, given)
    const secrets = (await context.secrets()).thatShow(piece, whole)
    // The model sees secrets hidden, so its old text is first turned back into what the file
    // holds; the new text is then restored against that.
    const original = secrets.original(piece, whole)
    const restored = secrets.restore(given, original, whole)
    secrets.refuseNames(restored, words => whole.includes(words))
    const all = flag(input, 'replace_all')
    const [old, next] = asItStands(whole, original, restored, all)
    // The search runs on the file's bytes and not on whole, which is "" for a file over 4 MB.
    const file = opened(before.bytes, form)
    const pieces = await replaceText(file, form.written(old), form.written(next), all)
    // A string is new text and gets encoded; a range is an untouched stretch, copied as bytes
    // without being decoded. With a unit of 2, units 10 to 15 are bytes 20 to 30.
    const bytes = pieces.map(piece =>
      typeof piece === 'string'
        ? form.close(piece)
        : before.bytes.subarray(piece.from * form.unit, piece.to * form.unit),
    )
    context.seen.edited(path, await replaceFile(path, bytes, before.mark), bytes, context.callId)
    return `Edited ${path}.${uncommitted(path, context)}`
  },
}

/** It is opened piece by piece, since a large one would hold up everybody. */
const opened = (bytes: Buffer, { unit, open }: TextForm): Text => ({
  length: bytes.length / unit,
  slice: (from, to) => open(bytes.subarray(from * unit, to * unit)),
})

function refuseUnseen(
  path: string,
  { bytes, mark }: Awaited<ReturnType<typeof readWhole>>,
  { seen }: ToolContext,
  isReplaced: boolean,
): void {
  // A changed file stops both tools. Write also needs the state "known", except over an empty
  // file, where there is nothing to lose.
  const state = seen.state(path, mark, bytes)
  if (state === 'changed') throw new Error(`${path} has changed since you read it. Read it again first.`)
  if (isReplaced && bytes.length > 0 && state !== 'known')
    throw new Error(
      `Write would replace all of ${path}, and you don’t have the whole of it before you. Read it first, and write it in the answer after that; or change a part of it with Edit.`,
    )
}

const list: Tool = {
  name: 'LS',
  description: 'Lists a folder.',
  parameters: record({ path: string('The folder; the working folder when absent') }),
  kind: 'look',
  path: input => optional(input, 'path') ?? '.',
  async run(input, { cwd }) {
    const entries = await listFolder(realPath(pathFrom(cwd, optional(input, 'path') ?? '.')))
    const names = entries.map(({ name, isFolder }) => (isFolder ? `${name}/` : name))
    let shown = names.join('\n')
    if (shown.length > MAX_TEXT) {
      // Cuts at the last line break within the limit, so that no name is shown in half. The
      // entries left out are then counted from the lines that remain.
      shown = shown.slice(0, shown.lastIndexOf('\n', MAX_TEXT))
      shown += `\n(${counted(names.length - shown.split('\n').length, 'more entry', 'more entries')}; find them with Glob.)`
    }
    return shown || '(empty folder)'
  },
}

/**
 * Takes numeric strings too and rounds down: "3.7" gives 3. Zero, negative numbers, words and a
 * missing value give null, so the caller's default applies.
 */
const atLeastOne = (value: unknown) => (Number(value) >= 1 ? Math.floor(Number(value)) : null)

const counted = (count: number, one: string, many = `${one}s`) => `${count} ${count === 1 ? one : many}`

/**
 * Sizes are bigints, whose division drops the remainder: 1,536 bytes read as "1 KB".
 */
const inWords = (size: bigint) =>
  size < 1024n ? `${size} bytes` : size < 1024n ** 2n ? `${size / 1024n} KB` : `${size / 1024n ** 2n} MB`

export const fileTools: Tool[] = [readTool, write, edit, list]
