// The secrets of agents, for the environment of their tools: names are listed, values are kept sealed.
import { join } from 'node:path'
import { readJson, writeJson } from './files.ts'
import type { Seal } from './seal.ts'

export class Secrets {
  #path: string
  #seal: Seal
  /** Agent → name → sealed value. */
  #state: Record<string, Record<string, string>>

  constructor(folder: string, seal: Seal) {
    this.#path = join(folder, 'secrets.json')
    this.#seal = seal
    this.#state = readJson(this.#path, {})
  }

  /**
   * Without `values` only names are returned and nothing is unsealed. An agent with no entry gives
   * an empty list.
   */
  read(agentId: string, values: boolean): { secrets: { key: string; value?: string }[] } {
    const known = Object.entries(this.#state[agentId] ?? {})
    return { secrets: known.map(([key, sealed]) => ({ key, ...(values && { value: this.#seal.open(sealed) }) })) }
  }

  apply(agentId: string, set: Record<string, string>, unset: string[]): void {
    const known = new Map(Object.entries(this.#state[agentId] ?? {}))
    // Removal comes before setting, so a name in both `unset` and `set` ends up with its new
    // value. Names in neither keep their sealed value as it is, and the whole state is then
    // written in one go.
    for (const name of unset) known.delete(name)
    for (const [name, value] of Object.entries(set)) known.set(name, this.#seal.close(value))
    this.#state[agentId] = Object.fromEntries(known)
    writeJson(this.#path, this.#state)
  }

  removeAgent(agentId: string): void {
    // An unknown agent changes nothing, so the file isn't written again.
    if (!this.#state[agentId]) return
    delete this.#state[agentId]
    writeJson(this.#path, this.#state)
  }
}
