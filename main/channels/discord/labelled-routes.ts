import type { ChannelRoute } from '../../../bridge/requests/channels.ts'
import { companionRoutes } from '../bots/routes.ts'
import type { DiscordBots } from './discord-bots.ts'

/** A companion's routes for the screen, Discord's channels with their names. */
export async function listChannelRoutes(bots: DiscordBots, agentId: string): Promise<ChannelRoute[]> {
  const routes = await companionRoutes(bots, agentId)
  const onDiscord = routes.filter(({ channelId }) => channelId === 'discord')
  await bots.reader.prepareDiscordLabels(new Set(onDiscord.map(({ accountId }) => accountId)))
  return routes.map(route => {
    const label = route.channelId === 'discord' && bots.reader.discordChannelLabel(route.chatId)
    // A route that was made beforehand has no type of its own.
    return label ? { ...route, label, chatType: 'channel' } : route
  })
}
