/*
 * Maps the calls of a `Store` to requests to the account's service and keeps on this computer only
 * what a runtime needs at hand: clones of memories, secrets and reports of its runs. Requests go
 * through `#call`, and those about a single chat first through `#chat`, which adds the agent's id.
 * Memories are opened on first use and kept per agent, and their changes are passed on to the
 * watches. `close` has to come last, as it ends the watches and waits for reports and memory work.
 */
import { randomUUID } from 'node:crypto'
import { readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type AccountAccess, type CallOptions, callService } from './account-service.ts'
import { AgentSecrets } from './agent-secrets.ts'
import { CloudMemory } from './cloud-memory.ts'
import { GitMemory, isRepository } from './memory/git-memory.ts'
import { MemoryWatch } from './memory/memory-watch.ts'
import { messageRecords } from './message-records.ts'
import { asSaid, searchedText } from './message-search.ts'
import { type Activity, RunReports } from './run-reports.ts'
import type {
  Agent,
  AgentUpdate,
  Chat,
  Compaction,
  CompiledPrompt,
  Conversation,
  ConversationFields,
  ConversationQuery,
  MessagePage,
  MessageQuery,
  NewAgent,
  SearchHit,
  Store,
  StoredMessage,
} from './store.ts'

/** The most that the service gives at once. */
const MOST_HITS = 100

export interface CloudStoreOptions extends AccountAccess {
  /** `.letta`, for the clones of memories and for secrets. */
  home: string
  /** Under which this runtime is known to its clients; the account's service names it as the one that runs a chat. */
  connection: { id: string; deviceId: string; name: string }
  /** How long fetched memory counts as fresh. */
  memoryFreshForMs?: number
  /**
   * Told of failures in background work, which has no caller to throw to. `console.warn` takes its
   * place when it isn't given.
   */
  warn?: (message: string) => void
}

/** Agents, chats and messages lie in the account; this runtime runs their turns. */
export function openCloudStore(options: CloudStoreOptions): Store {
  return new CloudStore(options)
}

class CloudStore implements Store {
  readonly backend = 'api'
  readonly #options: CloudStoreOptions
  readonly #secrets: AgentSecrets
  readonly #reports: RunReports
  /**
   * One for each agent, so that all users of a memory share its clone and what is known of its
   * freshness.
   */
  readonly #memories = new Map<string, CloudMemory>()
  /**
   * Shared by all memories: one that is opened later still reaches the watches made before it, and
   * the other way round.
   */
  readonly #watches = new Set<MemoryWatch>()

  constructor(options: CloudStoreOptions) {
    this.#options = options
    this.#secrets = new AgentSecrets(options.home)
    this.#reports = new RunReports(options, options.connection)
  }

  listAgents(query: { limit?: number; after?: string } = {}): Promise<Agent[]> {
    return this.#call('GET /v1/agents', { query })
  }

  createAgent({ system, ...agent }: NewAgent): Promise<Agent> {
    // A new agent's `system` travels as `systemPrompt`, whereas `updateAgent` sends its fields
    // under their own names.
    return this.#call('POST /v1/agents', { body: { ...agent, systemPrompt: system, memfs: true } })
  }

  retrieveAgent(agentId: string): Promise<Agent> {
    return this.#call(`GET /v1/agents/${encodeURIComponent(agentId)}`)
  }

  updateAgent(agentId: string, body: AgentUpdate): Promise<Agent> {
    return this.#call(`PATCH /v1/agents/${encodeURIComponent(agentId)}`, { body })
  }

  /**
   * The service comes first: if it refuses, this throws and everything local stays. After that the
   * agent is gone, so a folder that can't be removed only causes a warning. The watches let go of
   * the folder before it is deleted.
   */
  async deleteAgent(agentId: string): Promise<void> {
    await this.#call(`DELETE /v1/agents/${encodeURIComponent(agentId)}`)
    await this.#secrets.forget(agentId)
    for (const watch of this.#watches) watch.remove(agentId)
    this.#memories.delete(agentId)
    // What was fetched of its memory and of what is attached to it.
    const fetched = dirname(this.#memoryFolder(agentId))
    await rm(fetched, { recursive: true, force: true, maxRetries: 3 }).catch(this.#warn)
  }

  listConversations(agent_id: string, query: ConversationQuery = {}): Promise<Conversation[]> {
    return this.#call('GET /v1/conversations', { query: { agent_id, ...query } })
  }

  createConversation(agent_id: string, fields: ConversationFields = {}): Promise<Conversation> {
    return this.#call('POST /v1/conversations', { body: { agent_id, ...fields } })
  }

  retrieveConversation(chat: Chat): Promise<Conversation> {
    return this.#chat(chat, 'GET', '')
  }

  updateConversation(chat: Chat, update: ConversationFields): Promise<Conversation> {
    return this.#chat(chat, 'PATCH', '', { body: update })
  }

  forkConversation(chat: Chat): Promise<Conversation> {
    return this.#chat(chat, 'POST', '/fork', { body: {} })
  }

  listMessages(chat: Chat, { limit, order, before, after }: MessageQuery): Promise<MessagePage> {
    return this.#chat(chat, 'GET', '/messages/page', { query: { limit, order, before, after } })
  }

  async appendMessages(chat: Chat, messages: StoredMessage[]): Promise<void> {
    // Nothing is written into a chat that somebody else turned out to run.
    await this.#reports.settled(chat)
    // A person's message is still with its sender, who has to know soon; and an empty answer is no loss.
    const patient = messages.some(({ role, content }) => role !== 'user' && content.length > 0)
    // Repeating is allowed because the messages bring their own ids, by which the service can tell
    // a second delivery. A lone user message isn't patient, nor is an assistant message with empty
    // content; an assistant message that has content makes the whole call patient.
    await this.#chat(chat, 'POST', '/messages', { body: { messages }, repeatable: true, patient })
  }

  async activeMessages(chat: Chat, room?: number): Promise<StoredMessage[]> {
    return (await this.#chat<{ messages: StoredMessage[] }>(chat, 'GET', '/context', { query: { room } })).messages
  }

  /**
   * Fetches a part only when the consumer has used up the one before, so stopping early saves the
   * remaining requests. `next` is the id at which the following part starts, and null ends the
   * loop. The message asked for is itself included.
   */
  async *messagesFrom(chat: Chat, messageId: string): AsyncGenerator<StoredMessage> {
    type Part = { messages: StoredMessage[]; next: string | null }
    for (let from: string | null = messageId; from !== null; ) {
      const part: Part = await this.#chat<Part>(chat, 'GET', '/messages/whole', { query: { from } })
      yield* part.messages
      from = part.next
    }
  }

  /**
   * Builds the summary as a user message and returns that same object, so its id and time are set
   * here and not by the service. `hasStrangers` enters the metadata only when it is true.
   */
  async compact(
    chat: Chat,
    { summary, firstKeptId, alsoKept = [], stats, hasStrangers }: Compaction,
  ): Promise<StoredMessage> {
    const message: StoredMessage = {
      id: this.newMessageId(),
      role: 'user',
      content: summary,
      timestamp: Date.now(),
      metadata: { compaction: { summary, stats, ...(hasStrangers && { hasStrangers }) } },
    }
    await this.#chat(chat, 'POST', '/compact', {
      body: { message, first_kept_id: firstKeptId, also_kept_ids: alsoKept },
    })
    return message
  }

  async searchMessages(
    agentId: string,
    text: string,
    limit: number,
    conversationId?: string,
    withDays = false,
  ): Promise<SearchHit[]> {
    // The service searches all conversations alike, and what tools were given and gave back as well.
    const query = { query: text, limit: MOST_HITS, with_days: withDays }
    const path = `GET /v1/agents/${encodeURIComponent(agentId)}/messages/search` as const
    const hits = await this.#call<SearchHit[]>(path, { query })
    // Without a `conversationId` each hit is compared with its own chat, so all pass.
    const wanted = hits.filter(hit => (conversationId ?? hit.conversation_id) === hit.conversation_id)
    // Cut to `limit` only after filtering. If the service were asked for just 5, hits from other
    // chats or ones without searchable text could use up the places, and good ones further down
    // would be missed.
    return wanted.map(asSaid).filter(searchedText).slice(0, limit)
  }

  /**
   * An arrow function, like the others kept in fields here, so that it can be handed on without
   * losing `this`.
   */
  newMessageId = (): string => `message-${randomUUID()}`

  /** All records of a message share its id. */
  recordId = (messageId: string): string => messageId

  /**
   * The inner name is the imported function, not this field, so it doesn't call itself.
   */
  messageRecords = (message: StoredMessage) => messageRecords(message, this.recordId)

  async readSystemPrompt(chat: Chat): Promise<CompiledPrompt | null> {
    return (await this.#chat<{ prompt: CompiledPrompt | null }>(chat, 'GET', '/system-prompt')).prompt
  }

  async saveSystemPrompt(chat: Chat, { content, ...compiled }: CompiledPrompt): Promise<void> {
    // `content` is sent beside the other fields; `readSystemPrompt` gets them back as one object.
    await this.#chat(chat, 'PUT', '/system-prompt', { body: { content, compiled } })
  }

  /**
   * Nothing is awaited between looking and storing, so two callers at once can't open the same
   * clone twice. A malformed id throws before anything is stored.
   */
  memory(agentId: string): CloudMemory {
    let memory = this.#memories.get(agentId)
    if (!memory) {
      memory = this.#openMemory(agentId)
      this.#memories.set(agentId, memory)
    }
    return memory
  }

  watchMemory(listener: (agentId: string, paths: string[]) => void): () => void {
    const watch = new MemoryWatch((agentId, paths) => {
      // The listener hears of the change first; then the memory is exchanged with the account,
      // provided that it was opened through `memory`. A failed exchange only warns.
      listener(agentId, paths)
      // The application and the agent's own commands commit in the folder, too.
      this.#memories.get(agentId)?.synchronise().catch(this.#warn)
    })
    this.#watches.add(watch)
    const addAll = async () => {
      for (const agentId of await readdir(join(this.#options.home, 'agents'))) {
        const folder = this.#memoryFolder(agentId)
        // Asked anew for each folder, since the caller may have ended the watch while the folders
        // were being gone through in the background.
        if (this.#watches.has(watch) && (await isRepository(folder))) await watch.add(agentId, folder)
      }
    }
    // Before the first clone there is no folder.
    addAll().catch(() => {})
    return () => {
      this.#watches.delete(watch)
      watch.close()
    }
  }

  /**
   * Secrets are read and changed through `AgentSecrets` alone; none of these three calls the
   * service here.
   */
  secretNames = (agentId: string) => this.#secrets.names(agentId)
  secretValues = (agentId: string) => this.#secrets.values(agentId)
  applySecrets = (agentId: string, set: Record<string, string>, unset: string[]) =>
    this.#secrets.apply(agentId, set, unset)

  reportActivity(chat: Required<Chat>, activity: Activity): Promise<void> {
    return this.#reports.report(chat, activity)
  }

  async isBusyElsewhere({ agent_id, conversation_id }: Required<Chat>): Promise<boolean> {
    type Status = { state: string; active_harness: { connection_id: string } | null }
    const path = `/v1/agents/${encodeURIComponent(agent_id)}/runtime-status`
    const query = { conversation_ids: conversation_id }
    const { statuses } = await this.#call<{ statuses: Status[] }>(`GET ${path}`, { query })
    const harness = statuses[0]?.active_harness
    // True only if a harness is named, it isn't this runtime's own connection and its state isn't
    // `IDLE`. One chat is asked about, so only the first status counts; if there is none, the chat
    // counts as not busy.
    return Boolean(harness) && harness!.connection_id !== this.#options.connection.id && statuses[0]!.state !== 'IDLE'
  }

  /**
   * Watches end first, so that a late change in a folder doesn't set off another exchange while
   * the reports and memories finish.
   */
  async close(): Promise<void> {
    for (const watch of this.#watches) watch.close()
    this.#watches.clear()
    await this.#reports.close()
    await Promise.all([...this.#memories.values()].map(memory => memory.idle()))
  }

  #call<T>(route: string, options?: CallOptions): Promise<T> {
    return callService<T>(this.#options, route, options)
  }

  /** The main chat is told apart by its agent; that stands in the query or in the body, as the other fields do. */
  #chat<T>({ agent_id, conversation_id }: Chat, method: string, path: string, options: CallOptions = {}): Promise<T> {
    // What remains in `rest`, such as `repeatable` and `patient`, passes through untouched.
    const { query, body, ...rest } = options
    const route = `${method} /v1/conversations/${encodeURIComponent(conversation_id)}${path}`
    // Reading `/context` of chat `default` of `agent-1` becomes `GET
    // /v1/conversations/default/context` with `agent_id=agent-1` in the query. An empty body still
    // counts as a body, so a fork carries the id there. The id is spread last and wins over one
    // among the fields.
    if (body === undefined) return this.#call(route, { ...rest, query: { ...query, agent_id } })
    return this.#call(route, { ...rest, query, body: { ...body, agent_id } })
  }

  #openMemory(agentId: string): CloudMemory {
    const folder = this.#memoryFolder(agentId)
    const changed = (paths: string[]) => {
      for (const watch of this.#watches) watch.note(agentId, paths)
    }
    const local = new GitMemory({
      agentId,
      folder,
      reviews: join(this.#options.home, 'memory-reviews', agentId),
      authorName: async () => (await this.retrieveAgent(agentId)).name,
      remote: true,
      changed,
    })
    // Not awaited, as `memory` has to answer at once; a failure is only warned of.
    local.mend().catch(this.#warn)
    return new CloudMemory(local, {
      agentId,
      access: this.#options,
      freshForMs: this.#options.memoryFreshForMs ?? 2_000,
      // Watches made before the clone existed found no folder to follow, so they get it now.
      cloned: async () => {
        for (const watch of this.#watches) await watch.add(agentId, folder)
      },
      // An empty list tells the watches that the exchange has caught up although no file is named.
      caughtUp: () => changed([]),
      warn: this.#warn,
    })
  }

  #memoryFolder(agentId: string): string {
    // Only letters, digits, `_` and `-` may follow `agent-`. An id like `agent-1/../..` would
    // otherwise lead out of `agents`, and `deleteAgent` removes the parent of this folder with all
    // it holds.
    if (!/^agent-[\w-]+$/.test(agentId)) throw new Error(`Agent ${agentId} not found`)
    return join(this.#options.home, 'agents', agentId, 'memory')
  }

  /**
   * Handed to `catch` as it stands, so it has to keep `this`. An `Error` becomes its name and
   * message, without the stack.
   */
  #warn = (message: unknown) => (this.#options.warn ?? console.warn)(String(message))
}
