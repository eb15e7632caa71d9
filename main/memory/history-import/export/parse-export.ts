/*
 * Tells by the shape of the data which service an export comes from and hands the whole list to
 * the parser for it. Data of neither shape throws an error that tells the person which file to
 * choose.
 */
import type { HistorySource } from '../../../../bridge/requests/history-import.ts'
import { isRecord, listOf } from '../../../../ground/is-record.ts'
import { parseChatGpt } from './parse-chatgpt.ts'
import { parseClaude } from './parse-claude.ts'
import type { ParsedExport } from './parsed-export.ts'

export function parseExport(data: unknown): ParsedExport {
  const source = detectSource(data)
  if (source) return (source === 'chatgpt' ? parseChatGpt : parseClaude)(listOf(data))
  throw new Error(
    "This doesn't look like a ChatGPT or Claude export. Choose the .zip you downloaded, or the conversations.json inside it.",
  )
}

/** The first conversation decides. */
function detectSource(data: unknown): HistorySource | null {
  // Entries that aren't records are skipped, but a first record of neither shape refuses the
  // export, even if a good one follows.
  const first = listOf(data).find(isRecord)
  if (isRecord(first?.mapping)) return 'chatgpt'
  return Array.isArray(first?.chat_messages) ? 'claude' : null
}
