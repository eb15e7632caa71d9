// How a recovery reaches Ruror Oviva: with the credential of the moment of its preview, and never twice for one thing.
import { createAgentClient, createRestClient, type NewAgent, type RestClient } from '#letta-client'
import { cloudGitEnvironment, cloudGitUrl } from '../../backup/cloud/cloud-git.ts'
import { fetchUntil } from '../../system/fetch-until.ts'
import { passingWork } from '../passing-work.ts'
import { RemoteRepository } from './remote-repository.ts'

export const ONE_ATTEMPT = 'Cloud recovery allocation cannot be retried'

export interface CloudConnection {
  baseUrl: string
  token: string
  connectionIdentity: string
  /** Fails when the account, the connection or the backup folder is no longer the one of the preview. */
  assertConnection?(): unknown
}

export const isCloudAgentId = (id: unknown): id is string =>
  typeof id === 'string' && /^agent-[A-Za-z0-9-]+$/.test(id) && !id.startsWith('agent-local-')

export const agentAddress = (agentId: string) => `/v1/agents/${encodeURIComponent(agentId)}`

/** A quit waits a little for a request that changes something, so that what it made is known and fenced. */
const fetchUntilQuit: typeof fetch = (address, init) => {
  const quit = init?.method === 'GET' ? passingWork.signal : passingWork.lastCall
  return fetchUntil(quit)(address, init)
}

export class CloudService {
  readonly rest: RestClient
  readonly connectionIdentity: string
  readonly #connection: CloudConnection
  #hasAskedForAgent = false

  constructor(connection: CloudConnection) {
    const { baseUrl, token, connectionIdentity } = connection
    if (!token || !connectionIdentity) throw new Error('Cloud recovery requires a captured connection')
    // Refuses an address that holds a credential, before anything is sent there.
    cloudGitUrl({ baseUrl, agentId: 'agent', name: '', isPrimary: true })
    this.#connection = connection
    this.connectionIdentity = connectionIdentity
    this.rest = createRestClient({ apiKey: token, baseUrl, maxRetries: 0, timeoutMs: 30_000, fetch: fetchUntilQuit })
  }

  /** Whether the creation request has left. */
  get hasAskedForAgent(): boolean {
    return this.#hasAskedForAgent
  }

  async assertConnection(): Promise<void> {
    passingWork.signal.throwIfAborted()
    await this.#connection.assertConnection?.()
  }

  /** Exactly one request gets through, whatever the client library would send. */
  createAgent(fields: NewAgent): Promise<string> {
    const { baseUrl, token: apiKey } = this.#connection
    const once: typeof fetch = async (address, init) => {
      if (this.#hasAskedForAgent) throw new Error(ONE_ATTEMPT)
      this.#hasAskedForAgent = true
      const { body, status, headers } = await fetchUntilQuit(address, init)
      const marked = new Headers(headers)
      marked.set('x-should-retry', 'false')
      return new Response(body, { status, headers: marked })
    }
    return createAgentClient({ backend: 'cloud', apiKey, baseUrl, fetch: once }).createAgent(fields)
  }

  /** The companion's memory, or the repository of that name that is attached to it. */
  repository(agentId: string, name: string | null, temporary: string): RemoteRepository {
    const { baseUrl, token } = this.#connection
    const url = cloudGitUrl({ baseUrl, agentId, name: name ?? '', isPrimary: name === null })
    return new RemoteRepository(url, cloudGitEnvironment(url, token), temporary)
  }
}
