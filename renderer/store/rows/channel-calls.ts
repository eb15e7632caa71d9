// Sends into a channel that a running turn has begun and whose result is still to come.
import { CHANNEL_TOOLS } from '../../../ground/marks/sent-words.ts'
import type { ShownRow, ToolRow } from './rows.ts'

export const isChannelTool = (toolName: string) => CHANNEL_TOOLS.includes(toolName)

const isChannelSend = (row: ShownRow): row is ToolRow => row.kind === 'tool_call' && isChannelTool(row.toolName)

/** Which of these calls still wait, in the order of their rows. */
export function unansweredCalls(rows: readonly ShownRow[], callIds: readonly string[]): string[] {
  if (callIds.length === 0) return []
  return rows
    .filter(isChannelSend)
    .filter(row => callIds.includes(row.toolCallId) && !row.result && row.status !== 'complete')
    .map(row => row.toolCallId)
}

/** Channel sends that the incoming rows show for the first time. */
export function newChannelCalls(incoming: readonly ShownRow[], before: readonly ShownRow[]): string[] {
  const sends = incoming.filter(isChannelSend)
  if (sends.length === 0) return []
  const known = new Set(before.map(row => (row.kind === 'tool_call' ? row.toolCallId : null)))
  return sends.map(row => row.toolCallId).filter(id => !known.has(id))
}
