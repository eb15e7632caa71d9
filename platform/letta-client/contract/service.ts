export interface RestClientOptions {
  apiKey: string
  /** The service's address; absent: LETTA_BASE_URL of the environment. */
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
  /** The answer's bytes are given as they came: for one that is too large to be parsed on the spot. */
  unparsed?: boolean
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
