// What the window is told of a transcript while it grows. Whoever follows a reply elsewhere uses the same operations.
import { activityPhase } from '../../../bridge/activity-phase.ts'
import type { ActivityPhase } from '../../../bridge/records/chat.ts'
import type { ChatRuntime } from '../../live/chat-runtime.ts'
import type { LiveTranscript } from '../../live/turn.ts'
import { toChatRow } from '../history/chat-rows.ts'

const ROW_FLUSH_MS = 40

/** Sends the rows that changed. The accumulator gives a changed row as a new object, so no text is compared. */
export function flushRows(live: ChatRuntime, transcript: LiveTranscript): void {
  const { accumulator, sent, conversationId } = transcript
  transcript.flushTimer?.()
  transcript.flushTimer = null
  const changed = accumulator.rows().filter(row => sent.get(row.key) !== row)
  if (changed.length === 0) return
  for (const row of changed) sent.set(row.key, row)
  live.emit({ type: 'turn.rows', conversationId, rows: changed.map(row => toChatRow(row)) })
}

/** Changes that follow within a moment ride along. */
export function scheduleFlush(live: ChatRuntime, transcript: LiveTranscript): void {
  transcript.flushTimer ??= live.clock.after(ROW_FLUSH_MS, () => flushRows(live, transcript))
}

export function setActivity(
  live: ChatRuntime,
  transcript: LiveTranscript,
  activity: string | null,
  phase: ActivityPhase | undefined = activityPhase(activity ?? ''),
): void {
  if (transcript.activity === activity) return
  transcript.activity = activity
  const { conversationId } = transcript
  live.emit({ type: 'turn.activity', conversationId, activity, ...(phase && { phase }) })
}

/** Denies everything that still waits for the person. */
export function settleApprovals(live: ChatRuntime, transcript: LiveTranscript, message: string): void {
  const { approvals, conversationId } = transcript
  for (const [requestId, { answer }] of [...approvals]) {
    approvals.delete(requestId)
    answer({ behavior: 'deny', message, interrupt: true })
    live.emit({ type: 'approval.resolved', conversationId, requestId })
  }
}

/** The rows of failed attempts that a good end leaves behind. */
export function rowsToRetire(retired: string[], finalKeys: Iterable<string>, finishedWell: boolean): string[] {
  return finishedWell ? [...new Set(retired).difference(new Set(finalKeys))] : []
}
