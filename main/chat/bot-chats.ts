// Chats in which a Telegram or Discord bot answers.
import type { ConversationRecord } from '#letta-client'
import { mainChatAgent, mainChatId } from '../../bridge/chat/main-chat.ts'
import type { Channels } from '../channels/create-channels.ts'
import { startsFresh } from '../companions/starts-fresh.ts'
import type { ChatModeHelpers } from '../live/higher-rooms.ts'
import type { Live } from '../live/live.ts'
import { runtimeIdle } from '../runtime/control-probes.ts'
import { resultWithin } from '../system/time-limit.ts'

/** The list of chats doesn't wait longer for a gateway that is slow to start; it is read again every few seconds. */
const ROUTES_WITHIN_MS = 3_000

export type BotRoutes = Pick<Channels, 'inspectChannelRoutes' | 'releaseArchivedChat'>

/** The channel of each chat that has a route, by chat id; "default" is the main chat. Null while that can't be told. */
export async function channelsOfChats(live: Live, routes: BotRoutes, agentId: string) {
  if (!live.settings.channelsUsed()) return new Map<string, string>()
  const asked = routes.inspectChannelRoutes(agentId).catch(() => null)
  const found = await resultWithin(live.clock, asked, ROUTES_WITHIN_MS, null)
  return found && new Map<string, string>(found.map(route => [route.conversationId, route.channelId]))
}

/** Those of the routed chats that the listing doesn't have yet. */
export async function unlistedChats(live: Live, agentId: string, routed: string[], listed: ConversationRecord[]) {
  const { conversations } = await live.connection.ensureClient()
  const known = new Set(['', 'default', ...listed.map(({ id }) => id)])
  const missing = routed.filter(id => !known.has(id) && mainChatAgent(id) === null)
  const records = await Promise.all(missing.map(id => conversations.retrieve(id).catch(() => null)))
  return records.filter(record => record !== null).filter(record => !record.archived && record.agent_id === agentId)
}

export const chatModeHelpers = (live: Live, forgetListings: () => void): ChatModeHelpers => ({
  async createChat(agentId, summary) {
    const { conversations } = await live.connection.ensureClient()
    const { id } = await conversations.create(agentId, { summary })
    startsFresh(live, id)
    forgetListings()
    return id
  },
  async renameChat(id, summary) {
    const { conversations } = await live.connection.ensureClient()
    await conversations.update(id, { summary })
    forgetListings()
  },
  async idle(conversation_id, agent_id) {
    const isHeld = [conversation_id, mainChatId(agent_id)].some(id => live.turns.has(id) || live.preparingTurns.has(id))
    return !isHeld && runtimeIdle(live.control, { agent_id, conversation_id })
  },
})
