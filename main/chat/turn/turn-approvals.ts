// A reply may need the person: to allow a tool, or to answer a question.
import { randomUUID } from 'node:crypto'
import { setImmediate as afterReading } from 'node:timers/promises'
import type { PermissionAnswer, PermissionCallback, PermissionContext } from '#letta-client'
import type { ApprovalRequest } from '../../../bridge/records/chat.ts'
import type { ApprovalDecision } from '../../../bridge/requests/chat.ts'
import { QUESTION_TOOL_NAME } from '../../../ground/marks/question-answers.ts'
import type { Live } from '../../live/live.ts'
import type { LiveTranscript, Turn } from '../../live/turn.ts'
import type { AskPerson } from '../../tools/question-tool.ts'
import type { MessageRoad } from '../message-road.ts'
import { type Activity, flushRows, setActivity } from './live-transcript.ts'

const QUESTION = 'AskUserQuestion'
/** Told to nobody: the runtime has gone on by itself. */
const SETTLED: PermissionAnswer = { behavior: 'deny', message: 'Nobody waits for this answer any more.' }
const TURN_ENDED: PermissionAnswer = { behavior: 'deny', message: 'The turn ended.', interrupt: true }

/** The names of those that run without asking the person: they ask themselves, or do nothing that would need it. */
export const freeTools = ({ followups, toolLenders }: MessageRoad): Set<string> =>
  new Set([QUESTION_TOOL_NAME, ...followups.toolNames, ...toolLenders.flatMap(lender => lender.alwaysAllowed ?? [])])

const isSettlement = (answer: PermissionAnswer) => answer.behavior === 'deny' && answer.interrupt === true

/** Answers the runtime when it asks whether a tool may run. */
export function permissionCallback(road: MessageRoad, turn: Turn, manualOnly: boolean): PermissionCallback {
  const { live, execution } = road
  const alwaysAllowed = freeTools(road)
  return async (toolName, input, context) => {
    if (manualOnly) {
      return { behavior: 'deny', message: 'Tools are disabled for this manual-only recovery copy.', interrupt: true }
    }
    if (turn.stopped || turn.finished || turn.handoffBlocked) {
      if (!belongsToOthers(live, turn)) return TURN_ENDED
      if (turn.executionClient) execution.destinations.goOnWith(turn)
      return undefined
    }
    if (alwaysAllowed.has(toolName)) return { behavior: 'allow' }
    const answer = await askPerson(live, turn, approvalRequest(road, toolName, input, context), context.settled)
    // A helper's question stays open over the end of the reply.
    return turn.finished && isSettlement(answer) && belongsToOthers(live, turn) ? undefined : answer
  }
}

export const approvalRequest = (
  { titleOf, toolLenders }: MessageRoad,
  toolName: string,
  input: Record<string, unknown>,
  { requestId, toolCallId, suggestions, title, leadsTo }: PermissionContext,
): ApprovalRequest => ({
  requestId: requestId || randomUUID(),
  toolCallId: toolCallId ?? null,
  toolName,
  title: titleOf(toolName) ?? toolLenders.map(lender => lender.titleOf?.(toolName, input)).find(Boolean) ?? title,
  input,
  suggestions: suggestions ?? [],
  ...(leadsTo && { leadsTo }),
})

/**
 * A session that is still open after its reply may be asked about what the next reply does, or a helper, or a reply that
 * somebody else began: whoever follows those asks the person.
 */
function belongsToOthers(live: Live, turn: Turn): boolean {
  const newer = live.turns.get(turn.conversationId)
  return !turn.stopped && (newer === undefined || newer === turn || !(newer.finished || newer.stopped))
}

export function questionCallback({ live }: MessageRoad, turn: Turn): AskPerson {
  return (toolCallId, input) =>
    askPerson(live, turn, { requestId: randomUUID(), toolCallId, toolName: QUESTION, input, suggestions: [] })
}

async function askPerson(
  live: Live,
  turn: Turn,
  request: ApprovalRequest,
  settled?: AbortSignal,
): Promise<PermissionAnswer> {
  // What the runtime streamed before it asked is read first, so that the call already stands in the chat.
  await afterReading()
  if (turn.stopped || turn.finished) return TURN_ENDED
  const activity: Activity | undefined =
    request.toolName === QUESTION ? ['Waiting for your answer', 'question'] : undefined
  return awaitAnswer(live, turn, request, { activity, settled })
}

/**
 * Shows the request below what was streamed so far, until the person has answered it, nobody waits for that any more, or
 * the reply is over.
 */
export function awaitAnswer(
  live: Live,
  transcript: LiveTranscript,
  request: ApprovalRequest,
  { activity, settled }: { activity?: Activity | undefined; settled?: AbortSignal | undefined },
): Promise<PermissionAnswer> {
  if (settled?.aborted) return Promise.resolve(SETTLED)
  const { promise, resolve: answer } = Promise.withResolvers<PermissionAnswer>()
  transcript.approvals.set(request.requestId, { request, answer })
  flushRows(live, transcript)
  if (activity) setActivity(live, transcript, ...activity)
  live.emit({ type: 'approval.requested', conversationId: transcript.conversationId, request })
  settled?.addEventListener('abort', () => settle(live, transcript, request.requestId, SETTLED))
  return promise
}

/** Hands the person's answer on. One that was given already, or settled by a Stop, has nothing left to do. */
export function respondApproval(
  { live }: MessageRoad,
  chatId: string,
  requestId: string,
  decision: ApprovalDecision,
): void {
  const watch = live.watchesOf(chatId).find(({ approvals }) => approvals.has(requestId))
  if (watch) {
    settle(live, watch, requestId, answerOf(decision))
    if (watch.approvals.size === 0 && watch.activityPhase === 'approval')
      setActivity(live, watch, 'Running tool', 'tool')
    return
  }
  if (live.destinationTurns.has(chatId)) throw new Error('Answer this approval on the current destination in Letta.')
  const command = live.commandRuns.get(chatId)
  if (command?.pending().some(request => request.requestId === requestId)) {
    command.answer(requestId, decision)
    return
  }
  const turn = live.turns.get(chatId)
  if (turn?.handoffBlocked) {
    throw new Error(
      'Execution ownership changed or is uncertain. Answer this approval on the current runtime, not the old source.',
    )
  }
  if (turn) settle(live, turn, requestId, answerOf(decision))
}

function settle(
  live: Live,
  { approvals, conversationId }: LiveTranscript,
  requestId: string,
  answer: PermissionAnswer,
): void {
  const pending = approvals.get(requestId)
  if (!pending) return
  approvals.delete(requestId)
  pending.answer(answer)
  live.emit({ type: 'approval.resolved', conversationId, requestId })
}

function answerOf(decision: ApprovalDecision): PermissionAnswer {
  if (decision.behavior === 'deny') return { behavior: 'deny', message: decision.message || 'Denied by the user.' }
  const { updatedInput, suggestionIds } = decision
  return {
    behavior: 'allow',
    ...(updatedInput && { updatedInput }),
    ...(suggestionIds && { updatedPermissions: suggestionIds }),
  }
}
