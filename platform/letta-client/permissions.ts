/*
 * Hands the runtime's tool-permission requests to one callback and sends its answer back as an
 * `approval_response`. Requests are remembered by id, so one that arrives again does not call the
 * callback again. Settling a request aborts its signal, and an answer that comes later is dropped.
 * `pendingApproval` stands apart from this state and only reads a frame.
 */
import { messageOf } from '../../ground/message-of.ts'
import type { ControlRequestFrame, PushedFrame } from '../letta-runtime/protocol/pushed-frames.ts'
import type { ApprovalDecision, InputRequest } from '../letta-runtime/protocol/requests.ts'
import type { PermissionAnswer, PermissionCallback } from './contract.ts'
import { chatOf } from './line.ts'

/** Puts the runtime's requests to the session's callback. What is repeated on a recovery is asked once. */
export class Permissions {
  readonly #canUseTool: PermissionCallback | undefined
  readonly #asked = new Map<string, AbortController>()

  constructor(canUseTool: PermissionCallback | undefined) {
    this.#canUseTool = canUseTool
  }

  /** Gives whether this session takes care of the request. The answer may come after hours, or never. */
  ask(frame: ControlRequestFrame, reply: (payload: InputRequest['payload']) => void): boolean {
    const canUseTool = this.#canUseTool
    if (!canUseTool) return false
    const request_id = frame.request_id
    // Ids stay in the map after settling, so a late repeat isn't asked either. A repeat still
    // returns true, and the answer goes out through the first call's `reply`.
    if (!this.#asked.has(request_id)) {
      const settled = new AbortController()
      this.#asked.set(request_id, settled)
      void answerOf(canUseTool, frame, settled.signal).then(answer => {
        // The signal is checked after the wait, since the request may have been settled elsewhere
        // in the meantime.
        if (answer && !settled.signal.aborted)
          reply({ kind: 'approval_response', request_id, decision: decision(answer) })
      })
    }
    return true
  }

  settled(requestId: string): void {
    this.#asked.get(requestId)?.abort()
  }
}

/** What a `control_request` for the chat asks about; undefined for every other frame. */
export function pendingApproval(frame: PushedFrame, chat: string) {
  if (frame.type !== 'control_request' || chatOf(frame.runtime) !== chat) return undefined
  const { tool_name, tool_call_id } = frame.request
  return { requestId: frame.request_id, toolName: tool_name, toolCallId: tool_call_id }
}

async function answerOf(
  canUseTool: PermissionCallback,
  frame: ControlRequestFrame,
  settled: AbortSignal,
): Promise<PermissionAnswer | undefined> {
  const { tool_name, tool_call_id, input, permission_suggestions, title, leads_to } = frame.request
  const context = {
    requestId: frame.request_id,
    toolCallId: tool_call_id,
    suggestions: permission_suggestions,
    ...(title && { title }),
    ...(leads_to && { leadsTo: leads_to }),
    settled,
  }
  // A callback that throws counts as a denial, so the runtime still gets an answer and the
  // unawaited promise in `ask` does not reject.
  try {
    return await canUseTool(tool_name, input, context)
  } catch (error) {
    return { behavior: 'deny', message: messageOf(error) }
  }
}

function decision(answer: PermissionAnswer): ApprovalDecision {
  // A denial goes out as it is, with an `interrupt` if it has one. An approval is translated: no
  // changed input becomes null, no chosen suggestions an empty list.
  if (answer.behavior === 'deny') return answer
  const { updatedInput, updatedPermissions } = answer
  return {
    behavior: 'allow',
    updated_input: updatedInput ?? null,
    selected_permission_suggestion_ids: updatedPermissions ?? [],
  }
}
