// Counts what a chat's record and rows are like. Only names from these lists ever reach a report.
import type { CaptureDiagnosticChat } from '../../../bridge/records/connection-check.ts'
import { fieldsOf } from '../../../ground/is-record.ts'

const MESSAGE_TYPES = [
  ...['system_message', 'user_message', 'assistant_message', 'reasoning_message', 'hidden_reasoning_message'],
  ...['tool_call_message', 'tool_return_message', 'approval_request_message', 'approval_response_message'],
  ...['summary_message', 'event_message'],
]
const ROLES = ['user', 'assistant', 'system', 'tool', 'approval']
export const COMPACTION_STAT_FIELDS = [
  ...['context_window', 'messages_count_before', 'messages_count_after', 'trigger'],
  ...['context_tokens_before', 'context_tokens_after'],
]
const CONTEXT_FIELDS = ['in_context_message_ids', 'compaction_settings', 'model_settings', 'context_window_limit']
const CONTEXT_SOURCES = ['agent.message_ids', 'conversation.retrieve']

/**
 * Every name starts at 0 because the counting below uses `++`, which would turn a missing entry
 * into NaN. `zeros(['a', 'b'])` gives `{ a: 0, b: 0 }`, a new object on each call, so two chats'
 * reports share no counter.
 */
const zeros = (names: string[]) => Object.fromEntries(names.map(name => [name, 0]))

export const emptyChatReport = (chat: string, main: boolean, archived: boolean): CaptureDiagnosticChat => ({
  chat,
  main,
  archived,
  pagesRead: 0,
  messagesRead: 0,
  messagesReceived: 0,
  messageTypes: zeros([...MESSAGE_TYPES, 'other']),
  roles: zeros([...ROLES, 'other']),
  summaries: 0,
  summariesWithStats: 0,
  otherRowsWithCompactionStats: 0,
  compactionStatFields: zeros(COMPACTION_STAT_FIELDS),
  unknownCompactionStatFields: 0,
  contextFields: [],
  contextSource: 'not-reported',
  sourceWindowIds: null,
  contextFailure: null,
  scan: 'whole-chat',
  stoppedBecause: null,
  failure: null,
})

/**
 * Fills in what the chat's own record tells. What the record doesn't mention keeps its value from
 * `emptyChatReport`.
 */
export function countRecord(report: CaptureDiagnosticChat, record: Record<string, unknown>): void {
  const context = fieldsOf(record.context)
  const { in_context_message_ids: window, source } = context
  if (record.archived === true) report.archived = true
  // Takes the names and not the values. Null and undefined count as absent, but 0, false and an
  // empty list count as present.
  report.contextFields = CONTEXT_FIELDS.filter(field => context[field] != null)
  // An empty window gives 0, which is a different answer from null, where no window was reported.
  if (Array.isArray(window)) report.sourceWindowIds = window.length
  if (typeof source === 'string') report.contextSource = CONTEXT_SOURCES.includes(source) ? source : 'unrecognised'
}

export function countRow(report: CaptureDiagnosticChat, row: Record<string, unknown>): void {
  const { message_type: type, role, compaction_stats: stats } = row
  report.messagesRead++
  // A row whose type isn't a string raises no counter here, so the types may add up to less than
  // `messagesRead`.
  if (typeof type === 'string') report.messageTypes[MESSAGE_TYPES.includes(type) ? type : 'other']!++
  if (typeof role === 'string') report.roles[ROLES.includes(role) ? role : 'other']!++
  // A type given as a string settles it. Without one, both keys must be there, though their values
  // may be null.
  const isSummary =
    typeof type === 'string' ? type === 'summary_message' : 'summary' in row && 'compaction_stats' in row
  if (isSummary) report.summaries++
  if (typeof stats !== 'object' || stats === null) return
  if (isSummary) report.summariesWithStats++
  else report.otherRowsWithCompactionStats++
  for (const [field, value] of Object.entries(stats)) {
    // A stat without a value counts neither as known nor as unknown.
    if (value == null) continue
    if (COMPACTION_STAT_FIELDS.includes(field)) report.compactionStatFields[field]!++
    else report.unknownCompactionStatFields++
  }
}
