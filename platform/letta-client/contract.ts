// Everything that the application sees of this library, apart from its functions (index.ts).
import type { ClientOptions, WebSocket } from 'ws'

// ---------------------------------------------------------------- sockets

/** `WebSocket` of the package `ws`, or a subclass of it. Frames are heard through `addEventListener` alone. */
export type SocketClass = new (url: string, options?: ClientOptions) => WebSocket

// ---------------------------------------------------------------- records

export type ReasoningEffort = 'none' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh'

export interface ModelSettings {
  reasoning?: { reasoning_effort?: string | null } | null
  [field: string]: unknown
}

/** An agent as its backend keeps it; fields that only backups read come along unnamed. */
export interface AgentRecord {
  id: string
  name?: string | null
  description?: string | null
  /** A model's handle. */
  model?: string | null
  model_settings?: ModelSettings | null
  llm_config?: { handle?: string | null; context_window?: number | null; [field: string]: unknown } | null
  context_window_limit?: number | null
  /** The stored instructions: "" when emptied, null when there are none of its own. */
  system?: string | null
  /** "role:subagent" marks a helper agent. */
  tags?: string[] | null
  /** The main chat's active messages, in order. */
  message_ids?: string[] | null
  [field: string]: unknown
}

export interface ConversationRecord {
  id: string
  agent_id?: string | null
  /** The title. */
  summary?: string | null
  archived?: boolean | null
  created_at?: string | null
  updated_at?: string | null
  last_message_at?: string | null
  model?: string | null
  model_settings?: ModelSettings | null
  context_window_limit?: number | null
  tags?: string[] | null
  description?: string | null
  in_context_message_ids?: string[] | null
  hidden?: boolean | null
  [field: string]: unknown
}

/** One message record, the same in listings, streams and search. Which fields it has depends on `message_type`. */
export interface MessageRecord {
  id?: string
  /** "user_message", "assistant_message", "reasoning_message", "tool_call_message", "tool_return_message", … */
  message_type: string
  date?: string
  created_at?: string
  role?: string
  /** The id that the sender gave the message. */
  otid?: string | null
  content?: string | MessagePart[] | null
  reasoning?: string | null
  tool_call?: ToolCallRecord | null
  tool_calls?: ToolCallRecord[] | null
  tool_call_id?: string | null
  tool_return?: unknown
  status?: string | null
  approvals?: ApprovalRecord[] | null
  summary?: string | null
  compaction_stats?: Record<string, unknown> | null
  event_type?: string | null
  context_tokens?: number | null
  prompt_tokens?: number | null
  completion_tokens?: number | null
  [field: string]: unknown
}

export type MessagePart = { type: string; text?: string; [field: string]: unknown }

export interface ToolCallRecord {
  name?: string | null
  tool_call_id?: string | null
  /** JSON text, or the record itself. */
  arguments?: string | Record<string, unknown> | null
  [field: string]: unknown
}

export interface ApprovalRecord {
  type?: string
  tool_call_id?: string
  approve?: boolean
  reason?: string | null
  tool_return?: unknown
  status?: string
  [field: string]: unknown
}

// ---------------------------------------------------------------- the agent client

export interface RemoteClientOptions {
  /** A runtime of this computer, or a person's own server. */
  backend: 'remote'
  /** The runtime's WebSocket address. */
  url: string
  authToken?: string
  WebSocket?: SocketClass
}

export interface CloudClientOptions {
  backend: 'cloud'
  apiKey: string
  /** The service's address, when it isn't the usual one. */
  baseUrl?: string
  WebSocket?: SocketClass
  /** Makes every HTTP request in place of the library's own. */
  fetch?: typeof globalThis.fetch
}

export type AgentClientOptions = RemoteClientOptions | CloudClientOptions

/** Making a client connects nothing: its first operation does, and so does the next one after a lost socket. */
export interface AgentClient {
  agents: {
    list(query?: AgentListQuery): Promise<AgentRecord[]>
    retrieve(agentId: string): Promise<AgentRecord>
    update(agentId: string, fields: AgentUpdate): Promise<AgentRecord>
    delete(agentId: string): Promise<void>
  }
  /** Gives the new agent's id. Fails with "Timed out waiting for …" while a slow creation may still succeed. */
  createAgent(fields: NewAgent): Promise<string>
  conversations: {
    create(agentId: string, fields?: NewConversation): Promise<ConversationRecord>
    list(query: ConversationListQuery): Promise<ConversationRecord[]>
    retrieve(conversationId: string): Promise<ConversationRecord>
    update(conversationId: string, fields: ConversationUpdate): Promise<ConversationRecord>
    fork(conversationId: string): Promise<ConversationRecord>
    listMessages(conversationId: string, query: MessageListQuery): Promise<MessagePage>
  }
  /** Opens a session on a conversation, or on an agent's main chat. Returns at once and never fails. */
  resumeSession(conversationOrAgentId: string, options?: SessionOptions): Session
  /** Asks a model one question in a conversation made for it, which stays until it is archived. Returns at once. */
  query(options: QueryOptions): Query
  /** Completes when everything is closed. */
  close(): Promise<void>
}

/** The client of an account also knows its computers and repositories. */
export interface CloudAgentClient extends AgentClient {
  computers: Computers & {
    /** Gives the connection id under which the device is reached now. */
    resolve(deviceId: string): Promise<string>
  }
  repositories: Repositories
}

export interface AgentListQuery {
  limit?: number
  /** The last agent id of the page before. */
  after?: string
}

export interface AgentUpdate {
  name?: string
  description?: string
  model?: string
  modelSettings?: ModelSettings
  system?: string
  contextWindowLimit?: number
}

export interface NewAgent {
  name: string
  model?: string
  memory?: { label: string; value: string; description?: string }[]
  /** Absent: the backend's own default instructions. */
  systemPrompt?: string
  description?: string
  tags?: string[]
  memfs?: boolean
  baseTools?: string[]
  tools?: string[]
  skills?: string[]
  skillSources?: string[]
}

export interface NewConversation {
  summary?: string
  model?: string
  /** Instructions in place of the agent's own. */
  system?: string
  /** In no list. */
  hidden?: boolean
}

export interface ConversationListQuery {
  agentId: string
  limit?: number
  order?: 'asc' | 'desc'
  after?: string
  /** Absent: active ones only. */
  archiveStatus?: 'all' | 'archived'
}

export interface ConversationUpdate {
  summary?: string
  archived?: boolean
  /** null clears the chat's own limit. */
  contextWindowLimit?: number | null
}

export interface MessageListQuery {
  limit?: number
  order?: 'asc' | 'desc'
  before?: string
  after?: string
}

export interface MessagePage {
  messages: MessageRecord[]
  /** Absent when the backend doesn't say. */
  hasMore?: boolean
}

// ---------------------------------------------------------------- sessions

/** "unrestricted" is never a session's own mode: the runtime is switched to it, and asks where it always asks. */
export type PermissionMode = 'standard' | 'acceptEdits' | 'unrestricted' | 'strict'

export interface SessionOptions {
  /** The working folder of the runtime's tools. */
  cwd?: string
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
  /** Runs, or watches, on this computer of the account. */
  computer?: { connectionId: string }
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
  execute(toolCallId: string, args?: Record<string, unknown>, signal?: AbortSignal): Promise<ClientToolResult>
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
  send(content: MessageContent, options: { otid: string }): Promise<void>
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

export type MessageContent =
  | string
  | ({ type: 'text'; text: string } | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } })[]

export type LoopStatus =
  | 'SENDING_API_REQUEST'
  | 'WAITING_FOR_API_RESPONSE'
  | 'PROCESSING_API_RESPONSE'
  | 'RETRYING_API_REQUEST'
  | 'WAITING_ON_APPROVAL'
  | 'EXECUTING_CLIENT_SIDE_TOOL'
  | 'EXECUTING_COMMAND'
  | 'WAITING_ON_INPUT'

export type StreamMessage =
  /** A piece of the reply, or of the thinking before it. */
  | { type: 'assistant' | 'reasoning'; text: string; id?: string; otid?: string }
  /** Comes again with the whole input when that grew. */
  | { type: 'tool_call'; toolCallId: string; toolName: string; toolInput: Record<string, unknown> }
  | { type: 'tool_result'; toolCallId: string; content: string; isError: boolean }
  /** "WAITING_ON_INPUT": the turn is over. Newer runtimes may name others. */
  | { type: 'loop_status'; status: LoopStatus | (string & {}) }
  /** A record without a type of its own here: usage, compaction, summary, the user's message. */
  | { type: 'stream_event'; event: MessageRecord }
  /** Everything of this turn comes afresh. */
  | { type: 'retry'; attempt: number; maxAttempts: number }
  /** A successful "result" may still follow. */
  | { type: 'error'; message: string; errorDetail?: string }
  | { type: 'result'; success: boolean; error?: string; errorDetail?: string; runIds: string[] }

// ---------------------------------------------------------------- one-shot query

export interface QueryOptions {
  prompt: string
  /** A model's handle. */
  model?: string
  systemPrompt: string
  /** The conversation's title. */
  name: string
  parentAgentId: string
  /** What the answer must be: it isn't asked for again when it is something else. */
  outputSchema: Record<string, unknown>
}

/** No tool is offered to the model, and none that it calls all the same is allowed. */
export interface Query {
  stream: AsyncIterable<QueryMessage>
  /** Undefined until the conversation is made. */
  conversationId(): string | undefined
  interrupt(): Promise<void>
  close(): Promise<void>
}

export type QueryMessage =
  | Exclude<StreamMessage, { type: 'result' }>
  | { type: 'result'; success: boolean; structuredOutput?: unknown; error?: string; errorCode?: string }

// ---------------------------------------------------------------- transcript

/** Builds a transcript's rows. A changed row is a new object, an unchanged one stays the very same. */
export interface TranscriptAccumulator {
  /** Takes the next streamed message. */
  apply(message: StreamMessage): void
  /** Starts afresh from a page of message records, newest first. */
  load(newestFirst: readonly MessageRecord[]): void
  /** The rows in reading order. */
  rows(): readonly TranscriptRow[]
  reset(): void
}

export type TranscriptRow = TextRow | ToolCallRow

export interface TextRow {
  kind: 'user' | 'assistant' | 'reasoning'
  /** The same for the same message, streamed or listed. */
  key: string
  text: string
  /** On the user's own messages. */
  otid?: string
  /** The id of the message record it came from. */
  uuid?: string
}

export interface ToolCallRow {
  kind: 'tool_call'
  key: string
  toolCallId: string
  /** "?" for a result whose call is not at hand. */
  toolName: string
  toolInput: Record<string, unknown>
  /** "complete" once it ended. */
  status: 'running' | 'complete'
  result?: { content: string; isError: boolean }
}

// ---------------------------------------------------------------- the app-server client

export interface AppServerOptions {
  url: string
  authToken?: string
  WebSocket?: SocketClass
}

/** A frame of the control protocol, parsed. */
export type Frame = { type: string; request_id?: string; [field: string]: unknown }

export interface RuntimeScope {
  agent_id: string
  /** "default" for the agent's main chat. */
  conversation_id: string
}

export interface ServerInfo {
  protocol_version: number
  letta_code_version: string
  backend?: 'local' | 'api'
}

/** One open socket to a runtime, for one question at a time or many side by side. */
export interface AppServerClient {
  /** Hears every incoming frame; gives the operation that ends it. */
  onMessage(listener: (frame: Frame) => void): () => void
  /** Told when the socket closes; gives the operation that ends it. */
  onDisconnect(listener: () => void): () => void
  /** An id that is unique on this client. */
  nextRequestId(requestType: string): string
  /** Sends a frame and completes with the first incoming one that `accept` takes. */
  request<T extends Frame = Frame>(
    frame: Frame,
    accept: (frame: Frame) => boolean,
    options?: { timeoutMs?: number },
  ): Promise<T>
  /** Sends a frame without waiting. */
  send(frame: Frame): void
  /** Has the chat's state pushed; those frames reach the listeners before this completes. */
  sync(
    runtime: RuntimeScope,
    options: { recover_approvals: false; resume_interrupted_turn: false; timeoutMs?: number },
  ): Promise<Frame>
  serverInfo(): Promise<ServerInfo>
  close(): Promise<void>
}

// ---------------------------------------------------------------- the service's REST interface

export interface RestClientOptions {
  apiKey: string
  baseUrl?: string
  /** How often a request that may pass is repeated; 2 when absent. */
  maxRetries?: number
  timeoutMs?: number
  fetch?: typeof globalThis.fetch
}

export interface RestClient {
  /** Any call of the interface; gives the JSON that it answers. */
  request<T = unknown>(method: string, path: string, call?: RestCall): Promise<T>
  environments: Computers
  repositories: Repositories
}

/** What is given here holds for this call alone. */
export interface RestCall {
  query?: Record<string, string | number | boolean | undefined>
  /** A record, sent as JSON, or a form. */
  body?: unknown
  signal?: AbortSignal
  timeoutMs?: number
  maxRetries?: number
}

/** The account's computers. */
export interface Computers {
  /** A page at a time; `after` is the last record's id. */
  list(query?: { limit?: number; onlineOnly?: boolean; after?: string }): Promise<ComputerPage>
  retrieve(deviceId: string): Promise<ComputerRecord>
}

export interface ComputerPage {
  connections: ComputerRecord[]
  hasNextPage?: boolean
}

export interface ComputerRecord {
  /** Also the cursor of the next page. */
  id: string
  deviceId: string
  name?: string
  connectionName?: string
  status?: string
  connectionId?: string | null
  lastSeenAt?: number | null
  connectedAt?: number | null
  metadata?: { workingDirectory?: string; lettaCodeVersion?: string; [field: string]: unknown } | null
  [field: string]: unknown
}

export interface Repositories {
  list(query?: { limit?: number; offset?: number }): Promise<RepositoryPage>
  create(name: string): Promise<Repository>
  listFiles(repositoryId: string, query?: { depth?: number }): Promise<RepositoryFile[]>
  readFile(repositoryId: string, path: string): Promise<string>
  /** Fails with status 409 when there is such a file. */
  createFile(repositoryId: string, path: string, content: string): Promise<void>
  replaceFile(repositoryId: string, path: string, content: string): Promise<void>
  deleteFile(repositoryId: string, path: string): Promise<void>
  /** Those that an agent can use, its primary memory among them. */
  listOfAgent(agentId: string): Promise<AttachedRepository[]>
  attach(agentId: string, repositoryId: string, permissions?: 'read' | 'read_write'): Promise<void>
}

export interface Repository {
  id: string
  name: string
}

export interface RepositoryPage {
  repositories: Repository[]
  hasNextPage: boolean
}

export interface RepositoryFile {
  path: string
  type: string
}

export interface AttachedRepository extends Repository {
  isPrimary: boolean
  permissions: 'read' | 'read_write'
}

// ---------------------------------------------------------------- tool servers

/** A program that speaks over its standard streams, or a server on the web. */
export type ToolServerConfig =
  | { name: string; transport: 'stdio'; command: string; args: string[]; env?: Record<string, string> }
  | { name: string; transport: 'http' | 'sse'; url: string; headers?: Record<string, string> }

export interface ToolServerOptions {
  /** As what the application presents itself. */
  client: { name: string; version: string }
  /** A cancelled connect closes what it opened before it fails. */
  signal?: AbortSignal
}

export interface ToolServer {
  name?: string
  /** As they were listed when the connection was opened. */
  tools: ToolServerTool[]
  /** Has no time limit of its own. */
  callTool(name: string, args: Record<string, unknown>, options?: { signal?: AbortSignal }): Promise<ToolServerResult>
  close(): Promise<void>
}

export interface ToolServerTool {
  name: string
  title?: string
  description?: string
  /** JSON Schema of the arguments. */
  inputSchema: Record<string, unknown>
}

export interface ToolServerResult {
  /** Text, images and whatever else the protocol knows. */
  content: { type: string; [field: string]: unknown }[]
  isError?: boolean
}

export interface ToolServerSignIn {
  agentId: string
  storageNamespace: string
  /** Keeps all state of the sign-in. */
  storage: {
    get(key: string): Promise<string | null>
    set(key: string, value: string): Promise<void>
    delete(key: string): Promise<void>
  }
  serverName: string
  serverUrl: string
  /** The only way to the browser. */
  openBrowser(address: string): Promise<void>
  signal?: AbortSignal
}

export interface ToolServerTokens {
  access_token: string
  client_id: string
  refresh_token?: string
  client_secret?: string
  /** Seconds. */
  expires_in?: number
}
