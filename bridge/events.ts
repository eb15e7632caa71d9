// Everything that the main process tells the window unasked, told apart by `type`.

import type { AgentSummary, Looks } from './records/agents.ts'
import type {
  ActivityPhase,
  ApprovalRequest,
  ChatHelper,
  ChatRow,
  ConversationSummary,
  MissingTools,
  TurnUsage,
} from './records/chat.ts'
import type { ChannelServiceStatus, ComputerStatus, ConnectionState, UpdateReady } from './records/connection.ts'
import type { ExecutionView, MoveState } from './records/execution.ts'
import type { RecoveryProgress } from './records/recovery.ts'
import type { SettingsView } from './records/settings.ts'

interface ChatEvents {
  'turn.started': { missingTools?: MissingTools[] }
  'turn.rows': { rows: ChatRow[] }
  'turn.rows.removed': { keys: string[] }
  'turn.activity': { activity: string | null; phase?: ActivityPhase; detail?: string }
  'turn.usage': { usage: TurnUsage }
  /** Tools of a finished reply that still run. */
  'turn.background': { tools: number }
  'turn.detached': object
  /** `stopped`: the person ended it, or the connection did. It may have an error all the same. */
  'turn.finished': {
    error?: string
    stopped?: true
    /** The line was lost before its end: where it runs, it may have gone on well. */
    mayGoOn?: true
    /** Of a failure: the person hasn't begun it, and what they have written meanwhile doesn't wait for a better end. */
    unasked?: true
    /** Nothing to read here: somebody on Telegram or Discord has the answer, or the companion had nothing to say. */
    noNews?: true
  }
  'approval.requested': { request: ApprovalRequest }
  'approval.resolved': { requestId: string }
  'helpers.changed': { helpers: ChatHelper[] }
}

/** An event about one chat. */
export type ChatEvent = {
  [Type in keyof ChatEvents]: { type: Type; conversationId: string } & ChatEvents[Type]
}[keyof ChatEvents]

export interface SignInState {
  providerId: string
  url: string | null
  code: string | null
  prompt: string | null
  lines: string[]
}

export interface ImageSetupState {
  step: 'install' | 'login'
  /** It is "waiting" for the person. */
  phase: 'working' | 'waiting' | 'done' | 'error'
  /** Of a download whose size is known, from 0 to 1. */
  progress: number | null
  /** The official sign-in page, and the code to type there. */
  url: string | null
  code: string | null
  message: string
}

export type AppEvent =
  | ChatEvent
  | { type: 'connection'; state: ConnectionState }
  | { type: 'settings.updated'; settings: SettingsView }
  /** Something that the person did reached less far than they think. */
  | { type: 'notice'; text: string }
  | { type: 'menu'; command: 'new-chat' | 'settings' }
  | { type: 'open.chat'; conversationId: string; agentId: string }
  | ({ type: 'update.ready' } & UpdateReady)
  | { type: 'agent.updated'; agent: AgentSummary }
  | { type: 'looks.changed'; looks: Looks }
  | { type: 'conversation.updated'; conversation: ConversationSummary }
  | { type: 'conversation.execution'; state: ExecutionView }
  | { type: 'conversation.move'; state: MoveState }
  | { type: 'computer.status'; status: ComputerStatus }
  | { type: 'channels.service'; status: ChannelServiceStatus }
  | { type: 'connector.signedIn'; connectorId: string }
  | { type: 'memory.updated'; paths: string[] }
  | { type: 'history.progress'; done: number; total: number }
  | { type: 'backup.progress'; agentId: string; done: number; total: number; what: string }
  | ({ type: 'recovery.progress' } & RecoveryProgress)
  | { type: 'signin.update'; sessionId: string; state: SignInState }
  | { type: 'signin.finished'; sessionId: string; ok: boolean; error?: string }
  | { type: 'imagesetup.update'; sessionId: string; state: ImageSetupState }
  | { type: 'imagesetup.finished'; sessionId: string; ok: boolean; error?: string }
