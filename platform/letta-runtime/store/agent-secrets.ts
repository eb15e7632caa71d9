import { join } from 'node:path'
import { SealedFile } from './sealed-file.ts'

type Values = Record<string, string>

/** What an agent's tools find in their environment, by agent; kept in the runtime's home whichever store serves. */
export class AgentSecrets {
  readonly #file: SealedFile<Record<string, Values>>

  constructor(home: string) {
    this.#file = new SealedFile(join(home, 'agent-secrets'), home, {})
  }

  async values(agentId: string): Promise<Values> {
    return (await this.#file.read())[agentId] ?? {}
  }

  async names(agentId: string): Promise<string[]> {
    return Object.keys(await this.values(agentId)).sort()
  }

  apply(agentId: string, set: Values, unset: string[]): Promise<void> {
    return this.#file.change(all => {
      const values = Object.entries({ ...all[agentId], ...set }).filter(
        ([name]) => name in set || !unset.includes(name),
      )
      return { ...all, [agentId]: Object.fromEntries(values) }
    })
  }

  /** Nothing is written for an agent that has none. */
  async forget(agentId: string): Promise<void> {
    if (!(await this.#file.read())[agentId]) return
    await this.#file.change(({ [agentId]: _, ...others }) => others)
  }
}
