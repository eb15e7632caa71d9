/*
 * Throws at once, naming the backend that was asked for.
 */
import type { AgentClient, AgentClientOptions } from './contract.ts'

export function agentClient(options: AgentClientOptions): AgentClient {
  throw new Error(`No agent client for ${options.backend} yet.`)
}
