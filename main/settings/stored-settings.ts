import type { ChatMode } from '../../bridge/records/channels.ts'
import type { ExecutionState } from '../../bridge/records/execution.ts'
import type {
  Backend,
  ExecutionComputer,
  GifFilter,
  ImageEngine,
  PermissionMode,
  TextSize,
  Theme,
} from '../../bridge/records/settings.ts'
import type { BackupSettingsInfo } from '../../bridge/requests/backups.ts'

/** A text that protected storage sealed: "enc:" and base64. */
export type SealedText = string

/** The maps have an entry for each companion that was backed up; times are ISO 8601. */
export interface BackupConfig {
  folder: string | null
  includePictures: boolean
  daily: boolean
  /** Local time, "HH:MM". */
  dailyAt: string
  keepDays: number
  lastRun: Record<string, string>
  /** The last snapshot that was verified. */
  verified: Record<string, string>
  lastError: BackupSettingsInfo['lastError']
  lastAutoAttempt: Record<string, string>
  /** Who was at work for so long that the last daily backup has no chats. */
  withoutChats: Record<string, true>
  lastFull: Record<string, string>
}

/** What a tool server's entry holds in the clear. */
export interface ConnectorFields {
  id: string
  name: string
  kind: 'command' | 'url'
  command?: string
  args?: string[]
  url?: string
  transport?: 'http' | 'sse'
  /** The companions that it is switched on for. */
  agentIds: string[]
  preset?: string
  enabledTools?: string[]
  defaultsVersion?: number
  defaultVoice?: { id: string; name: string }
  voiceModel?: string
}

export type ConnectorSecrets = Record<'oauth' | 'env' | 'headers', SealedText>

export type SealedConnector = ConnectorFields & Partial<ConnectorSecrets>

/** A record that another room owns: kept as it was given. */
export type ForeignRecord = object

/**
 * All of `settings.json`. A key that is missing or null takes the default of the accessor that reads it;
 * keys of a newer version are in the object too, and stay there.
 */
export interface StoredSettings {
  backend?: Backend
  executionComputer?: ExecutionComputer | null
  serverUrl?: string
  apiBaseUrl?: string
  apiKey?: SealedText
  serverToken?: SealedText
  /** Tells this application from others on a server of the person's own. */
  clientKey?: SealedText
  lettaOAuth?: SealedText
  /** The sign-in has ended by itself: until the person decides anew, the stored API key isn't used in its place. */
  signInExpired?: boolean
  connectionRevisions?: Partial<Record<Backend, string>>
  /** The only revision of files older than `connectionRevisions`; since then a copy of the current backend's. */
  connectionRevision?: string
  agentIds?: Partial<Record<Backend, string>>

  permissionMode?: PermissionMode
  recentCwds?: string[]
  conversationCwds?: Record<string, string>
  lastLocalModel?: string
  awaitingModel?: string[]
  /** A real model has been connected: whoever has the built-in one since then was given it by choice. */
  hadLocalModel?: boolean
  modsOff?: boolean

  theme?: Theme
  textSize?: TextSize
  showReasoning?: boolean
  showUsage?: boolean
  showCompactions?: boolean
  closeToTray?: boolean
  trayHintShown?: boolean
  notifications?: boolean
  startAtLogin?: boolean
  favouriteAgents?: string[]
  welcomed?: boolean
  toured?: boolean

  runtimeDebugLog?: boolean
  useRealLettaHome?: boolean
  reachableComputer?: boolean
  computerName?: string
  /** Under which the account knows this computer, where the person's own Letta gave it none. */
  deviceId?: string
  /** The connection ids that this application's own runtimes had, the newest first. */
  ownRuntimes?: string[]

  gifs?: boolean
  gifFilter?: GifFilter
  gifCustomerId?: string
  weather?: boolean
  homeTown?: string
  obsidianVault?: string
  imageEngine?: ImageEngine
  connectors?: SealedConnector[]
  connectorOAuthStore?: Record<string, SealedText>
  /** Which server the plain tool names of a connector's name stand for. */
  toolNameOwners?: Record<string, string>

  channelsUsed?: boolean
  channelBots?: Record<string, ForeignRecord>
  channelJustMe?: string[]
  /** Bots that were removed; what came through them isn't taken for a bot of another place. */
  formerChannelBots?: string[]
  channelChatModes?: Record<string, ChatMode>
  discordMutedChannels?: Record<string, string[]>
  discordListeningBaselines?: Record<string, ForeignRecord>
  discordChannelChats?: Record<string, string>
  discordServerChats?: Record<string, string>
  declinedPairings?: string[]
  channelTokenSalt?: string

  conversationExecution?: { scope: string; states: Record<string, ExecutionState> }
  conversationMoves?: { scope: string; records: Record<string, ForeignRecord> }
  /** States and moves of accounts that aren't in use now, under their revisions. */
  setAside?: Record<string, { states?: Record<string, ExecutionState>; records?: Record<string, ForeignRecord> }>

  providerChecks?: Record<string, string>
  localFollowupIdentity?: { revision: string; home: string | null; id: string }
  backup?: Partial<BackupConfig>
}
