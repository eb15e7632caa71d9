// What an account has and none of these programs changes: schedules, archival passages and tool servers. They are
// planted by whoever runs the service, and kept like everything else.
import { join } from 'node:path'
import { readJson, writeJson } from './files.ts'
import { HttpError } from './http/router.ts'

type Record = { id: string; [more: string]: unknown }

export type Planted = {
  /** By agent. */
  schedules: { [agent: string]: Record[] }
  /** By schedule. */
  scheduleRuns: { [schedule: string]: object[] }
  /** By agent. */
  passages: { [agent: string]: Record[] }
  toolServers: (Record & { tools: Record[] })[]
  /** Agent → ids of its tools. */
  attachedTools: { [agent: string]: string[] }
}

export class Plantings {
  #path: string
  #planted: Planted

  constructor(folder: string) {
    this.#path = join(folder, 'planted.json')
    const empty = { schedules: {}, scheduleRuns: {}, passages: {}, toolServers: [], attachedTools: {} }
    this.#planted = readJson<Planted>(this.#path, empty)
  }

  get all(): Readonly<Planted> {
    return this.#planted
  }

  plant(planted: Partial<Planted>): void {
    this.#planted = { ...this.#planted, ...planted }
    writeJson(this.#path, this.#planted)
  }

  attachedTools(agentId: string): Record[] {
    const ids = this.#planted.attachedTools[agentId] ?? []
    const tools = this.#planted.toolServers.flatMap(server => server.tools)
    return ids.flatMap(id => tools.find(tool => tool.id === id) ?? [])
  }

  attachTool(agentId: string, toolId: string, attached: boolean): void {
    if (!this.#planted.toolServers.some(server => server.tools.some(({ id }) => id === toolId)))
      throw new HttpError(404, `Tool ${toolId} not found.`)
    const others = (this.#planted.attachedTools[agentId] ?? []).filter(id => id !== toolId)
    const tools = attached ? [...others, toolId] : others
    this.plant({ attachedTools: { ...this.#planted.attachedTools, [agentId]: tools } })
  }
}
