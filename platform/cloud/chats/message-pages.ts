// Pages of a chat's message records.
import type { ChatLog } from './chat-log.ts'
import { type MessageRecord, messageRecords } from './messages.ts'

export type PageQuery = {
  limit: number
  order: 'asc' | 'desc'
  after?: string | undefined
  before?: string | undefined
}

/**
 * `after` and `before` name a message in the order of time; all its records are left out. An `after` that is gone
 * is answered from the beginning, a `before` that is gone from the end.
 */
export const messagePage = (log: ChatLog, query: PageQuery): MessageRecord[] =>
  wholeMessagePage(log, query).messages.slice(0, query.limit)

/** The same, but the page's last message comes with all its records, even beyond the limit. */
export function wholeMessagePage(log: ChatLog, { limit, order, after, before }: PageQuery) {
  const { messages } = log
  const first = after === undefined ? 0 : log.indexOf(after) + 1
  const end = before === undefined ? -1 : log.indexOf(before)
  const last = (end < 0 ? messages.length : end) - 1
  const ascending = order === 'asc'
  const page: MessageRecord[] = []
  let at = ascending ? first : last
  for (; at >= first && at <= last && page.length < limit; at += ascending ? 1 : -1) {
    const records = messageRecords(messages[at]!)
    page.push(...(ascending ? records : records.reverse()))
  }
  const has_more = at >= first && at <= last
  const oldest = ascending ? page[0] : page.at(-1)
  return { messages: page, has_more, next_before: has_more && oldest ? oldest.id : null }
}
