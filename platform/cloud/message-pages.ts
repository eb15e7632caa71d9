// Pages of a chat's message records.
import type { ChatLog } from './chat-log.ts'
import { type MessageRecord, messageRecords } from './messages.ts'

export type PageQuery = {
  limit: number
  order: 'asc' | 'desc'
  after?: string | undefined
  before?: string | undefined
  /** The page's last message comes with all its records, even beyond the limit. */
  whole?: boolean
}

/**
 * `after` and `before` name a message in the order of time; all its records are left out. An `after` that is gone
 * is answered from the beginning, a `before` that is gone from the end.
 */
export function messagePage(log: ChatLog, query: PageQuery): MessageRecord[] {
  const { messages } = log
  const from = query.after === undefined ? 0 : log.indexOf(query.after) + 1
  const before = query.before === undefined ? -1 : log.indexOf(query.before)
  const to = before < 0 ? messages.length : before
  const records: MessageRecord[] = []
  const ascending = query.order === 'asc'
  for (
    let at = ascending ? from : to - 1;
    at >= from && at < to && records.length < query.limit;
    at += ascending ? 1 : -1
  ) {
    const own = messageRecords(messages[at]!)
    records.push(...(ascending ? own : own.reverse()))
  }
  return query.whole ? records : records.slice(0, query.limit)
}
