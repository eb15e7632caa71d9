import type { ChatRow } from '../records/chat.ts'

/** A result whose call stands on an earlier page. */
export const isNameless = (row: ChatRow | undefined) => row?.kind === 'tool_call' && row.toolName === '?'

/** The row with what only its other copy has: of a call between two pages one has the name, and the other the result. */
export function wholeCall<Row extends ChatRow>(row: Row, other: ChatRow | undefined): Row {
  if (row.kind !== 'tool_call' || other?.kind !== 'tool_call') return row
  if (row.toolCallId === '' || row.toolCallId !== other.toolCallId) return row
  const lacksName = isNameless(row)
  if (row.toolName !== other.toolName && !lacksName && !isNameless(other)) return row
  const { toolName, toolInput, status, result } = other
  return {
    ...row,
    ...(lacksName && { toolName, toolInput }),
    ...(!row.result && result && { status, result }),
  }
}
