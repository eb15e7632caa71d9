import type { PermissionMode } from '../../letta-runtime/protocol/frames.ts'
import type { LoopState } from '../../letta-runtime/protocol/pushed-frames.ts'
import type { InputContent } from '../../letta-runtime/protocol/requests.ts'
import type { SocketClass } from './app-server.ts'
import type { MessageRecord, ReasoningEffort } from './records.ts'

export type { LoopState as LoopStatus, PermissionMode }

export interface SessionOptions {
  /** The working folder of the runtime's tools. */
  cwd?: string
  /** The runtime alone is ever "unrestricted": it is switched to that, and asks where it always asks. */
  permissionMode?: Exclude<PermissionMode, 'unrestricted'>
  /** A model's handle or `id`; absent: unchanged. */
  model?: string
  reasoningEffort?: ReasoningEffort
  /** Tools that run here, in the application. */
  tools?: ClientTool[]
  /** Names of the tools that may be used: none at all when empty, no limit when absent. */
  allowedTools?: string[]
  /** Asked for every tool that needs permission. Without it they are denied, or left to others by an observer. */
  canUseTool?: PermissionCallback
  /**
   * Runs, or watches, on this computer of the account. `permissionMode` is for all that this application has begun there,
   * in any chat; a computer that doesn't know applications leaves everything as it was.
   */
  computer?: { connectionId: string; permissionMode?: PermissionMode }
  /** A socket of the session's own, in place of the client's. */
  WebSocket?: SocketClass
}

/** A tool that runs in the application while the session is open, if need be long after the turn. */
export interface ClientTool {
  /** At most 64 of A-Z, a-z, 0-9, "_" and "-". */
  name: string
  label: string
  description: string
  /** JSON Schema of the arguments. */
  parameters: Record<string, unknown>
  /**
   * False: no call changes a file of this computer, whatever its arguments say. True: a program does that may change any,
   * and nobody knows which. "if told": it only reads, and at most saves what it read to a file that a call names.
   */
  changesFiles?: boolean | 'if told'
  /** In which it may look for a relative path, as far as known. */
  folders?: string[]
  /** Nobody is asked about its calls. */
  needsNoPermission?: boolean
  /**
   * What a call leaves behind, so that a companion that goes in circles doesn't do the same again and again: an "entry", a
   * "text" that may be wanted again after others, a "removal" of the entry whose `id` it is given, a "question" that is open
   * until the call ends, or "nothing" more than the same call before it. Absent: nobody knows.
   */
  leaves?: 'entry' | 'text' | 'removal' | 'question' | 'nothing'
  /** `knownCalls`: the earlier ones that the model had before it, with their whole results, when it made this one. */
  execute(
    toolCallId: string,
    args?: Record<string, unknown>,
    signal?: AbortSignal,
    knownCalls?: string[],
  ): Promise<ClientToolResult>
}

export interface ClientToolResult {
  content: ({ type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string })[]
  isError?: boolean
}

/** May take hours. A promise that never settles, or one of undefined, leaves the request to somebody else. */
export type PermissionCallback = (
  toolName: string,
  input: Record<string, unknown>,
  context: PermissionContext,
) => Promise<PermissionAnswer | undefined>

export interface PermissionContext {
  requestId: string
  toolCallId?: string
  suggestions: PermissionSuggestion[]
  /** What the person is asked about, where the tool's name and the input wouldn't tell them. */
  title?: string
  /** Where a path among the arguments really leads, when that is another place than the one it names. */
  leadsTo?: string[]
  /** Fires once the runtime waits no more: somebody answered, or what the person has allowed since covers the call. */
  settled: AbortSignal
}

export interface PermissionSuggestion {
  id: string
  text: string
}

export type PermissionAnswer =
  /** `updatedPermissions`: ids of the chosen suggestions. */
  | { behavior: 'allow'; updatedInput?: Record<string, unknown>; updatedPermissions?: string[] }
  /** `interrupt`: the turn is to end as well. */
  | { behavior: 'deny'; message: string; interrupt?: boolean }

export interface SendOptions {
  otid: string
  /** Nobody is there to give permissions: what the turn has for the person may go to their phone without one. */
  unasked?: boolean
  /** What is said unasked may be left without a word; otherwise that is a failure. */
  optional?: boolean
}

export interface Session {
  /** Completes when a message can be sent; fails when the socket closes first. */
  ready(): Promise<void>
  /** The runtime's own record for this chat, within 5 s. */
  deviceStatus(): Promise<DeviceStatus>
  /** Hears every device status from now on; gives the operation that ends it. */
  onDeviceStatus(listener: (status: DeviceStatus) => void): () => void
  /** Has approvals that an earlier session left open asked again, through the permission callback, within 5 s. */
  recoverPendingApprovals(): Promise<ApprovalRecovery>
  /** Changes the mode of the chat's runtime, also while a reply streams. */
  setPermissionMode(mode: PermissionMode): Promise<void>
  /**
   * Completes once the runtime took the message, and is never repeated by the library. Only a failure that
   * `neverLeft` confirms proves that nothing was sent.
   */
  send(content: MessageContent, options: SendOptions): Promise<void>
  /** The messages of the turn in order; ends after "result", or without one when the socket closes. */
  stream(): AsyncIterableIterator<StreamMessage>
  /** Asks the runtime to stop; may stay unanswered. */
  abort(): Promise<void>
  /** Ends the stream, subscriptions, running tools and callbacks. */
  close(): Promise<void>
}

export interface DeviceStatus {
  current_connection_id?: string | null
  [field: string]: unknown
}

export interface ApprovalRecovery {
  /** Something was open and has been asked again. */
  recovered: boolean
  /** The runtime cannot do this. */
  unsupported: boolean
  pendingApproval?: { requestId: string; toolName: string; toolCallId?: string }
  detail?: string
}

export type MessageContent = InputContent

export type StreamMessage =
  /** A piece of the reply, or of the thinking before it. */
  | { type: 'assistant' | 'reasoning'; text: string; id?: string; otid?: string }
  /** Comes again with the whole input when that grew. */
  | { type: 'tool_call'; toolCallId: string; toolName: string; toolInput: Record<string, unknown> }
  | { type: 'tool_result'; toolCallId: string; content: string; isError: boolean }
  /** "WAITING_ON_INPUT": the turn is over. Newer runtimes may name others. */
  | { type: 'loop_status'; status: LoopState | (string & {}) }
  /** A record without a type of its own here: usage, compaction, summary, the user's message. */
  | { type: 'stream_event'; event: MessageRecord }
  /** Everything of this turn comes afresh. */
  | { type: 'retry'; attempt: number; maxAttempts: number; activity?: string }
  /** A successful "result" may still follow. */
  | { type: 'error'; message: string; errorDetail?: string }
  | { type: 'result'; success: boolean; error?: string; errorDetail?: string; runIds: string[] }
