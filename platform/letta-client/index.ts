// The library with which the main process opens sessions on a runtime and calls the service's REST interface.
// All types, documented a line each, stand in contract.ts.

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
  TranscriptAccumulator,
} from './contract.ts'
import { HttpInterface } from './rest-client.ts'
import { RuntimeClient } from './runtime-client.ts'
import { Transcript } from './transcript.ts'

export type * from './contract.ts'
export { LettaAbortError, LettaConnectionError, LettaError, LettaTimeoutError, neverLeft } from './errors.ts'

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
