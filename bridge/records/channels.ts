/** The channels that the application shows, in their order. An id names a folder too. */
export const CHANNEL_IDS = ['telegram', 'discord'] as const
export type ChannelId = (typeof CHANNEL_IDS)[number]

/** Who may send a bot direct messages. */
export const CHANNEL_ACCESS = ['just-me', 'pairing', 'open'] as const
export type ChannelAccess = (typeof CHANNEL_ACCESS)[number]

/** Where a Discord bot's server messages go: the main chat, a chat for each server, or one for each channel. */
export const CHAT_MODES = ['main', 'server', 'channel'] as const
export type ChatMode = (typeof CHAT_MODES)[number]

/** The permission modes that a Discord bot, server or channel can have. */
export const PLACE_MODES = ['standard', 'acceptEdits', 'unrestricted'] as const
export type PlaceMode = (typeof PLACE_MODES)[number]

/** Something that a new bot needs. */
export interface ChannelField {
  key: string
  label: string
  description: string
  type: string
  required: boolean
  placeholder: string
  options: { value: string; label: string }[]
  scope: 'account' | 'app'
}

export interface ChannelSummary {
  id: ChannelId
  name: string
  configured: boolean
  running: boolean
  pendingPairings: number
  approvedUsers: number
  routes: number
  fields: ChannelField[]
}

/** A bot as one companion sees it. */
export interface ChannelAccount {
  channelId: ChannelId
  accountId: string
  name: string
  enabled: boolean
  configured: boolean
  running: boolean
  /** Why it doesn't answer though nobody stopped it, and when it is started again. */
  problem: { reason: string; nextTryAt: number | null } | null
  dmPolicy: string
  allowedUsers: string[]
  /** Which of its senders the person is, on Telegram; null while that isn't certain. */
  personId: string | null
  access: ChannelAccess
  chatMode: ChatMode
  /** The key of the connection that it belongs to. */
  connection: string | null
  here: boolean
  /** Null when it is `here`. */
  connectionLabel: string | null
  /** Whose it is on record, and whom the gateway leads its new chats to. */
  ownerAgentId: string | null
  boundAgentId: string | null
  mine: boolean
  /** The viewer's, on another connection. */
  elsewhere: boolean
  unclaimed: boolean
  claimable: boolean
  /** Owner and binding differ. */
  conflict: boolean
  unfinishedMove: { fromAgentId: string | null; toAgentId: string } | null
  /** Whether it notices other bots; "legacy" while it has no policy of its own. */
  companionParticipation: {
    version: 1
    ambient: boolean
    mentions: boolean
    reactions: true
    mode: 'native' | 'legacy'
  }
}

export interface MutedChannel {
  accountId: string
  chatId: string
  label: string | null
}
