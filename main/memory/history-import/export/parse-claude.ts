/*
 * Brings a Claude export into the form that both services share. Messages are taken in the order
 * in which they stand, with no tree to walk, so the counts of hidden messages and other branches
 * stay zero. The text of a message is made of its content parts, followed by its attachments and
 * files. One set of counts goes through the whole export.
 */
import type { OmittedCounts } from '../../../../bridge/requests/history-import.ts'
import { isRecord, listOf, textOf } from '../../../../ground/is-record.ts'
import {
  conversationOf,
  IMAGE,
  type ImportedConversation,
  type ImportedMessage,
  nothingOmitted,
  type ParsedExport,
  spoken,
  usableTime,
} from './parsed-export.ts'
import { writtenDocument } from './written-document.ts'

const WRITES = /^(?:artifacts|create_file|str_replace)$/

/** Claude makes an attachment of a long text that somebody pastes. */
const PASTED = /^(?:paste[^/]*\.txt)?$/i

/**
 * Matches 2025-01-09T10:00:00, to which timeOf then adds a Z. A bare date needs none, since
 * Date.parse already takes it as UTC.
 */
const WITHOUT_ZONE = /^\d{4}-\d\d-\d\d[T ][\d:.]+$/

export function parseClaude(data: unknown[]): ParsedExport {
  const omitted = nothingOmitted()
  const conversations: ImportedConversation[] = []
  for (const entry of data.filter(isRecord)) {
    const messages = listOf(entry.chat_messages)
      .filter(isRecord)
      .flatMap(message => importedMessage(message, omitted) ?? [])
    if (messages.length === 0) continue
    conversations.push(conversationOf(textOf(entry.uuid), textOf(entry.name), timeOf(entry.created_at), messages))
  }
  return { source: 'claude', conversations, omitted }
}

/** Counts what it leaves out. */
function importedMessage(message: Record<string, unknown>, omitted: OmittedCounts): ImportedMessage | null {
  const { sender } = message
  if (sender !== 'human' && sender !== 'assistant') {
    omitted.systemOrTool++
    return null
  }
  const content = listOf(message.content)
  // The message's own text is used only when there are no content parts. Parts that come to
  // nothing don't bring it back.
  const pieces = content.length === 0 ? [textOf(message.text)] : []
  for (const { type, text, name, input } of content.filter(isRecord)) {
    const written = type === 'tool_use' && WRITES.test(textOf(name)) ? writtenDocument(input) : ''
    if (type === 'text' && typeof text === 'string') {
      pieces.push(text)
    } else if (written) {
      pieces.push(written)
    } else if (type === 'image') {
      pieces.push(IMAGE)
      omitted.images++
    } else {
      // Here also end a call that wrote no words and a text part whose text is no string.
      omitted.systemOrTool++
    }
  }
  for (const { file_name, extracted_content } of [...listOf(message.attachments), ...listOf(message.files)].filter(
    isRecord,
  )) {
    const name = textOf(file_name)
    // Only a pasted text comes in whole, and an empty name counts as one. A file such as a.pdf
    // leaves just its name, even if its content was extracted; one with neither name nor content
    // leaves nothing.
    const pasted = PASTED.test(name) && textOf(extracted_content)
    if (pasted || name) pieces.push(pasted || `[attachment: ${name}]`)
  }
  const text = spoken(pieces)
  if (text) return { speaker: sender, text, at: timeOf(message.created_at) }
  omitted.empty++
  return null
}

/** A time without a zone counts as UTC: else the same export would give other files after a journey. */
function timeOf(value: unknown): number | null {
  const text = textOf(value)
  // A text that is no date parses to NaN, which lies in no range, so usableTime gives null.
  return usableTime(Date.parse(WITHOUT_ZONE.test(text) ? `${text}Z` : text))
}
