// Reading and writing one note. A write that fails leaves what the person had written.
import { constants, type Stats } from 'node:fs'
import { access, lstat, mkdir, open, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import { textEncoding } from '../../../ground/files/text-encoding.ts'
import { splitFront } from '../../../ground/notes/front-block.ts'
import { refuseDoubled, refuseLeftOut, toldShorter } from '../../../ground/notes/left-out.ts'
import { withReplaced } from '../../../ground/notes/replace-text.ts'
import { partsBelow } from '../../system/parts-below.ts'
import type { ToolCall } from '../agent-tool.ts'
import { askInThread } from './ask-in-thread.ts'
import { insideVaultOnDisk, MAX_NOTE_BYTES, notePath } from './note-path.ts'
import type { SeenNotes } from './seen-notes.ts'

const NO_NOTE = "That isn't a note inside the vault."
/** A link or a pipe may have taken the note's place since it was looked at. */
const PLAIN_FILE = constants.O_NOFOLLOW | constants.O_NONBLOCK

async function locate(vault: string, path: string): Promise<{ full: string; found: Stats | undefined }> {
  const full = notePath(vault, path)
  if (!full || !(await insideVaultOnDisk(vault, full))) throw new Error(NO_NOTE)
  const found = await lstat(full).catch(error => {
    if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return undefined
    throw error
  })
  if (found && !found.isFile()) throw new Error(NO_NOTE)
  return { full, found }
}

export async function readNote(vault: string, path: string, seen: SeenNotes, call: ToolCall): Promise<string> {
  const { full, found } = await locate(vault, path)
  if (!found) throw new Error(`There's no note called ${path}.${await askInThread({ vault, missing: path })}`)
  const text = wholeText(await startOf(full))
  seen.saw(full, text, call)
  return text
}

/** More than a note may have, where it is longer. */
async function startOf(full: string): Promise<Buffer> {
  const file = await open(full, constants.O_RDONLY | PLAIN_FILE)
  return await buffer(file.createReadStream({ end: MAX_NOTE_BYTES }))
}

function wholeText(bytes: Buffer): string {
  if (bytes.length > MAX_NOTE_BYTES) throw new Error('That note is too long to read in one go.')
  return bytes.toString()
}

interface NoteWrite {
  path: string
  content: string
  /** Any other than "append" and "replace" creates. */
  mode: string
  /** What "replace" is to replace; empty for the whole note. */
  piece: string
}

export async function writeNote(vault: string, note: NoteWrite, seen: SeenNotes, call: ToolCall): Promise<string> {
  const { path, content, mode, piece } = note
  const changes = mode === 'append' || mode === 'replace'
  // Many a model names the line below which it would add something.
  if (piece && mode !== 'replace')
    throw new Error(
      'Nothing was written: old_string goes only with the mode "replace". To add below a line, replace that line by itself and the new text.',
    )
  const { full, found } = await locate(vault, path)
  if (changes && !piece && content.trim() === '')
    throw new Error('Nothing was written: "content" is empty. To clear a note, replace it by its heading.')
  const shown = partsBelow(vault, full)!.join('/')
  if (!found) {
    // Else what was meant for the "Home/Shopping list" begins a second one.
    const others = await askInThread({ vault, missing: path })
    if (mode === 'replace') throw new Error(`There's no note called ${path} to replace.${others}`)
    if (others && mode === 'append')
      throw new Error(`There's no note called ${path} to add to.${others} If a new one is wanted, create it.`)
    await mkdir(dirname(full), { recursive: true })
    if (!(await insideVaultOnDisk(vault, full))) throw new Error(NO_NOTE)
    if (await created(full, content)) {
      seen.saw(full, content, call)
      return `Created ${shown}.${others}`
    }
  }
  if (!changes) throw new Error(`A note called ${path} already exists. Append to it or choose another name.`)
  const change = mode === 'append' ? appendTo : piece ? replacePiece : replaceNote
  return await change({ ...note, full, shown }, seen, call)
}

interface NoteChange extends NoteWrite {
  full: string
  shown: string
}

async function bytesToChange({ full, path }: NoteChange): Promise<Buffer> {
  // A rename wouldn't ask whether the note may be written.
  await access(full, constants.W_OK)
  const bytes = await startOf(full)
  if (textEncoding(bytes, bytes.length <= MAX_NOTE_BYTES)?.name !== 'utf-8')
    throw new Error(`Nothing was written: ${path} isn't saved as UTF-8, and would be spoilt.`)
  return bytes
}

async function appendTo(note: NoteChange, seen: SeenNotes, call: ToolCall): Promise<string> {
  const { full, content, shown } = note
  const before = (await bytesToChange(note)).toString()
  refuseDoubled(content, before)
  const added = await append(full, content)
  seen.changed(full, before, before + added, call)
  return `Added to ${shown}.`
}

async function replacePiece(note: NoteChange, seen: SeenNotes, call: ToolCall): Promise<string> {
  const { full, content, piece, shown } = note
  const before = await bytesToChange(note)
  const text = wholeText(before)
  if (piece.includes('\n')) refuseLeftOut(content, piece)
  const changed = await withReplaced(text, piece, content)
  await overwrite(full, changed, before)
  seen.changed(full, text, changed, call)
  return `Replaced it in ${shown}.`
}

async function replaceNote(note: NoteChange, seen: SeenNotes, call: ToolCall): Promise<string> {
  const { full, path, content, shown } = note
  const before = await bytesToChange(note)
  const text = wholeText(before)
  if (!seen.knows(full, text, call))
    throw new Error(
      `You don't have the whole of ${path} before you as it is now, so nothing was replaced. Replace only the piece that changes, with old_string; or read the note first, replace it in the answer after that, and keep what the user has written there.`,
    )
  refuseLeftOut(content, text)
  const properties = splitFront(content) ? '' : propertiesOf(text)
  const changed = properties + content
  await overwrite(full, changed, before)
  seen.saw(full, changed, call)
  return `Replaced ${shown}.${properties && ' Its properties stayed.'}${toldShorter(changed, text)}`
}

/** The person may be typing there, and their program saves every few seconds. */
const overwrite = async (full: string, text: string, before: Buffer) =>
  writeFileAtomically(full, text, { mode: (await lstat(full)).mode, before })

/** A note's tags and aliases stand above its text, and many a model leaves them out when it writes that anew. */
function propertiesOf(text: string): string {
  const front = splitFront(text)
  // Two lines across a text are none.
  if (!front || !/^[^\s:]+:/m.test(front.block)) return ''
  return front.body ? text.slice(0, -front.body.length) : `${text.trimEnd()}\n`
}

/** False when a note has appeared there meanwhile. */
async function created(full: string, content: string): Promise<boolean> {
  const file = await open(full, 'wx').catch(error => {
    if (error.code !== 'EEXIST') throw error
  })
  if (!file) return false
  try {
    await file.writeFile(content).finally(() => file.close())
    return true
  } catch (error) {
    await rm(full, { force: true })
    throw error
  }
}

/** Gives what was added. */
async function append(full: string, content: string): Promise<string> {
  const file = await open(full, constants.O_RDWR | constants.O_APPEND | PLAIN_FILE)
  try {
    const { size } = await file.stat()
    const last = Buffer.from('\n')
    if (size > 0) await file.read(last, 0, 1, size - 1)
    const added = last.toString() === '\n' ? content : `\n${content}`
    await file.appendFile(added)
    return added
  } finally {
    await file.close()
  }
}
