import type { PictureType } from '../../ground/files/picture-type.ts'
import type { RefusalReason } from '../refusal.ts'
import type { ReasoningEffort } from './agents.ts'

/** In characters. */
export const MAX_TITLE = 200
export const MAX_MESSAGE = 100_000

export interface ConversationSummary {
  /** The backend's id, or `main:<agentId>` for a companion's main chat. */
  id: string
  agentId: string
  title: string
  /** Milliseconds since the epoch; 0 when unknown. */
  updatedAt: number
  model: string | null
  effort: ReasoningEffort | null
  cwd: string | null
  contextWindowLimit?: number | null
  /** Present on a read-only volume of an older chat's history. */
  history?: HistoryVolume
  main?: true
  archived?: true
  /** The channel whose bot answers in this chat. */
  channel?: string
}

export interface HistoryVolume {
  of: string
  part: number
  firstAt: string | null
  lastAt: string | null
}

interface TextRow {
  key: string
  text: string
  /** The client's id of the message: copies of a row that share it are one row. */
  otid?: string
  date?: string
}

export interface UserRow extends TextRow {
  kind: 'user'
  /** Sent by the application itself, not by the person. */
  source?: 'controller'
}

export interface SpokenRow extends TextRow {
  kind: 'assistant' | 'reasoning'
}

export interface ToolRow {
  kind: 'tool_call'
  key: string
  toolCallId: string
  toolName: string
  toolInput: unknown
  status: string
  result?: { content: string; isError: boolean }
  date?: string
}

export interface CompactionRow {
  kind: 'compaction'
  key: string
  summary: string
  date?: string
}

export type ChatRow = UserRow | SpokenRow | ToolRow | CompactionRow

/** A tool call or a question that waits for the person. */
export interface ApprovalRequest {
  requestId: string
  toolCallId: string | null
  /** "AskUserQuestion" for a question. */
  toolName: string
  /**
   * Where `toolName` and the input wouldn't tell what is asked about. A connector's tool is "Работа: send mail", whose
   * `toolName` has plain letters alone, and not always all of them; a message to somebody is "Message Channel: Ana".
   */
  title?: string | undefined
  input: Record<string, unknown>
  suggestions: { id: string; text: string }[]
  /** Where a path in the input really leads, when links take it to another place than the one it names. */
  leadsTo?: string[]
}

/** A connector whose tools a reply goes without. */
export interface MissingTools {
  connector: string
  reason: string
}

export interface TurnUsage {
  contextTokens: number | null
  contextWindow: number | null
  promptTokens: number
  completionTokens: number
}

export interface HistoryPage {
  /** Oldest first. */
  rows: ChatRow[]
  nextBefore: string | null
  /** Message id to the keys of the rows that it gave. */
  messageKeys: Record<string, string[]>
  hasMore: boolean
  running: boolean
  activity: string | null
  activityPhase?: ActivityPhase | undefined
  approvals: ApprovalRequest[]
  usage: TurnUsage | null
}

/** The reply for a message that provably never left. */
export interface NotSubmittedReply {
  kind: 'not-submitted'
  clientMessageId: string
  conversationId: string | null
  error: string
  reason?: RefusalReason
}

export type Attachment =
  | { kind: 'image'; name: string; mediaType: PictureType; data: string }
  | { kind: 'pdf'; name: string; data: string }
  | { kind: 'text'; name: string; text: string }

export interface HelperStep {
  kind: 'tool' | 'text' | 'thought'
  id: string
  name: string
  detail: string
  at: number
  failed?: boolean
}

/** A subagent that a companion sent off beside its reply. */
export interface ChatHelper {
  id: string
  type: string
  description: string
  prompt: string
  status: string
  model: string | null
  background: boolean
  startedAt: number
  durationMs: number | null
  toolCalls: number
  totalTokens: number | null
  error: string | null
  conversationId: string | null
  steps: HelperStep[]
  updatedAt: number
}

export type ActivityPhase =
  'starting' | 'thinking' | 'writing' | 'tool' | 'approval' | 'question' | 'stopping' | 'retry' | 'held' | 'moving'
