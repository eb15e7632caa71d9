// Reads a companion, its chats and their messages from whichever backend the connection uses, as they are stored there.
import type { ConversationRecord, MessageRecord } from '#letta-client'
import { mainChatAgent, mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { Live } from '../../live/live.ts'
import type { CloudAccess } from '../../providers/cloud-api.ts'
import { cloudRestClient } from '../cloud/cloud-rest.ts'
import { someAhead } from '../some-ahead.ts'
import { BackupSourceError, backupSourceFailure, CLOUD_PAGE_DEADLINE_MS, cloudDeadline } from '../source-error.ts'
import { COMPONENT_IDENTITY } from '../store/chat-chunks.ts'
import { fieldsOf } from '../values.ts'
import { CONVERSATION_PAGE, everyConversation } from './every-conversation.ts'
import { sanitizeBackupState } from './sanitize-state.ts'

export interface BackupConversation {
  id: string
  title: string
  archived: boolean
  main?: boolean
  createdAt?: string | null
  updatedAt?: string | null
  /** What the companion has in mind in this chat, where the backend says so. */
  context?: Record<string, unknown>
}

/**
 * hasMore is absent where the backend gave no clear answer, which a reader must not take for the
 * end. identity comes only with pages read over REST.
 */
export interface BackupMessagePage {
  messages: MessageRecord[]
  hasMore?: boolean
  identity?: typeof COMPONENT_IDENTITY | undefined
}

export interface MessageQuery {
  limit: number
  order: 'asc' | 'desc'
  /** At most one of the two. */
  after?: string
  before?: string
}

export interface ReadLimits {
  /** On Ruror Oviva, in place of the deadline for a page. */
  signal?: AbortSignal
  /** On Ruror Oviva, beside that deadline. */
  stop?: AbortSignal
  /** For a main chat elsewhere. */
  timeoutMs?: number
}

/** What a field that a later backend adds may hold isn't known, so only these are kept. */
const AGENT_FIELDS = [
  ...['id', 'name', 'description', 'system', 'agent_type', 'created_at', 'updated_at', 'llm_config'],
  ...['embedding_config', 'model', 'model_settings', 'compaction_settings', 'context_window_limit', 'message_ids'],
  ...['memory', 'blocks', 'tools', 'tool_rules', 'tags', 'enable_sleeptime', 'multi_agent_group', 'response_format'],
]
const CONTEXT_FIELDS = [
  'in_context_message_ids',
  'summary',
  'description',
  'model',
  'model_settings',
  'context_window_limit',
]

/**
 * The client and the backend are looked up at each read rather than kept, so a change of
 * connection is noticed. Messages take one of three ways: REST for the Cloud, the client for a
 * named chat, and a control request for a main chat elsewhere.
 */
export class BackupSources {
  readonly #live: Live
  readonly #cloudAccess: CloudAccess

  constructor(live: Live, cloudAccess: CloudAccess) {
    this.#live = live
    this.#cloudAccess = cloudAccess
  }

  async backupAgent(agentId: string) {
    const agent = await (await this.#client()).agents.retrieve(agentId)
    return sanitizeBackupState(fieldsOf(agent, AGENT_FIELDS)) as Record<string, unknown> & { id: string; name?: string }
  }

  /**
   * The main chat is described from the companion's own record; no conversation is retrieved for
   * it. Its id comes from mainChatId, and backupMessages gets the companion back from it with
   * mainChatAgent.
   */
  async backupMainConversation(agentId: string): Promise<BackupConversation> {
    const agent = await (await this.#client()).agents.retrieve(agentId)
    const chat = { id: mainChatId(agentId), title: 'Main chat', archived: false, main: true }
    // Without a list of ids the context is left out, since it isn't known; an empty list is an
    // answer and is kept.
    if (!Array.isArray(agent.message_ids)) return chat
    const settings = fieldsOf(agent, ['model_settings', 'compaction_settings'])
    // source records where the ids came from; chats with a record of their own say
    // conversation.retrieve instead.
    const context = { in_context_message_ids: agent.message_ids, ...settings, source: 'agent.message_ids' }
    return { ...chat, context: sanitizeBackupState(context) }
  }

  /** Newest first. */
  async backupConversationPage(
    agentId: string,
    { limit = CONVERSATION_PAGE, archived, after }: { limit?: number; archived?: boolean; after?: string | undefined },
  ): Promise<ConversationRecord[]> {
    // The limit is held between 1 and 100, so 0 asks for 1 and 500 for 100. backupConversations
    // leaves it at the full 100, because everyConversation takes a shorter page for the last.
    return (await this.#client()).conversations.list({
      agentId,
      limit: Math.min(CONVERSATION_PAGE, Math.max(1, limit)),
      order: 'desc',
      ...(archived && { archiveStatus: 'archived' }),
      ...(after !== undefined && { after }),
    })
  }

  async backupConversationRecord(conversationId: string): Promise<BackupConversation> {
    const record = await (await this.#client()).conversations.retrieve(conversationId)
    const textOrNull = (value: unknown) => (typeof value === 'string' ? value : null)
    const context = { ...fieldsOf(record, CONTEXT_FIELDS), source: 'conversation.retrieve' }
    // The || lets a summary of nothing but spaces fall back to Untitled chat too, which ?? would
    // not. Context follows the rule of the main chat: no list of ids, no context.
    return {
      id: record.id,
      title: record.summary?.trim() || 'Untitled chat',
      archived: record.archived === true,
      createdAt: textOrNull(record.created_at),
      updatedAt: textOrNull(record.updated_at),
      ...(Array.isArray(record.in_context_message_ids) && { context: sanitizeBackupState(context) }),
    }
  }

  /** The main chat, every active chat, every archived one. */
  async backupConversations(agentId: string): Promise<BackupConversation[]> {
    const chats = [await this.backupMainConversation(agentId)]
    const listing = (archived: boolean) =>
      everyConversation(after => this.backupConversationPage(agentId, { archived, after }))
    const listed = await Promise.all([listing(false), listing(true)]).catch(error => {
      throw backupSourceFailure(error, { operation: 'conversations.list' })
    })
    // The two listings run side by side, so a chat archived in between can turn up in both; the
    // set keeps it once.
    const ids = [...new Set(listed.flat().map(chat => chat.id))]
    // An account allows only so many requests a second.
    const atOnce = this.#isCloud() ? 1 : 8
    // Of the listings only the ids are used: backupConversationRecord retrieves each chat by
    // itself and builds the entry from that.
    for await (const chat of someAhead(ids, atOnce, id => this.backupConversationRecord(id))) chats.push(chat)
    return chats
  }

  /** One page of a chat. Fails in the backend's own words. */
  async backupMessages(chatId: string, query: MessageQuery, read: ReadLimits = {}): Promise<BackupMessagePage> {
    const client = await this.#client()
    const agentId = mainChatAgent(chatId)
    if (this.#isCloud()) {
      const deadline = read.signal ?? cloudDeadline(CLOUD_PAGE_DEADLINE_MS, read.stop).signal
      // A main chat goes by the name default together with the companion's id; a named chat goes
      // by its own id and no companion.
      return this.cloudBackupMessages(agentId === null ? chatId : 'default', query, agentId ?? undefined, deadline)
    }
    if (agentId === null) {
      const page = await client.conversations.listMessages(chatId, query)
      return pageOf(page?.messages, page?.hasMore, 'named')
    }
    const request = { conversation_id: 'default', query: { agent_id: agentId, ...query } }
    // Read oldest first, 3 messages give hasMore true and only the empty page after them gives
    // false, so a reader needs one more request to find the end.
    const { messages, has_more } = await this.#live.control.request(
      'conversation_messages_list',
      request,
      read.timeoutMs,
    )
    // Some runtimes tell only of older messages, whichever way is read.
    return pageOf(messages, query.order === 'asc' ? (messages as unknown[])?.length > 0 : has_more, 'main')
  }

  /** The service doesn't say whether more follow: only an empty page is the last. */
  async cloudBackupMessages(conversationId: string, query: MessageQuery, agentId?: string, signal?: AbortSignal) {
    // Can be called directly, so it checks the backend itself instead of relying on
    // backupMessages.
    if (!this.#isCloud()) throw new Error('Cloud history capture requires the Cloud connection.')
    const rest = await cloudRestClient(this.#cloudAccess)
    if (!rest) throw new Error('Cloud credentials are unavailable for history capture.')
    // Encoding keeps an id with a slash within one segment of the path. Without a signal from the
    // caller the page still gets the usual deadline.
    const body = await rest.request<unknown[]>(
      'GET',
      `/v1/conversations/${encodeURIComponent(conversationId)}/messages`,
      {
        query: { ...query, agent_id: agentId },
        ...(signal ? { signal } : cloudDeadline(CLOUD_PAGE_DEADLINE_MS)),
      },
    )
    const page = pageOf(body, body?.length > 0, agentId === undefined ? 'named' : 'main')
    return { ...page, identity: COMPONENT_IDENTITY } satisfies BackupMessagePage
  }

  #client() {
    return this.#live.connection.ensureClient()
  }

  #isCloud(): boolean {
    return this.#live.settings.getConnectionConfig().backend === 'cloud'
  }
}

function pageOf(messages: unknown, hasMore: unknown, chat: 'main' | 'named'): BackupMessagePage {
  // An answer without a list must fail, for an empty page in its place would look like the end of
  // the chat and cut the history short.
  if (!Array.isArray(messages)) throw new BackupSourceError({ operation: 'messages.list', chat }, 'invalid_response')
  return { messages, ...(typeof hasMore === 'boolean' && { hasMore }) }
}
