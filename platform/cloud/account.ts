// Everything that one account has, in a folder of its own.
import { join } from 'node:path'
import type { AgentUpdate } from '../letta-runtime/store/store.ts'
import { type Agent, Agents } from './chats/agents.ts'
import { Computers } from './computers/computers.ts'
import { Deliveries } from './computers/deliveries.ts'
import { Runners } from './computers/runners.ts'
import { RuntimeStatus } from './computers/runtime-status.ts'
import { Sandboxes, type SandboxProgram } from './computers/sandboxes.ts'
import { StatusRelay } from './computers/status-relay.ts'
import { Teleports } from './computers/teleports.ts'
import { Plantings } from './planted.ts'
import { PlanUsage } from './providers/plan-usage.ts'
import { Providers } from './providers/providers.ts'
import { type MemoryBlock, memoryFiles } from './repositories/memory-files.ts'
import { Repositories } from './repositories/repositories.ts'

/**
 * Builds the parts of one account over the same folder and clock. The order in the constructor
 * matters: runners take the computers, sandboxes and status made before them, and deliveries take
 * the agents and runners.
 */
export class Account {
  readonly agents: Agents
  readonly repositories: Repositories
  readonly providers: Providers
  readonly planUsage: PlanUsage
  readonly planted: Plantings
  readonly runtimeStatus: RuntimeStatus
  readonly computers: Computers
  readonly sandboxes: Sandboxes
  readonly runners: Runners
  readonly deliveries: Deliveries
  readonly teleports: Teleports
  readonly statusRelay = new StatusRelay()
  #now: () => number

  constructor(folder: string, now: () => number, sandboxProgram: SandboxProgram | undefined) {
    this.#now = now
    this.agents = new Agents(folder)
    this.repositories = new Repositories(folder)
    this.providers = new Providers(folder)
    this.planUsage = new PlanUsage(folder, now)
    this.planted = new Plantings(folder)
    this.runtimeStatus = new RuntimeStatus(folder, now)
    this.computers = new Computers(folder, now)
    // A call of the watcher without a value in `left` forgets no status.
    this.computers.watch(left => left && this.runtimeStatus.forget(left))
    // Asks the status at the moment of the call, so the sandboxes learn whether a chat is busy
    // without holding the status itself.
    this.sandboxes = new Sandboxes(folder, sandboxProgram, (...chat) => this.runtimeStatus.isBusy(...chat))
    this.runners = new Runners(this.computers, this.sandboxes, this.runtimeStatus)
    this.deliveries = new Deliveries(folder, this.agents, this.runners, now)
    const parts = { computers: this.computers, sandboxes: this.sandboxes, status: this.runtimeStatus }
    this.teleports = new Teleports(folder, parts, now)
  }

  /** The time for records. */
  now(): string {
    // UTC in a fixed width, so comparing two of these strings as text also orders them by time;
    // the listing of agents relies on that.
    return new Date(this.#now()).toISOString()
  }

  /** Its memory repository exists before the agent does. */
  async createAgent(fields: AgentUpdate & Record<string, unknown>, memory: MemoryBlock[]): Promise<Agent> {
    // The id is made first because repository and agent share it. If the repository fails, `add`
    // isn't reached and no agent appears.
    const id = this.agents.newId()
    await this.repositories.createPrimary(id, memoryFiles(memory))
    return this.agents.add(id, fields, this.now())
  }

  deleteAgent(id: string): void {
    // Throws for an unknown id, and then no repository is touched.
    this.agents.delete(id)
    this.repositories.removeAgent(id)
  }

  async close(): Promise<void> {
    this.runtimeStatus.close()
    await this.sandboxes.close()
  }
}

/**
 * The encoding keeps slashes and dots of a name out of the path: `a/b` becomes `YS9i`, a single
 * folder.
 */
export const accountFolder = (folder: string, account: string) =>
  join(folder, 'accounts', Buffer.from(account).toString('base64url'))
