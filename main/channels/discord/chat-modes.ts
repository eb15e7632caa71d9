// Where a Discord bot's server messages go: all to the main chat, to a chat for each server, or to one for each channel.
import type { ChatMode } from '../../../bridge/records/channels.ts'
import { textOf } from '../../../ground/is-record.ts'
import { mainChatOf, withOwnedBot } from '../bots/bots.ts'
import { ARCHIVED } from '../bots/disconnect.ts'
import { accountRoutes, type GatewayRoute } from '../bots/routes.ts'
import { type DiscordBots, discordBot, undoAfter } from './discord-bots.ts'
import { type ServerChannel, TALKABLE } from './discord-reader.ts'

/**
 * Steps and stored chats are compared with this id by plain equality, so the main chat goes by the
 * same id whichever agent owns the route.
 */
const MAIN = mainChatOf('').conversation_id

interface Step {
  chatId: string
  agentId: string
  /** Null for a route that is new. */
  from: string | null
  to: string
}

/**
 * The mode is passed on by hand because the setting still holds the old one. It is saved only
 * after the routes have moved, so a refused or busy change leaves routes and setting in agreement.
 */
export function setChannelChatMode(
  bots: DiscordBots,
  accountId: string,
  mode: ChatMode,
  agentId: string,
): Promise<void> {
  return withOwnedBot(bots, accountId, agentId, 'have its chats moved', async () => {
    await applyChatMode(bots, accountId, { reconcile: true, mode })
    bots.settings.setChannelChatModeSetting(accountId, mode)
  })
}

/** Makes the routes that are missing; with `reconcile`, a change that the person asked for, it moves the others too. */
export async function applyChatMode(
  bots: DiscordBots,
  accountId: string,
  { reconcile = false, mode = bots.settings.channelChatMode(accountId) } = {},
): Promise<void> {
  // With a chat for each channel nothing has to be made beforehand: the gateway makes a chat when
  // somebody writes in a channel without a route.
  if (mode === 'channel' && !reconcile) return
  const channels = await bots.reader.serverChannels(accountId)
  const routes = await accountRoutes(bots, discordBot(accountId))
  const muted = bots.settings.discordMutedChannels(accountId)
  // Planning may already create chats. Their ids are stored at once, so a retry after a failure
  // below finds them again instead of making more.
  const plan = reconcile ? await planMoves(bots, accountId, mode, routes, muted) : []
  // Comes before the missing routes join the plan, so only moves are checked. Without `reconcile`
  // the plan is still empty here and no busy chat can hold it up.
  await assertIdle(bots, plan)

  if (mode !== 'channel') {
    const agentId = bots.reader.botAccount(accountId)?.agentId
    if (!agentId) throw new Error('Discord bot agent is unavailable')
    const routed = new Set(routes.map(route => route.chat_id))
    for (const { id, type, serverId, serverName } of channels) {
      if (!TALKABLE.includes(type) || routed.has(id) || muted.includes(id)) continue
      const server = { id: serverId, name: serverName }
      // An archived server is passed over only in the routine run. When the person changes the
      // mode, `serverChat` decides without this question.
      if (mode === 'server' && !reconcile && !(await hasChat(bots, accountId, server, channels, routes))) continue
      const to = mode === 'main' ? MAIN : await serverChat(bots, accountId, agentId, server)
      plan.push({ chatId: id, agentId, from: null, to })
    }
  }
  await carryOut(bots, accountId, plan)
}

async function planMoves(
  bots: DiscordBots,
  accountId: string,
  mode: ChatMode,
  routes: GatewayRoute[],
  muted: string[],
) {
  const plan: Step[] = []
  for (const route of routes) {
    const { chat_id: chatId, agent_id: agentId } = route
    // A route without a type goes on, since one made beforehand has none; `serverOf` then sorts
    // out direct chats and channels that are gone.
    if (muted.includes(chatId) || (route.chat_type && route.chat_type !== 'channel')) continue
    const server = await bots.reader.serverOf(accountId, chatId)
    if (!server) continue
    // Has to run before `channelChat` looks the chat up. A channel that already has a chat of its
    // own then gets that same id back, and no step is planned.
    rememberOwnChat(bots, route, routes)
    const from = textOf(route.conversation_id)
    let to = MAIN
    if (mode === 'server') to = await serverChat(bots, accountId, agentId, server)
    if (mode === 'channel') to = await channelChat(bots, accountId, agentId, chatId)
    // Routes that already point to the right chat give no step, so choosing the same mode again
    // neither moves them nor waits for their chats.
    if (to !== from) plan.push({ chatId, agentId, from, to })
  }
  return plan
}

/** A chat that was this channel's alone is found again when the person comes back to a chat for each channel. */
function rememberOwnChat({ settings }: DiscordBots, route: GatewayRoute, routes: GatewayRoute[]): void {
  const chat = textOf(route.conversation_id)
  const key = `${route.account_id}:${route.chat_id}`
  // A chat counts as shared if it is the main one, any server's, or the target of another route of
  // the same agent. Remembering such a chat would later bring several channels together in the
  // mode that keeps them apart.
  const isShared =
    chat === MAIN ||
    Object.values(settings.discordServerChats()).includes(chat) ||
    routes.some(other => other !== route && other.agent_id === route.agent_id && other.conversation_id === chat)
  // The first chat remembered stays; a later one doesn't replace it.
  if (chat && !isShared && !settings.discordChannelChats()[key]) settings.setDiscordChannelChat(key, chat)
}

/**
 * Stores the new id before it returns. The callers wait for one channel at a time, so the second
 * channel of a server finds the chat made for the first.
 */
async function serverChat(bots: DiscordBots, accountId: string, agentId: string, server: { id: string; name: string }) {
  const key = `${accountId}:${server.id}`
  const known = bots.settings.discordServerChats()[key]
  if (known && known !== MAIN) return known
  const chat = await bots.helpers().createChat(agentId, `Discord: ${server.name}`)
  bots.settings.setDiscordServerChat(key, chat)
  return chat
}

/**
 * A server whose chat was archived has none until somebody writes there. The gateway makes one for the channel then, and
 * the whole server takes it over.
 */
async function hasChat(
  { settings, helpers }: DiscordBots,
  accountId: string,
  server: { id: string; name: string },
  channels: ServerChannel[],
  routes: GatewayRoute[],
): Promise<boolean> {
  const key = `${accountId}:${server.id}`
  // A server with nothing stored also passes: `serverChat` will make its first chat. Only the
  // archived mark holds a server back.
  if (settings.discordServerChats()[key] !== ARCHIVED) return true
  const ofServer = channels.filter(({ serverId }) => serverId === server.id).map(({ id }) => id)
  const chat = textOf(routes.find(route => ofServer.includes(route.chat_id))?.conversation_id)
  if (!chat || chat === MAIN) return false
  // Renamed first, stored second: if renaming fails, the server still counts as archived and the
  // next run tries again.
  await helpers().renameChat(chat, `Discord: ${server.name}`)
  settings.setDiscordServerChat(key, chat)
  return true
}

async function channelChat(bots: DiscordBots, accountId: string, agentId: string, chatId: string) {
  const key = `${accountId}:${chatId}`
  const known = bots.settings.discordChannelChats()[key]
  if (known) return known
  // The label is there because `applyChatMode` has listed the channels before. A chat that isn't
  // in the listing is titled with its bare id.
  const chat = await bots.helpers().createChat(agentId, `Discord: ${bots.reader.discordChannelLabel(chatId) ?? chatId}`)
  bots.settings.setDiscordChannelChat(key, chat)
  return chat
}

async function assertIdle({ helpers }: DiscordBots, plan: Step[]): Promise<void> {
  for (const [agentId, steps] of Map.groupBy(plan, step => step.agentId)) {
    // Both ends of a move must be idle. If two channels leave their own chats for one server chat,
    // that makes three chats to ask about, each once.
    for (const chat of new Set(steps.flatMap(({ from, to }) => [from ?? to, to]))) {
      if (await helpers().idle(chat, agentId)) continue
      throw new Error(
        'Discord chats are busy or their idle state is unknown. Wait for replies to finish, then retry the mode change.',
      )
    }
  }
}

/** All of it, or none. */
async function carryOut({ gatewayRequest }: DiscordBots, accountId: string, plan: Step[]): Promise<void> {
  // A null target means that there was no route before, so going back is removing it.
  const point = ({ chatId, agentId }: Step, conversation_id: string | null) => {
    const route = { ...discordBot(accountId), chat_id: chatId }
    if (conversation_id === null) return gatewayRequest('channel_route_remove', route)
    return gatewayRequest('channel_route_update', { ...route, runtime: { agent_id: agentId, conversation_id } })
  }
  for (const [index, step] of plan.entries()) {
    try {
      await point(step, step.to)
    } catch (error) {
      // If the third step fails, the second is taken back and then the first. `undoAfter` always
      // throws, so the loop doesn't go on to later steps.
      const undo = plan.slice(0, index).map(done => () => point(done, done.from))
      await undoAfter(
        error,
        undo.reverse(),
        'Discord mode change and route rollback failed; inspect routes before retrying',
      )
    }
  }
}
