// The records of what holds a chat: a reply that runs here, or a message that was handed to another place.
import type {
  AgentClient,
  PermissionAnswer,
  PermissionCallback,
  Session,
  StreamMessage,
  TranscriptAccumulator,
  TranscriptRow,
} from '#letta-client'
import type { ActivityPhase, ApprovalRequest, ChatRow } from '../../bridge/records/chat.ts'
import type { ApprovalDecision } from '../../bridge/requests/chat.ts'
import type { OwnedServer } from '../runtime/owned-server.ts'
import type { CloudLink } from './cloud-link.ts'

/** Calls off what waits on a `Clock`. */
export type Timer = () => void

/** A tool call or a question that waits for the person, and the way back to whoever asked. */
export interface PendingApproval {
  request: ApprovalRequest
  answer(answer: PermissionAnswer): void
}

/** A transcript that grows before the person's eyes, wherever it is written. */
export interface LiveTranscript {
  /** `main:<agentId>` for a main chat. */
  conversationId: string
  accumulator: TranscriptAccumulator
  /** The row that the window has last been sent under each key. */
  sent: Map<string, TranscriptRow>
  /** Keys of rows that were shown before a retry replaced them. */
  retired: string[]
  /** By request id. */
  approvals: Map<string, PendingApproval>
  /** Changed through `setActivity` alone. */
  activity: string | null
  activityPhase?: ActivityPhase | undefined
  flushTimer: Timer | null
  /** For a reply to a message that the person didn't write. */
  markRows?(rows: ChatRow[]): ChatRow[]
}

/** One reply in progress. `chat/` makes it and runs it; whoever else must end it does so through its operations. */
export interface Turn extends LiveTranscript {
  session: Session
  /** Stop was asked for, or the connection ended the turn: its end carries no error. */
  stopped: boolean
  finished: boolean
  sessionClosed: boolean
  closeTimer: Timer | null
  /** Tools of this application that run now. */
  pendingTools: number
  /** When this record was made, in milliseconds. */
  startedAt: number
  /** The send's acceptance is uncertain. */
  submissionUnknown: boolean

  /** The client of the place that runs the turn; absent when this application's own connection does. */
  executionClient?: AgentClient
  /** The listener connection that runs the turn. */
  executionConnectionId?: string
  /** The last checks before the message is sent, given the connection that the session reports. */
  validateExecutionSource(reportedConnectionId?: string): Promise<void>
  desktopAcceptance?: DesktopAcceptance
  /** The turn may go on at another runtime: it can be neither stopped nor answered here, and is never finished here. */
  handoffBlocked: boolean
  executionObserver: Timer | null
  /** The agent asked to be moved to another computer. */
  nativeTeleportPending: boolean

  setActivity(activity: string | null, phase?: ActivityPhase): void
  /** Ends the turn once, and tells the window; the error is a sentence for the person. */
  finish(error?: string): void
  /** Lets go of a held turn without a word: it may go on at another runtime. */
  detach(): void
  /** Ends a held turn when its whole answer stands in the chat. Never fails. */
  endIfAnswered(): Promise<void>
  /** Ends a held turn when nothing runs in its chat any more, and tells the person what became of the message. */
  release(): Promise<void>
  /** Closes the session, once. */
  closeSession(): void
}

/** Under what a reply of this computer was accepted, on a connection to Ruror Oviva. */
export interface DesktopAcceptance {
  /** The connection's revision. */
  account: string
  agentId: string
  link: CloudLink
  server: OwnedServer
  generation: number
  connectionId: string
}

/** A message that was handed to the chat's current place on Ruror Oviva, and is watched from here. */
export interface DestinationTurn {
  /** The connection's revision when the send began. */
  account: string
  controller: AbortController
  activity: string
  observer: Timer | null
  /** Whether the message arrived is uncertain: the chat stays held until it was seen idle for long enough. */
  acceptanceUnknown: boolean
  /** The person has stopped it. */
  stopped: boolean
  /** Ends an uncertain send when nothing runs in its chat, and tells the person what became of the message. */
  release(): Promise<void>
}

/** The place whose replies are watched: where a chat has moved to, or this application's runtime. */
export interface WatchedPlace {
  conversationId: string
  /** Null: this application's own runtime. */
  connectionId: string | null
  /** The connection's revision when the watch began. */
  account: string
  /** Whether the chat's next reply there is one that this application began, and shows by itself. */
  isOurs(): boolean
  /** Whether the reply there answers somebody on Telegram or Discord. */
  isForChannel(): boolean
  requestStop(): void
  /** Ends the watch: the place was asked to stop, and doesn't say that it has. */
  abandonUnconfirmedStop(): void
}

/** Shows replies that weren't begun here. `chat/` makes it; whoever hears the place feeds it and lets it go. */
export interface DestinationWatch extends LiveTranscript, Pick<WatchedPlace, 'connectionId' | 'account'> {
  /** A reply of the destination is being shown. */
  running: boolean
  take(message: StreamMessage): void
  ask: PermissionCallback
  beginTurn(): void
  /** For a window that was told of an end that wasn't this reply's. */
  showAgain(): void
  /** Fails when nothing runs there. */
  stop(): void
  /** `denial` answers what still waits for the person; `error` ends a reply that still runs. */
  release(denial: string, error?: string): void
}

/** A command that runs in a chat and may have to ask the person. */
export interface CommandRunHandle {
  answer(requestId: string, decision: ApprovalDecision): void
  /** The requests that still wait. */
  pending(): ApprovalRequest[]
}

/** Watches the helpers of a chat whose turns run at another place. */
export interface RemoteHelperObserver {
  /** The connection that runs the chat. */
  owner: string
  /** Under which intention it was begun (`helperObservationIntent`). */
  intent: string
  retired: boolean
  close(): void
}
