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
  /** As the server last listed them. */
  readonly tools: ToolServerTool[]
  /** Asks for them again. */
  refreshTools(signal?: AbortSignal): Promise<void>
  /** Has no time limit of its own. */
  callTool(name: string, args: Record<string, unknown>, options?: { signal?: AbortSignal }): Promise<ToolServerResult>
  /** True once it is known that no call can reach it any more, as when its program has ended. */
  isLost?(): boolean
  close(): Promise<void>
}

export interface ToolServerTool {
  name: string
  title?: string
  description?: string
  /** JSON Schema of the arguments. */
  inputSchema: Record<string, unknown>
  /** `idempotentHint`: the same call again changes nothing more. */
  annotations?: { readOnlyHint?: boolean; idempotentHint?: boolean }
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
