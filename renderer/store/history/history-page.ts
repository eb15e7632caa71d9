// How a history page joins what is on screen.
import type { HistoryPage } from '../../../bridge/records/chat.ts'
import type { HistoryLoad } from '../actions.ts'
import { unansweredCalls } from '../rows/channel-calls.ts'
import { historyConnects, mergeHistory, prependHistory } from '../rows/row-merging.ts'
import { keepSame } from '../rows/same-value.ts'
import type { ChatState } from '../state.ts'
import { NO_TURN } from '../turn-end.ts'

/** Whether who opens the chat still waits for its messages; a read that failed is tried again. */
export const wantsHistory = ({ loaded, loading, historyError }: ChatState) =>
  !loading && (!loaded || Boolean(historyError))

export interface PageArrival extends HistoryLoad {
  /** Live events came while the page was on its way: they know better what runs. */
  overtaken: boolean
}

export function withHistoryPage(chat: ChatState, page: HistoryPage, arrival: PageArrival): Partial<ChatState> {
  const { cursor, quiet = false, limit, overtaken } = arrival
  const before = cursor?.before ?? null
  const connects = historyConnects(page.rows, chat.rows)
  const replaced = !cursor && !connects

  const rows = before ? prependHistory(page.rows, chat.rows) : mergeHistory(page.rows, chat.rows)

  const used = chat.historyCursors ?? []
  const takesCursor =
    cursor !== undefined || chat.nextBefore === undefined || (!quiet && limit !== undefined) || replaced
  // A page that leads back to where reading already was would be offered for ever.
  const loops = before !== null && page.nextBefore !== null && [...used, before].includes(page.nextBefore)

  const running = overtaken ? chat.running : page.running
  return {
    rows,
    ...(takesCursor && { nextBefore: page.nextBefore, hasMore: page.hasMore && !loops }),
    historyCursors: keepSame(used, replaced ? [] : before ? [...used, before] : used),
    messageKeys: keepSame(chat.messageKeys, { ...chat.messageKeys, ...page.messageKeys }),
    loaded: true,
    loading: false,
    historyError: null,
    ...turnFields(chat, page, rows, running),
    ...(!cursor && !running && hasGoneOn(chat, page) && { error: null, mayHaveGoneOn: false }),
    ...(!overtaken && !running && { stopRequested: false }),
    approvals: overtaken ? chat.approvals : keepSame(chat.approvals, page.approvals),
    usage: keepSame(chat.usage, page.usage ?? chat.usage),
  }
}

/** The reply whose end was lost went on well where it ran: there is more of it than was shown here. */
function hasGoneOn(chat: ChatState, page: HistoryPage): boolean {
  const last = page.rows.at(-1)
  if (!chat.mayHaveGoneOn || last?.kind !== 'assistant') return false
  return !chat.rows.some(row => row.kind === 'assistant' && row.text === last.text)
}

function turnFields(chat: ChatState, page: HistoryPage, rows: ChatState['rows'], running: boolean): Partial<ChatState> {
  if (running) {
    const liveChannelCallIds = unansweredCalls(rows, chat.liveChannelCallIds ?? [])
    const { activity, activityPhase = null } = page
    return { running, liveChannelCallIds, ...(chat.activity === null && { activity, activityPhase }) }
  }
  const { liveChannelCallIds, activity, activityPhase, activityDetail } = NO_TURN
  return { running, liveChannelCallIds, activity, activityPhase, activityDetail }
}
