// An agent's conversations: its main chat "default" and the named ones, each a record and a log in a folder of its own.
import { randomUUID } from 'node:crypto'
import { mkdirSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ConversationFields } from '../../letta-runtime/store/store.ts'
import { readJson, writeJson } from '../files.ts'
import { ChatLog } from './chat-log.ts'
import { timeOf } from './messages.ts'

export const MAIN_CHAT = 'default'

/**
 * Every conversation field must have a value here except `system`, `name` and `is_subagent`, which
 * the second half brings back just as optional as `ConversationFields` has them. That is why
 * `create` has to list a default for all the others.
 */
type ChatRecord = Required<Omit<ConversationFields, 'system' | 'name' | 'is_subagent'>> &
  ConversationFields & {
    id: string
    agent_id: string
    created_at: string
    updated_at: string
    archived_at: string | null
  }

export class Chat {
  readonly log: ChatLog
  #path: string
  #record: ChatRecord

  constructor(folder: string, record: ChatRecord) {
    this.#path = join(folder, 'chat.json')
    this.#record = record
    this.log = new ChatLog(join(folder, 'messages.jsonl'))
  }

  get record(): Readonly<ChatRecord> {
    return this.#record
  }

  /** The record as it is listed. */
  listed() {
    // System messages do not count as activity, so a chat that holds nothing but its compiled
    // prompt is listed with a `last_message_at` of null.
    const last = this.log.messages.findLast(message => message.role !== 'system')
    return {
      ...this.#record,
      last_message_at: last ? timeOf(last) : null,
      in_context_message_ids: this.log.context,
    }
  }

  update(fields: ConversationFields, now: string): void {
    // A patch that leaves `archived` out falls back to the stored value, so that renaming an
    // archived chat does not clear its `archived_at`.
    const { model_settings: settings, archived = this.#record.archived } = fields
    // Later spreads win. Given settings are merged key by key, so a stored {a: 1} patched with {b:
    // 2} keeps both, while null skips the merge and clears them through `fields`. Archiving an
    // archived chat again keeps the first `archived_at`.
    this.#record = {
      ...this.#record,
      ...fields,
      ...(settings && { model_settings: { ...this.#record.model_settings, ...settings } }),
      archived_at: archived ? (this.#record.archived_at ?? now) : null,
      updated_at: now,
    }
    this.save()
  }

  save(): void {
    writeJson(this.#path, this.#record)
  }
}

/**
 * The times are compared as strings, which gives the order of time as long as they share one
 * sortable format such as ISO. Equal times fall back to the id, so that pages cut from this order
 * do not shift between calls.
 */
const byAge = ({ record: a }: Chat, { record: b }: Chat) =>
  a.created_at === b.created_at ? (a.id < b.id ? -1 : 1) : a.created_at < b.created_at ? -1 : 1

export class Chats {
  #folder: string
  #agentId: string
  #chats = new Map<string, Chat>()

  constructor(folder: string, agentId: string) {
    this.#folder = folder
    this.#agentId = agentId
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    for (const id of readdirSync(folder)) {
      // A folder without its record belongs to a chat whose creation never answered.
      const record = readJson<ChatRecord | null>(join(folder, id, 'chat.json'), null)
      // Only the record is read here. The log opens its file when its messages or context are
      // first asked for, so starting up does not read the histories.
      if (record) this.#chats.set(id, new Chat(join(folder, id), record))
    }
  }

  /**
   * The constructor does not create the main chat. On a new folder somebody must call `create`
   * with `MAIN_CHAT` as the id first, or this gives undefined in spite of its type.
   */
  get main(): Chat {
    return this.#chats.get(MAIN_CHAT)!
  }

  get(id: string): Chat | undefined {
    return this.#chats.get(id)
  }

  /** The named ones, oldest first. */
  named(): Chat[] {
    return [...this.#chats.values()].filter(chat => chat !== this.main).sort(byAge)
  }

  create(fields: ConversationFields, now: string, id = `conv-${randomUUID()}`): Chat {
    const chat = new Chat(join(this.#folder, id), {
      id,
      agent_id: this.#agentId,
      summary: null,
      description: null,
      archived: false,
      archived_at: null,
      created_at: now,
      updated_at: now,
      model: null,
      model_settings: null,
      context_window_limit: null,
      tags: [],
      hidden: false,
      ...fields,
    })
    // Saved before it enters the map: if the write throws, no chat is known that the disk lacks.
    chat.save()
    this.#chats.set(id, chat)
    return chat
  }

  /** A new ordinary conversation with a copy of the history, under message ids of its own. */
  fork({ record, log }: Chat, now: string): Chat {
    // `archived`, `hidden`, `system`, `name` and `is_subagent` stay behind, so a fork of a hidden
    // or archived chat starts visible and active.
    const { summary, description, model, model_settings, context_window_limit, tags } = record
    const copy = this.create({ summary, description, model, model_settings, context_window_limit, tags }, now)
    // One map from old to new ids serves both the messages and the context, which keeps the two in
    // step.
    const ids = new Map(log.messages.map(({ id }) => [id, `message-${randomUUID()}`]))
    copy.log.append(log.messages.map(message => ({ ...message, id: ids.get(message.id)! })))
    // Must follow the append, which makes each message it adds active. If the source holds a, b
    // and c with only c in context, the copy has three active ids until this line narrows them to
    // the new id of c.
    copy.log.setContext(log.context.map(id => ids.get(id)!))
    return copy
  }
}
