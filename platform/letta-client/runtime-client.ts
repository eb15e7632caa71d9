/*
 * Carries out the client's calls as commands over a `Line` to the runtime and takes the records
 * out of the replies. Agents, conversations and ordinary sessions share one line; a session that
 * brings its own `WebSocket` gets a separate one. Names are translated on the way, from
 * `modelSettings` here to `model_settings` there.
 */
import type {
  AgentClient,
  AgentRecord,
  ConversationRecord,
  Frame,
  MessageRecord,
  NewAgent,
  Query,
  QueryOptions,
  RemoteClientOptions,
  SessionOptions,
} from './contract.ts'
import { Line } from './line.ts'
import { ask } from './query.ts'
import { AgentSession } from './session.ts'

/** Keeps agents and conversations on a runtime: that of this computer, or a person's own server. */
export class RuntimeClient implements AgentClient {
  readonly #options: RemoteClientOptions
  readonly #line: Line

  constructor(options: RemoteClientOptions) {
    this.#options = options
    this.#line = new Line(() => options, options.toolsFor)
  }

  readonly agents: AgentClient['agents'] = {
    list: async (query = {}) => {
      const { agents } = await this.#line.ask('agent_list', { query })
      return agents as AgentRecord[]
    },
    retrieve: async agent_id => agentOf(await this.#line.ask('agent_retrieve', { agent_id })),
    // The two renamed settings are taken out first, so that the rest can be passed on without
    // their old names.
    update: async (agent_id, { modelSettings, contextWindowLimit, ...fields }) => {
      const body = { ...fields, model_settings: modelSettings, context_window_limit: contextWindowLimit }
      return agentOf(await this.#line.ask('agent_update', { agent_id, body }))
    },
    delete: async agent_id => {
      await this.#line.ask('agent_delete', { agent_id })
    },
  }

  async createAgent({ name, model, memory, systemPrompt, description, tags }: NewAgent): Promise<string> {
    const body = { name, model, memory, system: systemPrompt, description, tags }
    return agentOf(await this.#line.ask('agent_create', { body })).id
  }

  readonly conversations: AgentClient['conversations'] = {
    // `agent_id` stands after the spread, so nothing in `fields` can replace it.
    create: async (agent_id, fields = {}) =>
      conversationOf(await this.#line.ask('conversation_create', { body: { ...fields, agent_id } })),
    list: async ({ agentId, archiveStatus, limit, order, after }) => {
      const query = { agent_id: agentId, archive_status: archiveStatus, limit, order, after }
      const { conversations } = await this.#line.ask('conversation_list', { query })
      return conversations as ConversationRecord[]
    },
    retrieve: async conversation_id =>
      conversationOf(await this.#line.ask('conversation_retrieve', { conversation_id })),
    // Just these three fields are passed on; a new one has to be added here and in `body`.
    update: async (conversation_id, { summary, archived, contextWindowLimit }) => {
      const body = { summary, archived, context_window_limit: contextWindowLimit }
      return conversationOf(await this.#line.ask('conversation_update', { conversation_id, body }))
    },
    fork: async conversation_id =>
      conversationOf(await this.#line.ask('conversation_fork', { conversation_id, body: {} })),
    // Without other wishes this gives up to 100 messages in `desc` order.
    listMessages: async (conversation_id, { limit = 100, order = 'desc', before, after }) => {
      const query = { limit, order, before, after }
      const page = await this.#line.ask('conversation_messages_list', { conversation_id, query })
      const messages = page.messages as MessageRecord[]
      // If the runtime doesn't say whether there is more, `hasMore` is left out, so a caller can
      // tell "unknown" from "no".
      return typeof page.has_more === 'boolean' ? { messages, hasMore: page.has_more } : { messages }
    },
  }

  resumeSession(id: string, options: SessionOptions = {}) {
    if (!options.WebSocket) return new AgentSession(this.#line, id, options)
    // The options are this client's, with the socket replaced, so the session reaches the same
    // runtime.
    const line = new Line(() => ({ ...this.#options, WebSocket: options.WebSocket }))
    // The last argument gives the session the means to close its own line. `close` below acts on
    // the shared line alone, and a session on the shared line gets no such function.
    return new AgentSession(line, id, options, () => line.close())
  }

  query(options: QueryOptions): Query {
    // `ask` comes back to this client for `conversations.create` and `resumeSession`. It names no
    // `WebSocket`, so a query runs on the shared line.
    return ask(this, options)
  }

  close(options?: { mayReturn?: boolean }): Promise<void> {
    return this.#line.close(options)
  }
}

/**
 * The cast checks nothing at run time: a reply without `agent` gives undefined here, and
 * `createAgent` would then throw on reading `id`.
 */
const agentOf = (reply: Frame) => reply.agent as AgentRecord
const conversationOf = (reply: Frame) => reply.conversation as ConversationRecord
