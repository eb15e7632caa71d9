/*
 * Agents, conversations, computers and repositories are reached by HTTP requests through one
 * shared HttpInterface, while every session gets a WebSocket line of its own. Updates and
 * conversation listings rename camelCase options to the snake_case keys that are sent. A session's
 * line stays in a shared set until the session hangs up, so that closing the client also closes
 * whatever is still in the set.
 */
import type {
  AgentClient,
  AgentRecord,
  CloudAgentClient,
  CloudClientOptions,
  ConversationRecord,
  MessageRecord,
  NewAgent,
  Query,
  QueryOptions,
  Session,
  SessionOptions,
} from './contract.ts'
import { LettaError } from './errors.ts'
import { Line } from './line.ts'
import { ask } from './query.ts'
import { repositoriesOver } from './repositories.ts'
import { baseAddress, HttpInterface } from './rest-client.ts'
import { AgentSession } from './session.ts'

/**
 * Encoding keeps an id within one path segment: "a/b" gives /v1/agents/a%2Fb and can't reach
 * another route.
 */
const agentPath = (id: string) => `/v1/agents/${encodeURIComponent(id)}`
const conversationPath = (id: string) => `/v1/conversations/${encodeURIComponent(id)}`

/** Keeps agents and conversations with the service, and opens sessions on the account's computers. */
export class CloudClient implements CloudAgentClient {
  readonly #options: CloudClientOptions
  readonly #http: HttpInterface
  readonly #lines = new Set<Line>()

  constructor(options: CloudClientOptions) {
    this.#options = options
    this.#http = new HttpInterface(options)
  }

  readonly agents: AgentClient['agents'] = {
    list: (query = {}) => this.#http.request<AgentRecord[]>('GET', '/v1/agents', { query: { ...query } }),
    retrieve: id => this.#http.request<AgentRecord>('GET', agentPath(id)),
    update: (id, { modelSettings, contextWindowLimit, ...fields }) => {
      const body = { ...fields, model_settings: modelSettings, context_window_limit: contextWindowLimit }
      return this.#http.request<AgentRecord>('PATCH', agentPath(id), { body })
    },
    delete: id => this.#http.request<void>('DELETE', agentPath(id)),
  }

  async createAgent(fields: NewAgent): Promise<string> {
    return (await this.#http.request<AgentRecord>('POST', '/v1/agents', { body: fields })).id
  }

  readonly conversations: AgentClient['conversations'] = {
    // agent_id follows the spread, so the argument wins over a field of the same name.
    create: (agent_id, fields = {}) =>
      this.#http.request<ConversationRecord>('POST', '/v1/conversations', { body: { ...fields, agent_id } }),
    list: ({ agentId, archiveStatus, ...page }) => {
      const query = { ...page, agent_id: agentId, archive_status: archiveStatus }
      return this.#http.request<ConversationRecord[]>('GET', '/v1/conversations', { query })
    },
    retrieve: id => this.#http.request<ConversationRecord>('GET', conversationPath(id)),
    update: (id, { contextWindowLimit, ...fields }) => {
      // null has to pass through unchanged, because it clears the chat's own limit, while
      // undefined means that the caller didn't mention it. A default put in here would blur the
      // two.
      const body = { ...fields, context_window_limit: contextWindowLimit }
      return this.#http.request<ConversationRecord>('PATCH', conversationPath(id), { body })
    },
    fork: id => this.#http.request<ConversationRecord>('POST', `${conversationPath(id)}/fork`, { body: {} }),
    listMessages: async (id, query) => ({
      messages: await this.#http.request<MessageRecord[]>('GET', `${conversationPath(id)}/messages`, {
        query: { ...query },
      }),
    }),
  }

  readonly computers: CloudAgentClient['computers'] = {
    list: query => this.#http.environments.list(query),
    retrieve: deviceId => this.#http.environments.retrieve(deviceId),
    resolve: async deviceId => {
      // Looked up at every call, since the id belongs to the device's present connection. A device
      // without one counts as offline.
      const { connectionId } = await this.#http.environments.retrieve(deviceId)
      if (!connectionId) throw new LettaError('Remote environment is offline')
      return connectionId
    },
  }

  /** Whoever keeps files there repeats a failed call by rules of their own. */
  readonly repositories = repositoriesOver({
    // maxRetries follows the spread, so a caller's value can't bring back repeats that would
    // multiply with its own.
    request: (method, path, call) => this.#http.request(method, path, { ...call, maxRetries: 0 }),
  })

  resumeSession(id: string, options: SessionOptions = {}): Session {
    const { apiKey, baseUrl, clientId, WebSocket } = this.#options
    const place = options.computer ? `${encodeURIComponent(options.computer.connectionId)}/session` : 'session'
    const line = new Line(() => ({
      url: `${baseAddress(baseUrl).replace(/^http/, 'ws')}/v1/environments/${place}`,
      authToken: apiKey,
      WebSocket: options.WebSocket ?? WebSocket,
    }))
    this.#lines.add(line)
    // The session ends its line through this function, which also takes it out of the set;
    // otherwise a long-lived client would gather the lines of finished sessions.
    const hangUp = () => {
      this.#lines.delete(line)
      return line.close()
    }
    // Without a clientId this argument is undefined, even if the computer's options name a
    // permission mode.
    const client = clientId ? { id: clientId, permission_mode: options.computer?.permissionMode } : undefined
    return new AgentSession(line, id, options, hangUp, client)
  }

  query(options: QueryOptions): Query {
    return ask(this, options)
  }

  /**
   * Closes the lines side by side and rejects as soon as one of them fails to close.
   */
  async close(): Promise<void> {
    await Promise.all([...this.#lines].map(line => line.close()))
  }
}
