import type { ChatRow } from '../records/chat.ts'

/** Copies of one message may come under different keys; its `otid` makes them one row. */
export function rowIdentity(row: ChatRow): string {
  if (row.kind === 'tool_call' || row.kind === 'compaction' || !row.otid) return row.key
  return `${row.kind}:otid:${row.otid}`
}
