// Everything that one account has, in a folder of its own.
import { join } from 'node:path'
import { type Agent, type AgentFields, Agents } from './agents.ts'
import { type MemoryBlock, memoryFiles } from './memory-files.ts'
import { Providers } from './providers.ts'
import { Repositories } from './repositories.ts'
import { RuntimeStatus } from './runtime-status.ts'

export class Account {
  readonly folder: string
  readonly agents: Agents
  readonly repositories: Repositories
  readonly providers: Providers
  readonly runtimeStatus: RuntimeStatus
  #now: () => number

  constructor(folder: string, now: () => number) {
    this.folder = folder
    this.#now = now
    this.providers = new Providers(folder)
    this.agents = new Agents(folder)
    this.repositories = new Repositories(folder)
    this.runtimeStatus = new RuntimeStatus(folder, now)
  }

  /** The time for records. */
  now(): string {
    return new Date(this.#now()).toISOString()
  }

  /** Its memory repository exists before the agent does. */
  async createAgent(fields: AgentFields, memory: MemoryBlock[]): Promise<Agent> {
    const id = this.agents.newId()
    await this.repositories.createPrimary(id, memoryFiles(memory))
    return this.agents.add(id, fields, this.now())
  }

  deleteAgent(id: string): void {
    this.agents.delete(id)
    this.repositories.removeAgent(id)
  }

  close(): void {
    this.runtimeStatus.close()
  }
}

export const accountFolder = (folder: string, account: string) =>
  join(folder, 'accounts', Buffer.from(account).toString('base64url'))
