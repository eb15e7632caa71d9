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
  const pieces = content.length === 0 ? [textOf(message.text)] : []
  for (const { type, text } of content.filter(isRecord)) {
    if (type === 'text' && typeof text === 'string') {
      pieces.push(text)
    } else if (type === 'image') {
      pieces.push(IMAGE)
      omitted.images++
    } else {
      omitted.systemOrTool++
    }
  }
  for (const { file_name } of [...listOf(message.attachments), ...listOf(message.files)].filter(isRecord)) {
    if (textOf(file_name)) pieces.push(`[attachment: ${file_name}]`)
  }
  const text = spoken(pieces)
  if (text) return { speaker: sender, text, at: timeOf(message.created_at) }
  omitted.empty++
  return null
}

/** A time without a zone counts as UTC: else the same export would give other files after a journey. */
function timeOf(value: unknown): number | null {
  const text = textOf(value)
  return usableTime(Date.parse(WITHOUT_ZONE.test(text) ? `${text}Z` : text))
}
