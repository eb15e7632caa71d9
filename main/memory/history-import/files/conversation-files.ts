// A conversation as one Markdown file, or as several parts that link to each other. The same conversation, name and
// budget always give the same paths and the same text.

import type { HistorySource } from '../../../../bridge/requests/history-import.ts'
import { cutText, oneLine } from '../../../../ground/cut-text.ts'
import {
  type ImportedConversation,
  type ImportedMessage,
  type ParsedExport,
  SOURCE_LABEL,
} from '../export/parsed-export.ts'
import { day, HISTORY, idPart, longDate, minute, slug } from './history-text.ts'
import { MAX_FILE_CHARS } from './memory-limits.ts'

export const LATER_PART = /-part-(?:[2-9]|\d{2,})\.md$/

export interface RenderedHistoryFile {
  path: string
  /** Put together when it is asked for: the texts of a whole export would double what it takes of the computer's memory. */
  content(): string
  /** With the part's number. */
  title: string
  at: number | null
  /** Of the whole conversation. */
  messages: number
  idPart: string
}

/** Of two files with one path, the later gets a number. */
export function renderAll(parsed: ParsedExport, personName: string, budget = MAX_FILE_CHARS): RenderedHistoryFile[] {
  const files = parsed.conversations.flatMap(one => renderConversation(one, parsed.source, personName, budget))
  const taken = new Set<string>()
  const lastNumbers = new Map<string, number>()
  for (const file of files) {
    const wanted = file.path
    let number = lastNumbers.get(wanted) ?? 1
    while (taken.has(file.path)) file.path = wanted.replace(/\.md$/, `-${++number}.md`)
    lastNumbers.set(wanted, number)
    taken.add(file.path)
  }
  return files
}

function renderConversation(
  conversation: ImportedConversation,
  source: HistorySource,
  personName: string,
  budget: number,
): RenderedHistoryFile[] {
  const { id, createdAt: at, messages } = conversation
  const label = SOURCE_LABEL[source]
  const names = { human: personName.trim() || 'User', assistant: label }
  const blocks = messages.flatMap(message => blocksOf(message, names[message.speaker], budget))
  const parts = intoParts(blocks, budget)

  const folder = `${HISTORY}${source}-${at === null ? 'undated' : day(at).slice(0, 7)}`
  const words = slug(conversation.title, 'chat').slice(0, 30).replace(/-$/, '')
  const stem = `${at === null ? '' : `${day(at).slice(8)}-`}${words}-${idPart(id)}`
  const nameOf = (index: number) => (parts.length === 1 ? stem : `${stem}-part-${index + 1}`)
  const pathOf = (index: number) => `${folder}/${nameOf(index)}.md`

  return parts.map((part, index) => {
    const note = parts.length === 1 ? '' : ` (part ${index + 1} of ${parts.length})`
    const title = `${conversation.title}${note}`
    const count = `${messages.length} messages`
    const content = () => {
      const [from, started] = at === null ? ['', ''] : [` from ${longDate(at)}`, `. Started ${longDate(at)}`]
      const description = oneLine(`${label} conversation${from}: "${conversation.title}"${note}, ${count}`)
      const paragraphs = [
        `---\nname: ${nameOf(index)}\ndescription: ${description}\n---`,
        `# ${title}`,
        `Imported from ${label}${started}. ${count}. ${label} id: ${id}`,
        ...(index > 0 ? [`Continues from [[${pathOf(index - 1)}]].`] : []),
        ...part,
        ...(index < parts.length - 1 ? [`\nContinues in [[${pathOf(index + 1)}]].`] : []),
      ]
      // An export may hold half a character, which no file can.
      return `${paragraphs.join('\n\n').trimEnd()}\n`.toWellFormed()
    }
    return { path: pathOf(index), content, title, at, messages: messages.length, idPart: idPart(id) }
  })
}

/** A message under the line that says who spoke; one that no file could hold is cut, best at the end of a line. */
function blocksOf({ text: said, at }: ImportedMessage, name: string, budget: number): string[] {
  const text = withCodeClosed(said)
  const speaker = `**${name}**${at === null ? '' : ` · ${minute(at)}`}`
  if (text.length + speaker.length + 4 <= budget) return [`${speaker}\n\n${text}`]
  const room = budget - speaker.length - 40
  const blocks: string[] = []
  for (let rest = text; rest !== ''; ) {
    const piece = rest.length > room ? firstPiece(rest, room) : rest
    blocks.push(`${speaker}${blocks.length > 0 ? ' (continued)' : ''}\n\n${piece}`)
    rest = rest.slice(rest[piece.length] === '\n' ? piece.length + 1 : piece.length)
  }
  return blocks
}

/** A code block that never ends, as in a reply that broke off, would take in all that is said after it. */
function withCodeClosed(text: string): string {
  let open = ''
  for (const line of text.split('\n')) {
    const marks = /^ {0,3}(`{3,}(?=[^`]*$)|~{3,})/.exec(line)?.[1]
    if (!open) open = marks ?? ''
    else if (marks?.startsWith(open) && line.trim() === marks) open = ''
  }
  return open ? `${text}\n${open}` : text
}

function firstPiece(text: string, room: number): string {
  const lineEnd = text.lastIndexOf('\n', room)
  return lineEnd > room / 2 ? text.slice(0, lineEnd) : cutText(text, room)
}

function intoParts(blocks: string[], budget: number): string[][] {
  const parts: string[][] = []
  let length = 0
  for (const block of blocks) {
    if (parts.length === 0 || length + block.length > budget) {
      parts.push([])
      length = 0
    }
    parts.at(-1)!.push(block)
    length += block.length
  }
  return parts
}
