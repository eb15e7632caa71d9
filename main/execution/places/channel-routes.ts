// A chat that a bot answers in stays with this application: the bot can't follow it.
import type { RuntimeScope } from '#letta-client'
import type { ChannelRoute } from '../../../bridge/requests/channels.ts'
import type { Live } from '../../live/live.ts'

const CHANNEL_NAMES = new Map([
  ['discord', 'Discord'],
  ['telegram', 'Telegram'],
  ['slack', 'Slack'],
  ['', 'A message channel'],
])

type Route = Pick<ChannelRoute, 'channelId' | 'conversationId' | 'enabled'>

/** What is asked of the channels. */
export interface ChannelRoutes {
  /** All of the companion's routes, or a failure. */
  inspectChannelRoutes(agentId: string): Promise<Route[]>
  hasBotOnRecord(agentId: string): boolean
}

interface Asking {
  live: Live
  neighbours: { channels: ChannelRoutes }
}

/** The companion's routes; null when they can't be read. */
export async function channelEvidence({ live, neighbours }: Asking, agentId: string): Promise<Route[] | null> {
  const { channels } = neighbours
  if (!live.settings.getSettings().channelsUsed) return []
  return channels.inspectChannelRoutes(agentId).catch(() => (mayHaveBot(channels, agentId) ? null : []))
}

function mayHaveBot(channels: ChannelRoutes, agentId: string): boolean {
  try {
    return channels.hasBotOnRecord(agentId)
  } catch {
    return true
  }
}

export function refusalFromRoutes(routes: Route[], scope: RuntimeScope, chatId: string): string | null {
  // A route without a conversation belongs to the main chat.
  const bound = routes.filter(
    ({ enabled, conversationId }) => enabled && [scope.conversation_id, chatId].includes(conversationId || 'default'),
  )
  if (bound.length === 0) return null
  const names = [...new Set(bound.map(({ channelId }) => CHANNEL_NAMES.get(channelId) ?? channelId))].sort()
  const channels = [names.slice(0, -1).join(', '), names.at(-1)].filter(Boolean).join(' and ')
  return `${channels} is connected to this chat, and can't follow it to another computer. Disconnect it first, or keep this chat here.`
}
