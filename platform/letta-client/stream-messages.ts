/*
 * Translates runtime records into the messages that callers of a session see. One record may give
 * none, one or several, so the result is a list, and tool calls and results without an id are
 * dropped. Types not known here pass through whole as a `stream_event`, so nothing new gets lost.
 */
import type { MessageRecord, StreamMessage, ToolCallRecord } from './contract.ts'

/** A message record, streamed or listed, as the messages that a session streams. */
export function streamMessages(record: MessageRecord): StreamMessage[] {
  switch (record.message_type) {
    case 'assistant_message':
      return [{ type: 'assistant', text: textOf(record.content), id: record.id }]
    case 'reasoning_message':
    case 'hidden_reasoning_message':
      return [{ type: 'reasoning', text: record.reasoning ?? '', id: record.id }]
    case 'tool_call_message':
    case 'approval_request_message':
      // The list wins over the single call, even when empty. With neither, `toolCall` gets
      // undefined and yields nothing.
      return (record.tool_calls ?? [record.tool_call]).flatMap(toolCall)
    case 'tool_return_message':
      return toolResult(record)
    case 'approval_response_message': {
      const results = (record.approvals ?? []).flatMap(approval =>
        approval.type === 'tool' ? toolResult(approval) : [],
      )
      // The results of tools that ran come first, then the record itself, which still holds the
      // approvals that gave no result.
      return [...results, { type: 'stream_event', event: record }]
    }
    case 'retry': {
      const activity = typeof record.activity === 'string' ? { activity: record.activity } : {}
      return [{ type: 'retry', attempt: Number(record.attempt), maxAttempts: Number(record.max_attempts), ...activity }]
    }
    case 'error_message': {
      const detail = record.error_detail ? { errorDetail: String(record.error_detail) } : {}
      return [{ type: 'error', message: String(record.message), ...detail }]
    }
    // Told to whoever ran the command.
    case 'slash_command_end':
      return []
    default:
      return [{ type: 'stream_event', event: record }]
  }
}

/** The text of a message that comes as text or in parts; pictures have none. */
export function textOf(content: MessageRecord['content'], between = ''): string {
  if (typeof content === 'string') return content
  // Parts `a` and `b` with `, ` between them give `a, b`; parts without text add no separator, and
  // missing content gives an empty string.
  return (content ?? []).flatMap(part => (typeof part.text === 'string' ? [part.text] : [])).join(between)
}

function toolCall(call: ToolCallRecord | null | undefined): StreamMessage[] {
  if (!call?.tool_call_id) return []
  return [
    {
      type: 'tool_call',
      toolCallId: call.tool_call_id,
      toolName: call.name ?? '?',
      toolInput: toolInput(call.arguments),
    },
  ]
}

function toolInput(value: ToolCallRecord['arguments']): Record<string, unknown> {
  if (typeof value !== 'string') return value ?? {}
  try {
    const input = JSON.parse(value)
    // Callers expect named arguments, so valid JSON of another shape is wrapped:
    // `{"command":"ls"}` is returned parsed, while `[1]` becomes `{ arguments: '[1]' }`.
    if (input !== null && typeof input === 'object' && !Array.isArray(input)) return input
  } catch {
    // A model may write anything; what it wrote is shown as it stands.
  }
  // An empty string fails to parse and ends up here, where it means a call without arguments.
  return value === '' ? {} : { arguments: value }
}

function toolResult({
  tool_call_id,
  tool_return,
  status,
}: Pick<MessageRecord, 'tool_call_id' | 'tool_return' | 'status'>): StreamMessage[] {
  if (!tool_call_id) return []
  // A missing return becomes an empty string, and anything that isn't text is written out as JSON.
  const content = typeof tool_return === 'string' ? tool_return : tool_return == null ? '' : JSON.stringify(tool_return)
  return [{ type: 'tool_result', toolCallId: tool_call_id, content, isError: status === 'error' }]
}
