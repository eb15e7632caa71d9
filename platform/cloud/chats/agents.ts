// The account's agents, each a folder with its record and its conversations.
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { AgentUpdate } from '../../letta-runtime/store/store.ts'
import { readJson, writeJson } from '../files.ts'
import { HttpError } from '../http/router.ts'
import { type Chat, Chats, MAIN_CHAT } from './chats.ts'

/** Imported agents may have more fields; they are kept. */
export type AgentRecord = Required<AgentUpdate> & {
  id: string
  created_at: string
  updated_at: string
  [more: string]: unknown
}

/**
 * Keeps one agent's record in memory and answers reads from there; the file is read at start and
 * written as a whole with each save.
 */
export class Agent {
  readonly chats: Chats
  #path: string
  #record: AgentRecord

  constructor(folder: string, record: AgentRecord) {
    this.#path = join(folder, 'agent.json')
    this.#record = record
    this.chats = new Chats(join(folder, 'chats'), record.id)
  }

  get id(): string {
    return this.#record.id
  }

  get record(): Readonly<AgentRecord> {
    return this.#record
  }

  /** The record as it is listed. */
  listed() {
    // `llm_config` and `message_ids` are worked out for each listing and not saved. Coming after
    // the record, they replace fields of the same names that an import may have brought.
    const { model, context_window_limit } = this.#record
    return {
      ...this.#record,
      llm_config: { handle: model, context_window: context_window_limit },
      message_ids: this.chats.main.log.context,
    }
  }

  update(fields: AgentUpdate, now: string): void {
    // Merged one level deep: `temperature: 1` stays when `reasoning` is added, but a new
    // `reasoning` replaces the old one whole. Without settings in the update nothing changes here.
    const model_settings = { ...this.#record.model_settings, ...fields.model_settings }
    // The merged settings must come after `fields`, which would otherwise put the partial ones
    // back. A new object is made, so a record handed out earlier keeps its values.
    this.#record = { ...this.#record, ...fields, model_settings, updated_at: now }
    this.save()
  }

  save(): void {
    writeJson(this.#path, this.#record)
  }
}

export class Agents {
  #folder: string
  #agents = new Map<string, Agent>()

  constructor(folder: string) {
    this.#folder = join(folder, 'agents')
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 })
    // A folder without a record is passed over: that is what an interrupted creation or deletion
    // leaves.
    for (const id of readdirSync(this.#folder)) {
      const record = readJson<AgentRecord | null>(join(this.#folder, id, 'agent.json'), null)
      if (record) this.#agents.set(id, new Agent(join(this.#folder, id), record))
    }
  }

  /** Newest first. */
  all(): Agent[] {
    // Equal times are ordered by id, so the order is the same in each call and a page cursor keeps
    // its place.
    return [...this.#agents.values()].sort(({ record: a }, { record: b }) =>
      a.created_at === b.created_at ? (a.id < b.id ? -1 : 1) : a.created_at < b.created_at ? 1 : -1,
    )
  }

  get(id: string): Agent {
    const agent = this.#agents.get(id)
    if (!agent) throw new HttpError(404, `Agent ${id} not found.`)
    return agent
  }

  /** A conversation by its own id; the main chat is found by its agent's. */
  chat(id: string, agentId?: string | null): Chat {
    // Every agent has a main chat under this same id, so without an agent the search would return
    // whichever came first.
    if (id === MAIN_CHAT && !agentId) throw new HttpError(422, 'agent_id: the main chat is found by its agent.')
    // With an agent's id, an unknown agent gives its own 404 and other agents aren't searched.
    // Without one, all are tried in turn.
    const agents = agentId ? [this.get(agentId)] : this.#agents.values()
    for (const agent of agents) {
      const chat = agent.chats.get(id)
      if (chat) return chat
    }
    throw new HttpError(404, `Conversation ${id} not found.`)
  }

  newId(): string {
    return `agent-${randomUUID()}`
  }

  /** The agent is in no listing before its main chat is there too. */
  add(id: string, fields: AgentUpdate & Record<string, unknown>, now: string): Agent {
    // The given fields replace the defaults below, but both times are set last and can't be
    // brought along by the caller.
    const folder = join(this.#folder, id)
    const agent = new Agent(folder, {
      id,
      name: 'Untitled',
      description: null,
      system: null,
      agent_type: 'letta_v1_agent',
      model: null,
      model_settings: {},
      context_window_limit: null,
      embedding_config: null,
      compaction_settings: null,
      message_buffer_autoclear: false,
      memory: { blocks: [] },
      blocks: [],
      tools: [],
      tool_rules: [],
      tags: [],
      hidden: false,
      enable_sleeptime: false,
      multi_agent_group: null,
      response_format: null,
      ...fields,
      created_at: now,
      updated_at: now,
    })
    agent.chats.create({}, now, MAIN_CHAT)
    // Saving the record is what makes the folder an agent. A crash before this leaves a folder
    // that the next start skips.
    agent.save()
    this.#agents.set(id, agent)
    return agent
  }

  delete(id: string): void {
    // Called for its 404: an id that isn't in the map never becomes part of a path to remove.
    this.get(id)
    this.#agents.delete(id)
    // The record first: whatever a crash leaves behind is no agent any more.
    rmSync(join(this.#folder, id, 'agent.json'), { force: true })
    rmSync(join(this.#folder, id), { recursive: true, force: true })
  }
}
