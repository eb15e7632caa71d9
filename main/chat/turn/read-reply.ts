/*
 * Follows the stream of one reply and carries each message into the shared state: the turn's
 * activity and piece counts, the transcript and the usage of the chat. How the reply ended goes
 * into a `ReadReply` that the caller passes in, so what was learned survives a stream that breaks
 * off with an exception. `heard` is called for each message before anything else, which lets the
 * caller notice silence.
 */
import type { StreamMessage } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { inspectNativeTeleport } from '../../execution/moves/agent-moves.ts'
import { applyUsage, type Live } from '../../live/live.ts'
import type { MessageRoad } from '../message-road.ts'
import { activityOf, addToTranscript, restartTranscript, showCompaction } from './live-transcript.ts'
import type { RunningTurn } from './running-turn.ts'

/** What is known of a reply's end. */
export interface ReadReply {
  /**
   * Still false when the stream has ended without a result, so the caller can tell a broken reply
   * from a finished one.
   */
  hasResult: boolean
  /**
   * May be set before any result has come; a retry or a successful result clears it.
   */
  failure?: string
}

/** Reads what the runtime streams until the reply is over or the connection is. */
export async function readReply(
  { live, execution }: MessageRoad,
  turn: RunningTurn,
  reply: ReadReply,
  heard: () => void,
): Promise<void> {
  for await (const message of turn.session.stream()) {
    heard()
    if (message.type === 'tool_result' && !message.isError)
      await inspectNativeTeleport(execution, turn, message.content)
    // The wait above gives others time to end the turn. What arrives after that must not change it
    // any more.
    if (turn.finished) return
    takeMessage(live, turn, reply, message)
  }
}

function takeMessage(live: Live, turn: RunningTurn, reply: ReadReply, message: StreamMessage): void {
  switch (message.type) {
    case 'error':
      reply.failure = describeError(message.errorDetail || message.message)
      return
    case 'result':
      reply.hasResult = true
      // An earlier error message outweighs the result's own: after "No credit left", a failed
      // result that says something else still leaves "No credit left".
      reply.failure = message.success
        ? undefined
        : (reply.failure ?? describeError(message.errorDetail || message.error || 'The turn failed.'))
      return
    case 'retry':
      reply.failure = undefined
      restartTranscript(live, turn, message)
      return
    case 'loop_status': {
      const activity = activityOf(message.status)
      // The tool that runs then is the question itself.
      const asks = message.status === 'EXECUTING_CLIENT_SIDE_TOOL' && turn.approvals.size > 0
      // While a move is pending, a wait for approval may still be shown; once the handoff is
      // blocked, no activity from the stream is.
      const isMoving = turn.handoffBlocked || (turn.nativeTeleportPending && message.status !== 'WAITING_ON_APPROVAL')
      if (activity !== undefined && !asks && !isMoving) turn.setActivity(...activity)
      return
    }
    case 'stream_event':
      showCompaction(live, turn, message.event)
      if (message.event.message_type === 'usage_statistics') recordUsage(live, turn.conversationId, message.event)
      break
    case 'assistant':
    case 'reasoning':
      countPiece(live, turn, message.type)
  }
  addToTranscript(live, turn, message)
}

function recordUsage(live: Live, chatId: string, record: Parameters<typeof applyUsage>[1]): void {
  // `startTurn` makes this entry; without one there is nothing to add to, and the record is
  // dropped.
  const known = live.usageByConversation.get(chatId)
  if (!known) return
  const usage = applyUsage(known, record)
  // What was read of the companion meanwhile is older.
  if (usage.contextWindow !== known.contextWindow) live.reviseContext(chatId)
  live.publishUsage(chatId, usage)
}

function countPiece(live: Live, { pieces }: RunningTurn, kind: 'assistant' | 'reasoning'): void {
  pieces[kind === 'assistant' ? 'text' : 'reasoning'] += 1
  pieces.last = live.clock.now()
  pieces.first ??= pieces.last
}
