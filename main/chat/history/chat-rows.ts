// A transcript as the window shows it, whether it was read or is being written.
import { type ApprovalRecord, createTranscript, type MessageRecord, type TranscriptRow } from '#letta-client'
import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import { wholeCall } from '../../../bridge/chat/whole-call.ts'
import type { ChatRow, CompactionRow, ToolRow } from '../../../bridge/records/chat.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { isAutomaticNote } from '../../../ground/marks/automatic-notes.ts'
import { withoutDelivery } from '../../../ground/marks/schedule-message.ts'
import { withoutReminders } from '../../../ground/marks/system-reminders.ts'

const MAX_TOOL_OUTPUT_CHARS = 20_000

/** The dates of the messages, by id, go onto the rows that came from them. */
export function toChatRow(row: TranscriptRow, dates?: ReadonlyMap<string, string>): ChatRow {
  if (row.kind === 'tool_call') {
    const { kind, key, toolCallId, toolName, toolInput, status, result } = row
    const shown: ToolRow = { kind, key, toolCallId, toolName, toolInput, status }
    if (result) shown.result = { content: clipped(result.content), isError: result.isError }
    return shown
  }
  const date = row.uuid === undefined ? undefined : dates?.get(row.uuid)
  const text = row.kind === 'user' ? withoutDelivery(withoutReminders(row.text)).trim() : row.text
  return {
    kind: row.kind,
    key: row.key,
    text,
    ...(row.kind === 'user' && isAutomaticNote(text) && { source: 'controller' as const }),
    ...(row.otid && { otid: row.otid }),
    ...(date && { date }),
  }
}

function clipped(content: string): string {
  if (content.length <= MAX_TOOL_OUTPUT_CHARS) return content
  const start = cutText(content, MAX_TOOL_OUTPUT_CHARS)
  return `${start}\n... ${(content.length - start.length).toLocaleString()} more characters`
}

/** The row that stands where earlier messages were summarised. */
export const compactionRow = (messageId: string | number, summary: unknown): CompactionRow => ({
  kind: 'compaction',
  key: `compaction:${messageId}`,
  summary: typeof summary === 'string' ? summary : '',
})

/** Message records, newest first, as rows in reading order. */
export function projectHistory(newestFirst: readonly MessageRecord[]): ChatRow[] {
  const rows: ChatRow[] = []
  let segment: MessageRecord[] = []
  for (const message of newestFirst.toReversed()) {
    if (message.message_type !== 'summary_message') {
      segment.push(message)
      continue
    }
    rows.push(...projectSegment(segment))
    rows.push(compactionRow(message.id || rows.length, message.summary))
    segment = []
  }
  return rows.concat(projectSegment(segment))
}

function projectSegment(oldestFirst: MessageRecord[]): ChatRow[] {
  if (oldestFirst.length === 0) return []
  const transcript = createTranscript()
  transcript.load(oldestFirst.toReversed())
  const denied = deniedCalls(oldestFirst)
  const dates = new Map<string, string>()
  for (const { id, date } of oldestFirst) {
    if (typeof id === 'string' && typeof date === 'string') dates.set(id, date)
  }
  return transcript.rows().flatMap(transcriptRow => {
    const row = toChatRow(transcriptRow, dates)
    if (row.kind !== 'tool_call') return row.kind !== 'compaction' && row.text === '' ? [] : row
    if (row.result || !denied.has(row.toolCallId)) return row
    return { ...row, status: 'complete', result: { content: 'Denied', isError: true } }
  })
}

/** Tool calls that the person didn't allow never get a result of their own. */
function deniedCalls(messages: MessageRecord[]): Set<string> {
  const answers = messages
    .filter(message => message.message_type === 'approval_response_message')
    .flatMap((message): ApprovalRecord[] => message.approvals ?? [message as ApprovalRecord])
  const denials = answers.filter(answer => answer.approve === false || answer.status === 'error')
  return new Set(denials.map(answer => answer.tool_call_id).filter(id => typeof id === 'string'))
}

/**
 * Joins the newest page with the rows of a reply that is still being written. What a summary has meanwhile taken out of
 * the page keeps its place among the others, and the result of a tool may have come before the backend has stored it.
 */
export function mergeHistory(page: ChatRow[], live: ChatRow[]): ChatRow[] {
  const liveRows = new Map(live.map(row => [rowIdentity(row), row]))
  const inPage = new Set(page.map(rowIdentity))
  const last = live.findLastIndex(row => inPage.has(rowIdentity(row)))
  /** By the row of the page that they stand before. */
  const before = new Map<string, ChatRow[]>()
  let gone: ChatRow[] = []
  for (const row of live.slice(0, last + 1)) {
    if (!inPage.has(rowIdentity(row))) gone.push(row)
    else {
      before.set(rowIdentity(row), gone)
      gone = []
    }
  }
  return [
    ...page.flatMap(row => {
      const identity = rowIdentity(row)
      return [...(before.get(identity) ?? []), wholeCall(row, liveRows.get(identity))]
    }),
    ...live.slice(last + 1),
  ]
}
