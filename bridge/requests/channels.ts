import { z } from 'zod'
import type { ChannelServiceStatus } from '../records/connection.ts'
import { read, request } from '../request.ts'
import { agentId, bool, id, listOf, text } from '../rules.ts'

export interface ChannelPairing {
  channelId: string
  accountId: string
  code: string
  senderId: string
  senderName: string
  chatId: string
  expiresAt: string | null
}

export interface ChannelRoute {
  channelId: string
  accountId: string
  chatId: string
  chatType: 'channel' | 'direct'
  threadId: string | null
  /** "default" for the companion's main chat. */
  conversationId: string
  enabled: boolean
  label: string | null
}

/** What giving a bot to another companion would change. */
export interface BotReassignPreview {
  channelId: string
  accountId: string
  fromAgentId: string
  toAgentId: string
  connection: string
  movingRoutes: number
  resetChats: number
  running: boolean
}

export type PlaceMode = 'standard' | 'acceptEdits' | 'unrestricted'

export interface DiscordPlaces {
  botMode: string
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

const access = z.enum(['just-me', 'pairing', 'open'])
const participation = z.strictObject({ version: z.literal(1), ambient: bool, mentions: bool })

const newBot = z.strictObject({
  channelId: id,
  agentId,
  name: text(200),
  access,
  config: z.record(text(100), z.unknown()),
  companionParticipation: participation.optional(),
})

const reassignment = z.strictObject({
  channelId: id,
  accountId: id,
  fromAgentId: agentId,
  toAgentId: agentId,
  connection: z.string().min(1).max(300),
})

const pairing = z.strictObject({ channelId: id, accountId: id, code: z.string().min(1).max(100), agentId })

export type ChannelAccess = z.output<typeof access>
export type CompanionParticipation = z.output<typeof participation>

const channelId = id
const accountId = id
const placeId = id
const allowedUsers = listOf(text(200), 200)
const chatMode = z.enum(['main', 'server', 'channel'])
const placeKind = z.enum(['server', 'channel'])
/** Null: as the wider place has it. */
const placeMode = z.enum(['standard', 'acceptEdits', 'unrestricted']).nullable()
const discordChat = z.string().regex(/^[0-9]{5,30}$/)
const channelChat = z.string().min(1).max(300)

/** A companion named last is the one whose screen asks. */
export const channelRequests = {
  getChannelServiceStatus: read<ChannelServiceStatus>().with(),
  recoverChannelService: request<ChannelServiceStatus>().with(),
  getPresenceChannels: read<PresenceChannelSummary>().with(agentId),
  listChannels: read<unknown>().with(),

  listChannelAccounts: read<unknown>().with(channelId, agentId),
  setupChannel: request<unknown>().with(newBot),
  setChannelAccountRunning: request<unknown>().with(channelId, accountId, bool, agentId),
  setChannelAccess: request<unknown>().with(channelId, accountId, access, allowedUsers, agentId),
  removeChannelAccount: request().with(channelId, accountId, agentId),
  claimChannelBot: request<unknown>().with(channelId, accountId, agentId),
  removeUnassignedChannelBot: request().with(channelId, accountId),

  previewChannelBotReassign: request<BotReassignPreview>().with(channelId, accountId, agentId),
  reassignChannelBot: request<unknown>().with(reassignment),
  resumeChannelBotMove: request<unknown>().with(channelId, accountId, z.enum(['finish', 'undo'])),

  listPairings: read<ChannelPairing[]>().with(channelId, agentId),
  approvePairing: request().with(pairing),
  declinePairing: request().with(text(100)),
  listChannelRoutes: read<ChannelRoute[]>().with(agentId),
  removeChannelRoute: request().with(channelId, accountId, channelChat, agentId),

  setDiscordCompanionParticipation: request<unknown>().with(accountId, participation, agentId),
  setChannelChatMode: request().with(accountId, chatMode, agentId),
  setDiscordChannelListening: request().with(accountId, discordChat, bool, agentId),
  listMutedChannels: read<{ accountId: string; chatId: string; label: string | null }[]>().with(accountId, agentId),
  listDiscordPlaces: request<DiscordPlaces>().with(accountId, agentId),
  setDiscordPlaceMode: request().with(accountId, placeKind, placeId, placeMode, agentId),
}
