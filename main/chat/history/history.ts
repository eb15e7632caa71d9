import type { MessageListQuery, MessagePage, MessageRecord } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import type { HistoryPage } from '../../../bridge/records/chat.ts'
import type { ChatAtWork } from '../../../bridge/records/connection.ts'
import type { Live } from '../../live/live.ts'
import type { LiveTranscript } from '../../live/turn.ts'
import { mergeHistory, projectHistory, toChatRow } from './chat-rows.ts'
import { readMessages } from './message-pages.ts'

/** At most one of them: the page before this message, or the page that has it in its middle. */
export interface HistoryCursor {
  before?: string
  around?: string
}

/** A page of a chat, and what goes on in it now. Without a cursor it's the newest one, with the reply being written. */
export async function loadHistory(
  live: Live,
  chatId: string,
  limit: number,
  { before, around }: HistoryCursor = {},
): Promise<HistoryPage> {
  const from = around === undefined ? before : await cursorBehind(live, chatId, around, limit)
  const { messages, hasMore } = await readPatiently(live, chatId, { limit, order: 'desc', before: from })
  const byId = Map.groupBy(messages.filter(hasId), message => message.id)
  const oldest = [...byId.keys()].at(-1) ?? null
  const olderOnes = (hasMore ?? messages.length >= limit) && oldest !== null && oldest !== before
  const rows = await live.higherRooms.markAutomaticRows(chatId, projectHistory(messages))
  const turn = before === undefined && around === undefined ? replyIn(live, chatId) : undefined

  return {
    rows: turn
      ? mergeHistory(
          rows,
          turn.accumulator.rows().map(row => toChatRow(row)),
        )
      : rows,
    nextBefore: olderOnes ? oldest : null,
    messageKeys: rowKeysOf(byId, new Set(rows.map(row => row.key))),
    hasMore: olderOnes,
    ...stateOf(live, chatId),
  }
}

/** Where a page has to begin so that the message stands about in its middle; undefined at the end of the chat. */
async function cursorBehind(live: Live, chatId: string, around: string, limit: number) {
  const query = { limit: Math.max(1, Math.floor(limit / 2)), order: 'asc', after: around } as const
  const { messages } = await readMessages(live, chatId, query)
  const newest = messages.at(-1)
  if (newest && !hasId(newest)) throw new Error('History page did not include a message cursor.')
  return newest?.id
}

/** A busy runtime gets a second chance. */
async function readPatiently(live: Live, chatId: string, query: MessageListQuery): Promise<MessagePage> {
  try {
    return await readMessages(live, chatId, query)
  } catch (error) {
    if (!describeError(error).startsWith('Timed out waiting for')) throw error
    return readMessages(live, chatId, query)
  }
}

const hasId = (message: MessageRecord): message is MessageRecord & { id: string } =>
  typeof message.id === 'string' && message.id !== ''

function rowKeysOf(byId: Map<string, MessageRecord[]>, shown: Set<string>): Record<string, string[]> {
  const keys = [...byId].map(([id, messages]) => {
    const own = projectHistory(messages).map(row => row.key)
    return [id, own.filter(key => shown.has(key))]
  })
  return Object.fromEntries(keys)
}

/** The reply that is being written, here or at the place that the chat has moved to. */
function replyIn(live: Live, chatId: string): LiveTranscript | undefined {
  return live.turns.get(chatId) ?? live.watchesOf(chatId).find(({ running }) => running)
}

/** All chats in which something runs, for a page that has just begun to listen. */
export function chatsAtWork(live: Live): ChatAtWork[] {
  const { turns, destinationTurns, destinationWatches, preparingTurns, commandsRunning, running, helpers } = live
  const held = [turns, destinationTurns, destinationWatches, preparingTurns, commandsRunning]
  const others = [...running.followedChats, ...helpers.chatsAtWork()]
  const chats = new Set([...held.flatMap(map => [...map.keys()]), ...others])
  return [...chats]
    .map(id => ({ conversationId: id, ...stateOf(live, id), helpers: helpers.countAtWork(id) }))
    .map(({ usage: _usage, ...chat }) => chat)
}

type ChatNow = Pick<HistoryPage, 'running' | 'activity' | 'activityPhase' | 'approvals' | 'usage'>

function stateOf(live: Live, chatId: string): ChatNow {
  const turn = replyIn(live, chatId)
  const preparing = live.preparingTurns.has(chatId)
  const command = live.commandRuns.get(chatId)
  return {
    running: live.isHeld(chatId) || turn !== undefined || command !== undefined || live.commandsRunning.has(chatId),
    activity:
      turn?.activity ??
      live.destinationTurns.get(chatId)?.activity ??
      live.preparingActivity.get(chatId) ??
      (preparing ? 'Starting' : null),
    activityPhase: turn?.activityPhase,
    approvals: turn ? [...turn.approvals.values()].map(({ request }) => request) : (command?.pending() ?? []),
    usage: live.usageByConversation.get(chatId) ?? null,
  }
}
