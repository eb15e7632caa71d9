// The frames that the runtime sends while a command runs, in the words of this room.
import type { Frame, RuntimeScope } from '#letta-client'
import type { ApprovalRequest } from '../../bridge/records/chat.ts'
import { isRecord } from '../../ground/is-record.ts'
import { type Command, commandInputLine, isRecompile } from './command-line.ts'

/** How the runtime said that a command ended. */
export interface CommandEnd {
  /**
   * Trimmed, and possibly empty. After a failure it can hold the error's text.
   */
  output: string
  success: boolean
  /** The companion is about to answer. */
  announcesReply: boolean
}

const RECOMPILED =
  "Recompiled the current conversation's system prompt. This evicts the prompt cache and may increase costs."

const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
/**
 * Anything that isn't a list counts as empty, so a status that leaves out its runs can still be
 * idle.
 */
const isEmptyList = (value: unknown) => !Array.isArray(value) || value.length === 0

export const requestType = (command: Command) => (isRecompile(command) ? 'conversation_recompile' : 'execute_command')

/**
 * A recompile names the conversation and the agent itself and carries no runtime; other commands
 * send the whole scope, and args only when there are some.
 */
export function requestFrame(command: Command, scope: RuntimeScope, request_id: string): Frame {
  const type = requestType(command)
  if (isRecompile(command)) {
    return { type, request_id, conversation_id: scope.conversation_id, body: { agent_id: scope.agent_id } }
  }
  const { id, args } = command
  return { type, request_id, command_id: id, runtime: scope, ...(args !== '' && { args }) }
}

/**
 * The id alone isn't enough: `execute_command` is answered only by `execute_command_response` with
 * the same id.
 */
export const isReplyTo = (frame: Frame, command: Command, requestId: string) =>
  frame.request_id === requestId && frame.type === `${requestType(command)}_response`

export function endInReply(frame: Frame, command: Command): CommandEnd {
  // Only an explicit false is a failure; a reply without the field counts as success.
  const success = frame.success !== false
  // A direct reply never announces an answer of the companion; only the end in the stream can.
  const end = { success, announcesReply: false }
  if (!isRecompile(command)) {
    return { ...end, output: textOf(frame.output) || (success ? '' : textOf(frame.error)) }
  }
  return { ...end, output: success ? RECOMPILED : textOf(frame.error) || 'Prompt recompilation failed.' }
}

/** The end of a command as everybody in the chat hears it; null for any other frame. */
export function endInStream({ type, delta }: Frame, command: Command): CommandEnd | null {
  // A recompile has no end in the stream, so its run waits for the direct reply.
  if (isRecompile(command) || type !== 'stream_delta' || !isRecord(delta)) return null
  // No request id is compared here, so the whole input line must match: id `compact` with args
  // `all` needs `/compact all`.
  const isEnd =
    delta.message_type === 'slash_command_end' &&
    delta.command_id === command.id &&
    delta.input === commandInputLine(command)
  if (!isEnd) return null
  const output = textOf(delta.output)
  const success = delta.success !== false
  // The match is exact after trimming: for id `tidy` only `Running /tidy...` announces a reply.
  return { output, success, announcesReply: success && output === `Running /${command.id}...` }
}

export function isAbout({ runtime, ...frame }: Frame, scope: RuntimeScope): boolean {
  // When runtime is a record it alone decides, and ids beside it are ignored. A missing id matches
  // no scope.
  const { agent_id, conversation_id } = (isRecord(runtime) ? runtime : frame) as Partial<RuntimeScope>
  return agent_id === scope.agent_id && conversation_id === scope.conversation_id
}

export function approvalIn({ type, request_id: requestId, request }: Frame): ApprovalRequest | null {
  // The answer is sent back under this id, so a request without one, or with an empty one, is
  // passed over.
  if (type !== 'control_request' || !requestId || typeof requestId !== 'string' || !isRecord(request)) return null
  const {
    subtype,
    tool_name: toolName,
    tool_call_id: toolCallId,
    title,
    input,
    permission_suggestions: offered,
    leads_to: places,
  } = request
  if (subtype !== 'can_use_tool' || typeof toolName !== 'string') return null
  // Malformed suggestions are dropped one by one; the request itself still reaches the person.
  const suggestions = Array.isArray(offered) ? offered.filter(isRecord) : []
  return {
    requestId,
    toolName,
    toolCallId: typeof toolCallId === 'string' ? toolCallId : null,
    ...(typeof title === 'string' && { title }),
    input: isRecord(input) ? input : {},
    suggestions: suggestions.flatMap(({ id, text }) =>
      typeof id === 'string' && typeof text === 'string' ? [{ id, text }] : [],
    ),
    ...(Array.isArray(places) && { leadsTo: places.filter(place => typeof place === 'string') }),
  }
}

export type LoopState = 'idle' | 'busy' | 'awaiting approval'

/**
 * Null means that the frame tells nothing of the loop, so the caller keeps the state it had.
 */
export function loopStateIn({ type, loop_status: loop }: Frame): LoopState | null {
  if (type !== 'update_loop_status' || !isRecord(loop) || typeof loop.status !== 'string') return null
  if (loop.status === 'WAITING_ON_APPROVAL') return 'awaiting approval'
  // WAITING_ON_INPUT with one active run is still busy, and so is a status not named here.
  const isIdle =
    loop.status === 'WAITING_ON_INPUT' && isEmptyList(loop.active_run_ids) && isEmptyList(loop.executing_tool_call_ids)
  return isIdle ? 'idle' : 'busy'
}
