// What the window is told of a transcript while it grows. Whoever follows a reply elsewhere uses the same operations.
import { randomUUID } from 'node:crypto'
import type { LoopStatus, MessageRecord, StreamMessage } from '#letta-client'
import type { ActivityPhase } from '../../../bridge/records/chat.ts'
import { MAY_STAY_QUIET } from '../../../ground/marks/schedule-message.ts'
import { spokenWords } from '../../../ground/marks/sent-words.ts'
import type { Live } from '../../live/live.ts'
import type { LiveTranscript } from '../../live/turn.ts'
import { toConversationSummary } from '../conversation-summary.ts'
import { compactionRow, toChatRow } from '../history/chat-rows.ts'

const ROW_FLUSH_MS = 40

/** What a reply does: the words for it, and what they stand for. */
export type Activity = [activity: string | null, phase?: ActivityPhase]

const ACTIVITY: Record<LoopStatus, Activity> = {
  SENDING_API_REQUEST: ['Thinking', 'thinking'],
  WAITING_FOR_API_RESPONSE: ['Thinking', 'thinking'],
  PROCESSING_API_RESPONSE: ['Responding', 'writing'],
  RETRYING_API_REQUEST: ['Retrying', 'retry'],
  WAITING_ON_APPROVAL: ['Waiting for approval', 'approval'],
  EXECUTING_CLIENT_SIDE_TOOL: ['Running tool', 'tool'],
  EXECUTING_COMMAND: ['Running command', 'tool'],
  WAITING_ON_INPUT: [null],
}

/** Without words when the runtime does nothing; undefined for a status of a newer runtime. */
export const activityOf = (status: string): Activity | undefined =>
  Object.hasOwn(ACTIVITY, status) ? ACTIVITY[status as LoopStatus] : undefined

/** Sends the rows that changed. The accumulator gives a changed row as a new object, so no text is compared. */
export function flushRows(live: Live, transcript: LiveTranscript): void {
  const { accumulator, sent, conversationId } = transcript
  transcript.flushTimer?.()
  transcript.flushTimer = null
  const changed = accumulator.rows().filter(row => sent.get(row.key) !== row)
  if (changed.length === 0) return
  for (const row of changed) sent.set(row.key, row)
  const rows = changed.map(row => toChatRow(row))
  live.emit({ type: 'turn.rows', conversationId, rows: transcript.markRows?.(rows) ?? rows })
}

/** Changes that follow within a moment ride along with this one. */
export function addToTranscript(live: Live, transcript: LiveTranscript, message: StreamMessage): void {
  transcript.accumulator.apply(message)
  transcript.flushTimer ??= live.clock.after(ROW_FLUSH_MS, () => flushRows(live, transcript))
}

/** After a retry everything of the reply comes afresh. */
export function restartTranscript(
  live: Live,
  transcript: LiveTranscript,
  { attempt, maxAttempts, activity }: { attempt: number; maxAttempts: number; activity?: string },
): void {
  transcript.retired.push(...transcript.sent.keys())
  transcript.accumulator.reset()
  transcript.sent.clear()
  setActivity(live, transcript, activity ?? `Retrying (${attempt}/${maxAttempts})`, 'retry')
}

/** For a record that may tell of earlier messages having been summarised. */
export function showCompaction(live: Live, transcript: LiveTranscript, record: MessageRecord): void {
  const { conversationId } = transcript
  const isSummary = record.message_type === 'summary_message'
  const isCompaction = record.message_type === 'event_message' && record.event_type === 'compaction'
  if (isCompaction || (isSummary && record.compaction_stats)) live.publishUsage(conversationId, { contextTokens: null })
  if (!isSummary) return
  flushRows(live, transcript)
  live.emit({ type: 'turn.rows', conversationId, rows: [compactionRow(record.id ?? randomUUID(), record.summary)] })
}

export function setActivity(live: Live, transcript: LiveTranscript, ...[activity, phase]: Activity): void {
  if (transcript.activity === activity) return
  transcript.activity = activity
  transcript.activityPhase = phase
  const { conversationId } = transcript
  live.emit({ type: 'turn.activity', conversationId, activity, ...(phase && { phase }) })
}

/** Denies everything that still waits for the person. */
export function settleApprovals(live: Live, transcript: LiveTranscript, message: string): void {
  const { approvals, conversationId } = transcript
  for (const [requestId, { answer }] of [...approvals]) {
    approvals.delete(requestId)
    answer({ behavior: 'deny', message, interrupt: true })
    live.emit({ type: 'approval.resolved', conversationId, requestId })
  }
}

/** At a reply's end. Only a good one withdraws the rows of its failed attempts. */
export function showFinalRows(live: Live, transcript: LiveTranscript, finishedWell: boolean): void {
  const { conversationId, retired, sent } = transcript
  flushRows(live, transcript)
  transcript.retired = []
  const keys = finishedWell ? [...new Set(retired).difference(sent)] : []
  if (keys.length > 0) live.emit({ type: 'turn.rows.removed', conversationId, keys })
}

/** Brings a chat to the top of the list; one that a bot or another program made appears there. */
export async function showNewest(live: Live, chatId: string): Promise<void> {
  const summary = live.conversations.get(chatId) ?? (await readConversation(live, chatId))
  // Its reply may have ended because it was archived.
  if (summary.archived) {
    live.conversations.delete(chatId)
    return
  }
  const conversation = { ...summary, updatedAt: live.clock.now() }
  live.conversations.set(chatId, conversation)
  live.emit({ type: 'conversation.updated', conversation })
}

async function readConversation(live: Live, chatId: string) {
  const { conversations } = await live.connection.ensureClient()
  return toConversationSummary(live, await conversations.retrieve(chatId))
}

/** What the person finds in the chat without a word beside it. */
const SHOWS = ['AskUserQuestion', 'send_gif', 'generate_image']

/** A heartbeat to which the companion had nothing to say, to ask or to show. */
export function isLeftAtThat(transcript: LiveTranscript): boolean {
  const rows = transcript.accumulator.rows()
  const asked = rows.findLast(row => row.kind === 'user')
  const shows = rows.some(
    row => row.kind === 'tool_call' && (SHOWS.includes(row.toolName) || spokenWords(row.toolName, row.toolInput)),
  )
  return asked?.kind === 'user' && asked.text.includes(MAY_STAY_QUIET) && !shows && !lastWords(transcript)
}

const lastWords = ({ accumulator }: LiveTranscript) =>
  accumulator.rows().findLast(row => row.kind === 'assistant' && row.text.trim() !== '')

/** For the notification of a finished reply. */
export function noteLastReply(live: Live, transcript: LiveTranscript): void {
  const { conversationId } = transcript
  const reply = lastWords(transcript)
  if (reply?.kind === 'assistant') live.lastReplies.set(conversationId, reply.text)
}
