// Which Telegram and Discord chats lead to a companion, and which bots answer for it. Of a bot's configuration, which
// holds its token, only a fingerprint is kept.

import { isRecord } from '../../../ground/is-record.ts'
import type { Channels } from '../../channels/create-channels.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { sha256 } from '../../system/sha256.ts'
import { canonical } from '../digests.ts'
import { isFilledText, withoutFields } from '../values.ts'

type Fields = Record<string, unknown>

export type GatewayRequest = (type: string, body: Fields) => Promise<Fields>

export interface InventoryRoute {
  channelId: string
  accountId: string
  chatId: string
  conversationId: string
  threadId: string | null
  enabled: boolean
}

/**
 * binding is what the bot's configuration says, ownerAgentId what the settings say, and the two
 * can differ: a bot bound to ada may have no owner here. claimed is true just when ownerAgentId
 * isn't null.
 */
export interface InventoryBot {
  channelId: string
  accountId: string
  name: unknown
  dmPolicy: string
  allowedUsers: unknown[]
  chatMode: string
  connection: string
  enabled: boolean
  running: boolean
  binding: { agentId: string; conversationId: string }
  /** Whose bot it is by the application's own record. */
  ownerAgentId: string | null
  claimed: boolean
  configFingerprint: string
}

function configOf({ config }: Fields): Fields {
  // An empty configuration passes, a missing one doesn't: binding and fingerprint would otherwise
  // be made up from nothing.
  if (!isRecord(config)) throw new Error('Channel binding configuration is unavailable.')
  return config
}

export function channelBinding(account: Fields): InventoryBot['binding'] {
  const config = configOf(account)
  // A binding record is taken whole, so an agent_id beside it is ignored even if the record has
  // none. With only agent_id wren, the result is wren and default.
  const { agent_id, conversation_id } = isRecord(config.binding) ? config.binding : config
  return {
    agentId: typeof agent_id === 'string' ? agent_id : '',
    conversationId: typeof conversation_id === 'string' ? conversation_id : 'default',
  }
}

/** Changes with everything of a bot's configuration but whom it answers for. */
export const channelConfigFingerprint = (account: Fields) =>
  sha256(canonical(withoutFields(configOf(account), ['binding', 'agent_id', 'conversation_id'])))

export type ChannelInventory = ReturnType<typeof channelInventory>

export function channelInventory(gatewayRequest: GatewayRequest, settings: Settings) {
  // A request of type channels_list counts as answered only by channels_list_response with success
  // exactly true and no error. Anything less throws, so that a refusal isn't recorded as having no
  // bots.
  async function recoveryChannelRequest(type: string, body: Fields): Promise<Fields> {
    const reply = await gatewayRequest(type, body)
    if (reply?.type === `${type}_response` && reply.success === true && !reply.error) return reply
    throw new Error('Channel inventory could not be verified.')
  }

  async function list(type: string, field: string, body: Fields = {}): Promise<Fields[]> {
    const listed = (await recoveryChannelRequest(type, body))[field]
    // One entry that isn't a record fails the list; an empty list is a valid answer.
    if (Array.isArray(listed) && listed.every(isRecord)) return listed
    throw new Error('Channel inventory response is incomplete.')
  }

  function inventoryBot(channelId: string, account: Fields): InventoryBot {
    const { account_id: accountId, dm_policy: dmPolicy, allowed_users: allowedUsers, enabled, running } = account
    // A missing flag isn't read as false, since the backup would then note a state that nobody
    // reported.
    const hasState = typeof running === 'boolean' && typeof enabled === 'boolean'
    if (typeof accountId !== 'string' || !hasState || !Array.isArray(allowedUsers) || typeof dmPolicy !== 'string') {
      throw new Error('Source listener state is incomplete.')
    }
    // An absent record or id becomes null here, on which claimed rests.
    const ownerAgentId = settings.channelBot<{ agentId?: string | null }>(accountId)?.agentId || null
    return {
      channelId,
      accountId,
      name: account.display_name,
      dmPolicy,
      allowedUsers,
      chatMode: settings.channelChatMode(accountId),
      connection: settings.connectionKey(),
      enabled,
      running,
      binding: channelBinding(account),
      ownerAgentId,
      claimed: ownerAgentId !== null,
      configFingerprint: channelConfigFingerprint(account),
    }
  }

  /** All of it, or a failure. */
  async function captureChannelInventory(agentId: string) {
    const routes: InventoryRoute[] = []
    const bots: InventoryBot[] = []
    for (const { channel_id } of await list('channels_list', 'channels')) {
      if (!isFilledText(channel_id)) throw new Error('Channel identity is missing.')
      // Routes are read before accounts, because a bot is also kept for serving one of the
      // companion's own routes.
      const listed = await list('channel_routes_list', 'routes', { channel_id })
      // Filtering first means that a malformed route of another companion does no harm; only the
      // companion's own go through the checks of inventoryRoute.
      const own = listed.filter(route => route.agent_id === agentId).map(route => inventoryRoute(channel_id, route))
      routes.push(...own)
      for (const account of await list('channel_accounts_list', 'accounts', { channel_id })) {
        // Unlike routes, every account listed has its binding read, so one bot without a
        // configuration fails the capture, whoever it belongs to.
        const isBound = channelBinding(account).agentId === agentId
        // own holds the routes of this channel alone, so an equal account id on another channel
        // doesn't bring a bot in.
        if (isBound || own.some(route => route.accountId === account.account_id)) {
          bots.push(inventoryBot(channel_id, account))
        }
      }
    }
    return { routes, bots }
  }

  return { recoveryChannelRequest, captureChannelInventory }
}

/** The same, once the bots that are just starting have started. */
export function settledChannelInventory(
  channels: Pick<Channels, 'gatewayRequest' | 'hasNeverHadBots' | 'whenSettled'>,
  settings: Settings,
): ChannelInventory {
  const inventory = channelInventory(channels.gatewayRequest, settings)
  // The spread keeps recoveryChannelRequest as it is; only the capture waits.
  return {
    ...inventory,
    async captureChannelInventory(agentId) {
      // Asking would start the gateway, which then runs for nothing until the application ends.
      if (channels.hasNeverHadBots()) return { routes: [], bots: [] }
      // A bot that is still starting would be noted as stopped, and no copy of that backup could take over.
      await channels.gatewayRequest('channels_list')
      // Must follow the request above, which gets the gateway going. The answer to that one is
      // dropped, as the capture asks again and checks the reply.
      await channels.whenSettled()
      return inventory.captureChannelInventory(agentId)
    },
  }
}

function inventoryRoute(channelId: string, route: Fields): InventoryRoute {
  const { account_id: accountId, chat_id: chatId, conversation_id: conversationId } = route
  if (typeof accountId !== 'string' || typeof chatId !== 'string' || typeof conversationId !== 'string') {
    throw new Error('Source route identity is incomplete.')
  }
  const threadId = (route.thread_id as string | undefined) ?? null
  // Only an explicit false disables a route, so one without the field counts as enabled, unlike a
  // bot, whose flag must be there.
  return { channelId, accountId, chatId, conversationId, threadId, enabled: route.enabled !== false }
}
