// The chats of bots and where they lead, read in three strengths.

import { CHANNEL_IDS, type ChannelId } from '../../../bridge/records/channels.ts'
import type { ChannelRoute } from '../../../bridge/requests/channels.ts'
import { fieldsOf, isRecord, listOf, textOf } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { BotAddress, Bots } from './bots.ts'

export type GatewayRoute = Record<string, unknown> & { account_id: string; chat_id: string; agent_id: string }

/**
 * Blank text counts as no name: ' ' is trimmed to '' and fails.
 */
const isNamed = (value: unknown) => textOf(value).trim() !== ''

/**
 * Fills gaps instead of failing: a chat type other than 'channel' becomes 'direct', a missing
 * `enabled` means true, and an empty sender is left out altogether. Callers that need whole data
 * have to check it first.
 */
function toRoute(channelId: ChannelId, route: Record<string, unknown>): ChannelRoute {
  const senderId = textOf(route.sender_id)
  return {
    channelId,
    accountId: textOf(route.account_id),
    chatId: textOf(route.chat_id),
    chatType: route.chat_type === 'channel' ? 'channel' : 'direct',
    threadId: textOf(route.thread_id) || null,
    conversationId: textOf(route.conversation_id),
    enabled: route.enabled !== false,
    label: null,
    name: textOf(route.name) || null,
    handle: textOf(route.handle) || null,
    ...(senderId && { senderId }),
  }
}

/** For what is only shown: a channel that can't be asked has none. */
export async function companionRoutes({ gatewayRequest }: Bots, agent_id: string): Promise<ChannelRoute[]> {
  const of = async (channel_id: ChannelId) => {
    // Caught for each channel, so that one failure doesn't take the other channel's chats with it.
    const reply = await gatewayRequest('channel_routes_list', { channel_id, agent_id }).catch(() => null)
    return listOf(reply?.routes).map(route => toRoute(channel_id, fieldsOf(route)))
  }
  return (await Promise.all(CHANNEL_IDS.map(of))).flat()
}

/** For what mustn't act on half a list. */
export async function inspectChannelRoutes({ gatewayRequest }: Bots, agent_id: string): Promise<ChannelRoute[]> {
  if (!agent_id.trim()) throw new Error('No companion was named for route inspection.')
  const of = async (channel_id: ChannelId) => {
    // Nothing is caught here, so one failing channel rejects the whole inspection.
    const reply = await gatewayRequest('channel_routes_list', { channel_id, agent_id })
    const isAnswer = reply.type === 'channel_routes_list_response' && reply.success === true
    if (!isAnswer || reply.channel_id !== channel_id || !Array.isArray(reply.routes)) {
      throw new Error('The channel route list could not be read.')
    }
    return reply.routes.map(route => {
      if (!isRecord(route)) throw new Error('Incomplete channel route.')
      // A route of another companion is an error, not something to filter out: it shows that the
      // reply doesn't answer the question. An empty `conversation_id` passes, as only its type is
      // checked.
      const isInScope = route.channel_id === channel_id && route.agent_id === agent_id
      const isWhole = typeof route.conversation_id === 'string' && typeof route.enabled === 'boolean'
      if (!isInScope || !isWhole || !isNamed(route.account_id) || !isNamed(route.chat_id)) {
        throw new Error('Incomplete or out-of-scope channel route.')
      }
      return toRoute(channel_id, route)
    })
  }
  return (await Promise.all(CHANNEL_IDS.map(of))).flat()
}

/** Before every change that depends on where a bot's chats go. */
export async function accountRoutes({ gatewayRequest }: Bots, bot: BotAddress): Promise<GatewayRoute[]> {
  // The bot's address holds both channel and account id, so the request names this one bot. A
  // failure is reworded to tell the person that nothing was changed.
  const { routes } = await gatewayRequest('channel_routes_list', bot).catch(error => {
    throw new Error(`Couldn't read which chats this bot has, so nothing was changed: ${messageOf(error)}`)
  })
  if (!Array.isArray(routes)) {
    throw new Error("Couldn't read which chats this bot has, so nothing was changed. Try again in a moment.")
  }
  const isWhole = (route: unknown): route is GatewayRoute =>
    isRecord(route) && [route.account_id, route.chat_id, route.agent_id].every(isNamed)
  // All routes are checked before the filter below, because a route without an account id would
  // otherwise drop out unnoticed, though it might be this bot's.
  if (!routes.every(isWhole)) {
    throw new Error(
      'The runtime returned an incomplete chat route, so this bot cannot be changed safely. Refresh its chats and try again.',
    )
  }
  // Entries for other bots are dropped even though the request named one.
  return routes.filter(route => route.account_id === bot.account_id)
}

/** A group with topics has a route for each, and the gateway can't point them elsewhere. */
export function assertChatsCanMove(routes: GatewayRoute[]): void {
  // Counts chats, not routes: chat ids 5, 5 and 7 make groups of two and one, so the count is 1.
  // No routes at all give 0, and the move may go on.
  const count = [...Map.groupBy(routes, route => route.chat_id).values()].filter(ofChat => ofChat.length > 1).length
  if (count === 0) return
  const groups = count === 1 ? 'a Telegram group that uses' : `${count} Telegram groups that use`
  throw new Error(
    `This bot is in ${groups} topics, and it has answered in more than one topic there. Letta can't hand a group like that to another companion yet, so the bot hasn't been moved and nothing has changed. To use this bot with the other companion, remove it here and add it again from that companion's Channels page (its chats start afresh there), or set up a separate bot for them.`,
  )
}
