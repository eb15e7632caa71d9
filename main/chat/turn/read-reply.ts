import { randomUUID } from 'node:crypto'
import type { LoopStatus, MessageRecord, StreamMessage } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { applyUsage, type ChatRuntime } from '../../live/chat-runtime.ts'
import { compactionRow } from '../history/chat-rows.ts'
import type { MessageRoad } from '../message-road.ts'
import { flushRows, scheduleFlush } from './live-transcript.ts'
import type { RunningTurn } from './running-turn.ts'

const ACTIVITY: Record<LoopStatus, string | null> = {
  SENDING_API_REQUEST: 'Thinking',
  WAITING_FOR_API_RESPONSE: 'Thinking',
  PROCESSING_API_RESPONSE: 'Responding',
  RETRYING_API_REQUEST: 'Retrying',
  WAITING_ON_APPROVAL: 'Waiting for approval',
  EXECUTING_CLIENT_SIDE_TOOL: 'Running tool',
  EXECUTING_COMMAND: 'Running command',
  WAITING_ON_INPUT: null,
}

/** What is known of a reply's end. */
export interface ReadReply {
  hasResult: boolean
  failure?: string
}

/** Reads what the runtime streams until the reply is over or the connection is. */
export async function readReply(
  { live }: MessageRoad,
  turn: RunningTurn,
  reply: ReadReply,
  heard: () => void,
): Promise<void> {
  for await (const message of turn.session.stream()) {
    heard()
    if (turn.finished) return
    take(live, turn, reply, message)
  }
}

function take(live: ChatRuntime, turn: RunningTurn, reply: ReadReply, message: StreamMessage): void {
  switch (message.type) {
    case 'error':
      reply.failure = describeError(message.errorDetail || message.message)
      return
    case 'result':
      reply.hasResult = true
      reply.failure = message.success
        ? undefined
        : (reply.failure ?? describeError(message.errorDetail || message.error || 'The turn failed.'))
      return
    case 'retry':
      reply.failure = undefined
      turn.retired.push(...turn.sent.keys())
      turn.accumulator.reset()
      turn.sent.clear()
      turn.setActivity(`Retrying (${message.attempt}/${message.maxAttempts})`)
      return
    case 'loop_status': {
      const activity = ACTIVITY[message.status as LoopStatus]
      // The tool that runs then is the question itself.
      const asks = message.status === 'EXECUTING_CLIENT_SIDE_TOOL' && turn.approvals.size > 0
      if (activity !== undefined && !asks) turn.setActivity(activity)
      return
    }
    case 'stream_event':
      takeRecord(live, turn, message.event)
      break
    case 'assistant':
    case 'reasoning':
      countPiece(live, turn, message.type)
  }
  turn.accumulator.apply(message)
  scheduleFlush(live, turn)
}

function takeRecord(live: ChatRuntime, turn: RunningTurn, record: MessageRecord): void {
  const { conversationId } = turn
  const isSummary = record.message_type === 'summary_message'
  const isCompaction = record.message_type === 'event_message' && record.event_type === 'compaction'
  if (isCompaction || (isSummary && record.compaction_stats)) live.publishUsage(conversationId, { contextTokens: null })
  if (record.message_type === 'usage_statistics') {
    turn.usage = applyUsage(turn.usage, record)
    live.usageByConversation.set(conversationId, turn.usage)
    live.emit({ type: 'turn.usage', conversationId, usage: turn.usage })
  } else if (isSummary) {
    flushRows(live, turn)
    const row = compactionRow(record.id ?? randomUUID(), record.summary)
    live.emit({ type: 'turn.rows', conversationId, rows: [row] })
  }
}

function countPiece(live: ChatRuntime, { stream }: RunningTurn, kind: 'assistant' | 'reasoning'): void {
  stream[kind === 'assistant' ? 'text' : 'reasoning'] += 1
  stream.last = live.clock.now()
  stream.first ??= stream.last
}
