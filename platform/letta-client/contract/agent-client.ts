import type { SocketClass } from './app-server.ts'
import type { Query, QueryOptions } from './query.ts'
import type { AgentRecord, ConversationRecord, MessageRecord, ModelSettings } from './records.ts'
import type { Computers, Repositories } from './service.ts'
import type { ClientTool, Session, SessionOptions } from './session.ts'

export interface RemoteClientOptions {
  /** A runtime of this computer, or a person's own server. */
  backend: 'remote'
  /** The runtime's WebSocket address. */
  url: string
  authToken?: string
  clientKey?: string
  WebSocket?: SocketClass
  /**
   * Gives the tools for what runs in a chat without a session of this client: replies that a schedule or a command began,
   * and helpers that have outlived their session. The line is then kept open.
   */
  toolsFor?: ToolsFor
}

/** The conversation is "default" for the agent's main chat. `isUnattended`: nobody is there to ask again. */
export type ToolsFor = (agentId: string, conversationId: string, isUnattended: boolean) => Promise<ClientTool[]>

export interface CloudClientOptions {
  backend: 'cloud'
  apiKey: string
  /** The service's address; absent: LETTA_BASE_URL of the environment. */
  baseUrl?: string
  /** By it a computer of the account knows all sessions of this application, also after its next start. */
  clientId?: string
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
  /**
   * Completes when everything is closed. `mayReturn`: the server is only lost, and tools that still work for it report when
   * it is back.
   */
  close(options?: { mayReturn?: boolean }): Promise<void>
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
  tags?: string[]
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
