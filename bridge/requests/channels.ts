/*
 * Describes the requests about channel bots: their accounts, pairings, routes, moves between
 * companions and Discord places. Small rules are defined once and combined into entries, whose
 * `parse` checks arguments by position before a handler gets them. Choices such as the channel and
 * the access come from constant lists in the records, so a value added there is accepted here as
 * well. The interfaces describe answers and are not checked at run time.
 */
import { z } from 'zod'
import {
  CHANNEL_ACCESS,
  CHANNEL_IDS,
  CHAT_MODES,
  type ChannelAccount,
  type ChannelId,
  type ChannelSummary,
  type MutedChannel,
  PLACE_MODES,
  type PlaceMode,
} from '../records/channels.ts'
import type { ChannelServiceStatus } from '../records/connection.ts'
import { read, request } from '../request.ts'
import { agentId, bool, id, listOf, text } from '../rules.ts'

export interface ChannelPairing {
  channelId: ChannelId
  accountId: string
  code: string
  /**
   * The sender's fields are for display: `pairing` is strict and takes only the channel, account
   * and code from here, with an agentId added.
   */
  senderId: string
  senderName: string
  chatId: string
  expiresAt: string | null
}

export interface ChannelRoute {
  channelId: ChannelId
  accountId: string
  chatId: string
  chatType: 'channel' | 'direct'
  threadId: string | null
  /** "default" for the companion's main chat. */
  conversationId: string
  enabled: boolean
  label: string | null
  /** What the platform calls it: the person of a direct chat, else the group or channel. */
  name: string | null
  /** "@name" of the person of a direct chat, which nobody else there has. */
  handle: string | null
  /** Whose direct chat it is. */
  senderId?: string
}

/** What giving a bot to another companion would change. */
export interface BotReassignPreview {
  channelId: ChannelId
  accountId: string
  fromAgentId: string
  toAgentId: string
  connection: string
  /**
   * From here on the fields are not part of `reassignment`. Its strict object would refuse the
   * whole preview, so a caller picks out the five fields above.
   */
  movingRoutes: number
  resetChats: number
  running: boolean
}

export interface DiscordPlaces {
  /**
   * Not nullable, unlike the modes below: a channel with null goes by its server, a server with
   * null by this one.
   */
  botMode: PlaceMode
  servers: {
    id: string
    name: string
    mode: PlaceMode | null
    channels: { id: string; name: string; mode: PlaceMode | null }[]
  }[]
}

export interface PresenceChannelSummary {
  revision: number
  configured: number
  running: number
  problems: number
}

const channelId = z.enum(CHANNEL_IDS)
const access = z.enum(CHANNEL_ACCESS)
/**
 * All three fields are required, so one flag can't be changed without stating the other.
 */
const participation = z.strictObject({ version: z.literal(1), ambient: bool, mentions: bool })

/**
 * Only the keys of `config` are checked here. Its values reach the handler as unknown and have to
 * be narrowed there.
 */
const newBot = z.strictObject({
  channelId,
  agentId,
  name: text(200),
  access,
  config: z.record(text(100), z.unknown()),
  companionParticipation: participation.optional(),
})

/**
 * Named fields keep the two companions apart; as positional arguments of the same rule they could
 * be swapped unnoticed.
 */
const reassignment = z.strictObject({
  channelId,
  accountId: id,
  fromAgentId: agentId,
  toAgentId: agentId,
  connection: z.string().min(1).max(300),
})

const pairing = z.strictObject({ channelId, accountId: id, code: z.string().min(1).max(100), agentId })

export type NewBot = z.output<typeof newBot>
export type Reassignment = z.output<typeof reassignment>
export type CompanionParticipation = z.output<typeof participation>

/**
 * The same rule as `placeId`, under a name that tells the argument's role. `parse` can't notice
 * two such ids in the wrong order.
 */
const accountId = id
const placeId = id
/**
 * Not optional, so `setChannelAccess` needs a list whichever access is chosen.
 */
const allowedUsers = listOf(text(200), 200)
const chatMode = z.enum(CHAT_MODES)
const placeKind = z.enum(['server', 'channel'])
/** Null: as the wider place has it. */
const placeMode = z.enum(PLACE_MODES).nullable()
/**
 * Digits stay text, because a JavaScript number loses exactness above 2^53.
 */
const discordChat = z.string().regex(/^[0-9]{5,30}$/)
/**
 * Shorter ids pass than for `discordChat`: "42" is accepted here and refused there. A leading
 * minus sign fails in both.
 */
const directChat = z.string().regex(/^[0-9]{1,30}$/)
/**
 * Looser than the two above, since `removeChannelRoute` serves whichever channel is named and
 * can't assume digits.
 */
const channelChat = z.string().min(1).max(300)

/** A companion named last is the one whose screen asks. */
export const channelRequests = {
  getChannelServiceStatus: read<ChannelServiceStatus>().with(),
  recoverChannelService: request<ChannelServiceStatus>().with(),
  getPresenceChannels: read<PresenceChannelSummary>().with(agentId),
  listChannels: read<ChannelSummary[]>().with(),

  listChannelAccounts: read<ChannelAccount[]>().with(channelId, agentId),
  setupChannel: request<ChannelAccount>().with(newBot),
  setChannelAccountRunning: request<ChannelAccount>().with(channelId, accountId, bool, agentId),
  setChannelAccess: request<ChannelAccount>().with(channelId, accountId, access, allowedUsers, agentId),
  removeChannelAccount: request().with(channelId, accountId, agentId),
  claimChannelBot: request<ChannelAccount>().with(channelId, accountId, agentId),
  removeUnassignedChannelBot: request().with(channelId, accountId),

  previewChannelBotReassign: request<BotReassignPreview>().with(channelId, accountId, agentId),
  reassignChannelBot: request<ChannelAccount>().with(reassignment),
  resumeChannelBotMove: request<ChannelAccount>().with(channelId, accountId, z.enum(['finish', 'undo'])),

  listPairings: read<ChannelPairing[]>().with(channelId, agentId),
  approvePairing: request().with(pairing),
  declinePairing: request().with(text(100)),
  listChannelRoutes: read<ChannelRoute[]>().with(agentId),
  nameOwnChat: request<ChannelAccount>().with(channelId, accountId, directChat, agentId),
  removeChannelRoute: request().with(channelId, accountId, channelChat, agentId),

  setDiscordCompanionParticipation: request<ChannelAccount>().with(accountId, participation, agentId),
  setChannelChatMode: request().with(accountId, chatMode, agentId),
  setDiscordChannelListening: request().with(accountId, discordChat, bool, agentId),
  listMutedChannels: read<MutedChannel[]>().with(accountId, agentId),
  listDiscordPlaces: request<DiscordPlaces>().with(accountId, agentId),
  setDiscordPlaceMode: request().with(accountId, placeKind, placeId, placeMode, agentId),
}
