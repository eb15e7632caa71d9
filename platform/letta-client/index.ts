// The library with which the main process opens sessions on a runtime and calls the service's REST interface.
// All types, documented a line each, stand in contract/.

import { CloudClient } from './cloud-client.ts'
import { Connection } from './connection.ts'
import type {
  AgentClient,
  AgentClientOptions,
  AppServerClient,
  AppServerOptions,
  CloudAgentClient,
  CloudClientOptions,
  RemoteClientOptions,
  RestClient,
  RestClientOptions,
  ToolServer,
  ToolServerConfig,
  ToolServerOptions,
  ToolServerSignIn,
  ToolServerTokens,
  TranscriptAccumulator,
} from './contract.ts'
import { HttpInterface } from './rest-client.ts'
import { RuntimeClient } from './runtime-client.ts'
import { Transcript } from './transcript.ts'

export { UNANSWERED } from '../letta-runtime/protocol/frames.ts'
export type * from './contract.ts'
export {
  LettaAbortError,
  LettaConnectionError,
  LettaError,
  LettaTimeoutError,
  neverLeft,
  RefusedCallError,
  UndoneCallError,
} from './errors.ts'

/** Keeps agents and conversations, and opens sessions. Connects nothing by itself. */
export function createAgentClient(options: CloudClientOptions): CloudAgentClient
export function createAgentClient(options: RemoteClientOptions): AgentClient
export function createAgentClient(options: AgentClientOptions): AgentClient {
  return options.backend === 'cloud' ? new CloudClient(options) : new RuntimeClient(options)
}

/** Opens a socket that asks the runtime one thing at a time; fails when the runtime can't be reached. */
export const openAppServerClient: (options: AppServerOptions) => Promise<AppServerClient> = Connection.open

/** An empty transcript: for a turn's stream, or for a page of history. */
export const createTranscript: () => TranscriptAccumulator = () => new Transcript()

/** The service's REST interface. */
export const createRestClient: (options: RestClientOptions) => RestClient = options => new HttpInterface(options)

/** The tags of a new agent with memory files, the given ones among them. */
export const newAgentTags = (tags: string[]): string[] => [...new Set([...tags, 'memory-files'])]

// The protocol of the tool servers is large, so it is loaded when the first one is wanted.

/** Connects to a tool server and lists its tools. The failure's message carries the cause. */
export async function connectToolServer(config: ToolServerConfig, options: ToolServerOptions): Promise<ToolServer> {
  const { connectToolServer } = await import('./tool-server.ts')
  return connectToolServer(config, options)
}

/** Has the person sign in to a tool server in the browser. */
export async function authorizeMcpServerWithStorage(request: ToolServerSignIn): Promise<ToolServerTokens> {
  const { authorizeMcpServerWithStorage } = await import('./mcp-oauth.ts')
  return authorizeMcpServerWithStorage(request)
}
