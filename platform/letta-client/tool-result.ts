/*
 * Turns what a client tool gives back into the frame that answers the runtime's call; a result
 * that leaves isError out is sent as a success.
 */
import type { ExternalToolCallFrame } from '../letta-runtime/protocol/pushed-frames.ts'
import type { ExternalToolResult } from '../letta-runtime/protocol/requests.ts'
import type { ClientToolResult } from './contract.ts'

/** The answer to a tool call of the runtime. */
export function resultFrame(call: ExternalToolCallFrame, { content, isError = false }: ClientToolResult) {
  const { request_id, runtime, tool_call_id } = call
  const result = { request_id, runtime, tool_call_id, content, is_error: isError }
  return { type: 'external_tool_result', ...result } satisfies ExternalToolResult
}

/**
 * Builds a result instead of throwing, so resultFrame can send it like another, with is_error
 * true.
 */
export function failure(text: string): ClientToolResult {
  return { content: [{ type: 'text', text }], isError: true }
}
