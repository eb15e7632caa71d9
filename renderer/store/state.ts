// Every field of the window's store with its default. Maps and records are replaced, never edited, so that
// screens notice a change by identity.

import type { AgentSummary, Looks, ModelSummary } from '../../bridge/records/agents.ts'
import type {
  ActivityPhase,
  ApprovalRequest,
  Attachment,
  ConversationSummary,
  MissingTools,
  TurnUsage,
} from '../../bridge/records/chat.ts'
import type { ChannelServiceStatus, ConnectionState, UpdateReady } from '../../bridge/records/connection.ts'
import type { ExecutionView, MoveState } from '../../bridge/records/execution.ts'
import type { ProviderSummary } from '../../bridge/records/providers.ts'
import type { SettingsView } from '../../bridge/records/settings.ts'
import type { ChatPreference } from '../../bridge/requests/chat-preferences.ts'
import type { ChatCommandList } from '../../bridge/requests/commands.ts'
import type { MemoryOverview } from '../../bridge/requests/memory.ts'
import type { ShownWork } from './long-work.ts'
import type { ShownRow, ShownUserRow, UnsentMessage } from './rows/rows.ts'

/** Rows of a history page when no size is asked for. */
export const HISTORY_PAGE = 100
/** The most rows that one history request asks for; the rows on screen have no limit. */
export const HISTORY_MAX = 500

export type View =
  'presence' | 'chat' | 'memory' | 'skills' | 'schedules' | 'channels' | 'connectors' | 'calendar' | 'files'

export type QueuePauseReason =
  'stopped' | 'offline' | 'detached' | 'device-change' | 'error' | 'failed-send' | 'destination-required' | 'delivery'

/** A message that waits in a chat's queue or is being sent. */
export interface QueuedMessage extends UnsentMessage {
  /** Also the `otid` under which it is sent. */
  id: string
  /** Absent only for a question's answer that was written while no companion was selected. */
  agentId?: string
  /** It may have arrived: it is never sent again, and holds its queue until the person dismisses it. */
  deliveryUnconfirmed?: boolean
  heldReason?: 'destination-required'
  /** Why it wasn't taken the last time. */
  refusal?: string
  /** The row that stood last in its chat when it was tried: a page that reaches back to it would have the message too. */
  triedAfter?: string
}

/** What the window knows of one chat. Optional fields are absent until they are first written. */
export interface ChatState {
  /** Oldest first. */
  rows: ShownRow[]
  loaded: boolean
  loading: boolean
  hasMore: boolean
  /** The page size that the last shown history read asked for. */
  limit: number
  nextBefore?: string | null
  /** The cursors that older pages were already read with. */
  historyCursors?: string[]
  historyError?: string | null
  /** Message id to the keys of the rows that show it. */
  messageKeys?: Record<string, string[]>
  /** What the person reads instead of the newest rows: the surroundings of a message that they searched for. */
  passage?: Passage | null
  /** How often news has called the person here: it stands at the end, wherever they had read before. */
  timesCalled?: number

  running: boolean
  activity: string | null
  activityPhase?: ActivityPhase | null
  activityDetail?: string | null
  /** Connectors that the last turn goes without. */
  missingTools?: MissingTools[]
  /** What ended the last turn. */
  error: string | null
  /** The line was lost before that turn's end: a page that has more of the reply settles it. */
  mayHaveGoneOn?: boolean
  /** Oldest first. */
  approvals: ApprovalRequest[]
  approvalSending?: string | null
  approvalError?: string | null
  usage: TurnUsage | null
  /** Channel sends of the running turn that still wait for their result. */
  liveChannelCallIds?: string[]
  /** Tools that still run after the reply ended. */
  backgroundTools?: number
  /** Helpers that work, also when no reply runs: a dream is one. */
  helpersAtWork?: number
  backgroundEndedAt?: number

  /** The first goes first. */
  queue: QueuedMessage[]
  /** Why the queue waits until the person resumes it; null while it goes out by itself. */
  queuePauseReason: QueuePauseReason | null
  /** Stop was pressed, and the turn hasn't ended yet. */
  stopRequested?: boolean

  execution?: ExecutionView
  executionLoading?: boolean
  executionSaving?: boolean
  executionError?: string | null
  move?: MoveState
  moveSending?: boolean
  moveError?: string | null
}

/** A stretch of a chat that lies apart from its newest rows. */
export interface Passage {
  rows: ShownRow[]
  messageKeys: Record<string, string[]>
  nextBefore: string | null
  hasMore: boolean
  /** A further page of it is on its way. */
  loading: boolean
}

/** What a chat without a record reads as. */
export const EMPTY_CHAT: ChatState = {
  rows: [],
  loaded: false,
  loading: false,
  hasMore: false,
  limit: HISTORY_PAGE,
  running: false,
  activity: null,
  error: null,
  approvals: [],
  queue: [],
  queuePauseReason: null,
  usage: null,
}

export type UnreadKind = 'replied' | 'waiting'

/** The selected companion's memory, with whose it is. */
export interface ShownMemory extends MemoryOverview {
  agentId: string
  loading: boolean
  error: string | null
  /** The local copy is being checked. */
  checking?: boolean
  /** Explains a local copy whose sync is paused. */
  localStatus?: string | null
}

export interface FoundMessage {
  conversationId: string
  messageId: string
  /** What was searched for. */
  words?: string
  /** The kind of the row that has it: an account gives a thought and the words after it one id. */
  kind?: string
  /** The chat has only a summary of it any more. */
  summarised?: true
}

/** What belongs to one account or connection, and goes with it. */
interface IdentityState {
  chatPreferences: Record<string, ChatPreference>
  chatPreferencesLoaded: boolean
  chatPreferencesScope: string | null
  chatPreferencesRevision: number
  chatPreferencesError: string | null

  agents: AgentSummary[]
  /** The list was read, or reading it was given up. */
  agentsLoaded: boolean
  /** The selected companion. */
  agentId: string | null
  models: ModelSummary[]
  providers: ProviderSummary[] | null
  view: View
  memory: ShownMemory | null

  /** The selected companion's chats: the main chat, then the newest first. */
  conversations: ConversationSummary[]
  conversationsLoaded: boolean
  /** Read-only volumes of older history. */
  historyVolumes: ConversationSummary[]
  historyVolumesError: string | null
  /** A message that the chat view scrolls to once. */
  focus: FoundMessage | null
  /** An open chat that the list doesn't have, since it is archived. */
  archivedChat: ConversationSummary | null
  /** The open chat; null for a new one that isn't saved yet. */
  activeId: string | null
  /** By conversation id; a new chat's failed first message waits under its composer key. */
  chats: Record<string, ChatState>
  chatCommands: Record<string, ChatCommandList>
  /** The first message of a chat that is being created. */
  pendingFirstMessage: ShownUserRow | null
  unread: Record<string, UnreadKind>
  finished: { conversationId: string; kind: UnreadKind } | null

  /** Companions whose settings gave way to a chat, with what was typed there. */
  agentSettingsAside: string[]

  // By composer key.
  drafts: Record<string, string>
  /** The id that each draft's message will have: once its chat has that message, the draft is done with. */
  draftIds: Record<string, string>
  attachments: Record<string, Attachment[]>
  cwdOverrides: Record<string, string>
  modelOverrides: Record<string, string>
}

export interface AppState extends IdentityState {
  settings: SettingsView | null
  connection: ConnectionState | null
  /** Rises whenever the results of requests made before must be dropped. */
  backendEpoch: number
  /** `backendKey` of the settings under which the companions were read. */
  backendIdentity: string | null
  /** Attachments being read; while there are any, nothing is sent. */
  attachmentReads: number
  notice: string | { done: string } | null
  /** By `workKey`: what goes on, and what has ended and still stands on a screen or in a notice. */
  longWork: Record<string, ShownWork>
  updateReady: UpdateReady | null
  channelService: ChannelServiceStatus | null
  looks: Looks | null
  settingsOpen: boolean
  settingsTab: string
  newAgentOpen: boolean
  newAgentStart: 'choose' | 'companion'
  agentSettingsOpen: boolean
  /** The settings gave way to a chat: they keep what was typed, and are as they were when they open again. */
  settingsAside: boolean
  newAgentAside: boolean
  /** How often the person has called for a chat from outside the page. What lies over it then gives way. */
  chatCalls: number
}

/** Where the window begins with each companion. */
export const NEWLY_SELECTED = {
  chatPreferences: {},
  chatPreferencesLoaded: false,
  chatPreferencesScope: null,
  chatPreferencesRevision: 0,
  chatPreferencesError: null,
  view: 'presence',
  memory: null,
  conversations: [],
  conversationsLoaded: false,
  historyVolumes: [],
  historyVolumesError: null,
  focus: null,
  archivedChat: null,
  activeId: null,
  pendingFirstMessage: null,
} satisfies Partial<IdentityState>

/** Where a change of account or connection begins anew. */
export const CLEARED: IdentityState = {
  ...NEWLY_SELECTED,
  agents: [],
  agentsLoaded: false,
  agentId: null,
  models: [],
  providers: null,
  chats: {},
  chatCommands: {},
  unread: {},
  finished: null,
  agentSettingsAside: [],
  drafts: {},
  draftIds: {},
  attachments: {},
  cwdOverrides: {},
  modelOverrides: {},
}

export const DEFAULTS: AppState = {
  ...CLEARED,
  settings: null,
  connection: null,
  backendEpoch: 0,
  backendIdentity: null,
  attachmentReads: 0,
  notice: null,
  longWork: {},
  updateReady: null,
  channelService: null,
  looks: null,
  settingsOpen: false,
  settingsTab: 'connection',
  newAgentOpen: false,
  newAgentStart: 'choose',
  agentSettingsOpen: false,
  settingsAside: false,
  newAgentAside: false,
  chatCalls: 0,
}
