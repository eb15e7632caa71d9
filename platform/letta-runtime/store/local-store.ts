import { randomUUID } from 'node:crypto'
import { mkdir, readdir, readFile, rm, rmdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type AgentFile, agentOf, changedAgent, newAgentFile } from './agent-file.ts'
import { AgentSecrets } from './agent-secrets.ts'
import { type ConversationFile, changedConversation, conversationOf, EPOCH, MANIFEST } from './conversation-file.ts'
import { copyTranscript } from './copy-transcript.ts'
import { LocalChat, localRecordId, readRecord } from './local-chat.ts'
import { GitMemory } from './memory/git-memory.ts'
import { MemoryWatch } from './memory/memory-watch.ts'
import { messageRecords } from './message-records.ts'
import { searchChats } from './message-search.ts'
import { Serial } from './serial.ts'
import {
  type Agent,
  type AgentUpdate,
  type Chat,
  type Compaction,
  type CompiledPrompt,
  type Conversation,
  type ConversationFields,
  type ConversationQuery,
  type MessagePage,
  type MessageQuery,
  type NewAgent,
  NotFound,
  type SearchHit,
  type Store,
  type StoredMessage,
} from './store.ts'
import { isMissing, WholeFiles, writeDurably } from './whole-files.ts'

export interface LocalStoreOptions {
  /** The store's own folder, whose files others read and replace: nothing but what they expect may lie in it. */
  folder: string
  /** `.letta`, for what the store's files have no room for. */
  home: string
  /** The texts of the managed default prompt, the current one first. */
  managedPrompts: readonly string[]
  /**
   * Whether this process is the only one that writes. It then puts right what a killed one left; a process that only
   * searches, while the server writes, must not.
   */
  owner: boolean
  now?: () => number
  /** In bytes. */
  largestTranscript?: number
  warn?: (message: string) => void
}

/** So many chats keep their record and the places of their messages in memory. */
const WARM_CHATS = 24
const AT_ONCE = 16

export function openLocalStore(options: LocalStoreOptions): Store {
  return new LocalStore(options)
}

class LocalStore implements Store {
  readonly backend = 'local'
  readonly #folder: string
  readonly #home: string
  readonly #managedPrompts: readonly string[]
  readonly #now: () => number
  readonly #largestTranscript: number | undefined
  readonly #files: WholeFiles
  readonly #secrets: AgentSecrets
  readonly #agentWrites = new Serial()
  /** Agents that are being deleted; nothing of theirs may be made anew. */
  readonly #leaving = new Set<string>()
  /** By the name of their folder. */
  readonly #chats: Promise<Map<string, LocalChat>>
  readonly #warm = new Set<LocalChat>()
  readonly #memories = new Map<string, GitMemory>()
  readonly #watches = new Set<MemoryWatch>()

  constructor(options: LocalStoreOptions) {
    const { folder, home, managedPrompts, owner, now = Date.now, warn = console.warn } = options
    this.#folder = folder
    this.#home = home
    this.#managedPrompts = managedPrompts
    this.#now = now
    this.#largestTranscript = options.largestTranscript
    this.#files = new WholeFiles(folder)
    this.#secrets = new AgentSecrets(home)
    this.#chats = this.#loadChats(owner, warn)
    // Whoever needs the chats is told.
    this.#chats.catch(() => {})
  }

  async listAgents({ limit = 100, after }: { limit?: number; after?: string } = {}): Promise<Agent[]> {
    const created = await Promise.all((await this.#agentIds()).map(async id => ({ id, at: await this.#createdAt(id) })))
    created.sort((a, b) => compare(b.at, a.at) || compare(a.id, b.id))
    const ids = created.map(agent => agent.id)
    const page = ids.slice(afterItem(ids, after), afterItem(ids, after) + limit)
    const agents = await Promise.all(page.map(id => this.retrieveAgent(id).catch(ignoreNotFound)))
    return agents.filter(agent => agent !== null)
  }

  createAgent(agent: NewAgent): Promise<Agent> {
    return this.#agentWrites.run(async () => {
      const id = `agent-local-${randomUUID()}`
      const file = newAgentFile(id, agent, this.#managedPrompts)
      const memory = this.#memoryOf(id, async () => file.name)
      try {
        await memory.create(agent.memory ?? [])
        await this.#addChat({ id: 'default', agent_id: id, in_context_message_ids: [] })
        // The record comes last: with it the agent exists.
        await this.#files.replace(this.#agentPath(id), JSON.stringify(file))
      } catch (error) {
        await this.#removeBelongings(id).catch(() => {})
        throw error
      }
      for (const watch of this.#watches) await watch.add(id, memory.folder)
      return this.retrieveAgent(id)
    })
  }

  async retrieveAgent(agentId: string): Promise<Agent> {
    const file = await this.#agentFile(agentId)
    const main = await (await this.#find({ agent_id: agentId, conversation_id: 'default' }))?.record()
    const message_ids = main?.in_context_message_ids ?? []
    return agentOf(file, this.#managedPrompts, { created_at: await this.#createdAt(agentId), message_ids })
  }

  async updateAgent(agentId: string, update: AgentUpdate): Promise<Agent> {
    await this.#agentWrites.run(async () => {
      const old = await this.#agentFile(agentId)
      const changed = changedAgent(old, update, this.#managedPrompts)
      await this.#files.replace(this.#agentPath(agentId), JSON.stringify(changed))
      if (changed.name !== old.name) await (this.memory(agentId) as GitMemory).nameAuthor().catch(() => {})
    })
    return this.retrieveAgent(agentId)
  }

  async deleteAgent(agentId: string): Promise<void> {
    await this.#agentWrites.run(async () => {
      await this.#agentFile(agentId)
      this.#leaving.add(agentId)
      try {
        await this.#removeBelongings(agentId)
        await this.#secrets.forget(agentId)
        // The record goes last: until then the agent can be deleted again.
        await this.#files.remove(this.#agentPath(agentId))
      } finally {
        this.#leaving.delete(agentId)
      }
    })
  }

  async listConversations(agentId: string, query: ConversationQuery = {}): Promise<Conversation[]> {
    const { limit = 100, after, order = 'desc', archive_status, include_hidden } = query
    const chats = (await this.#chatsOf(agentId))
      .filter(chat => chat.id !== 'default' && (include_hidden || !chat.hidden))
      .filter(chat => archive_status === 'all' || chat.archived === (archive_status === 'archived'))
      .sort((a, b) => compare(a.created, b.created) || compare(a.id, b.id))
    if (order === 'desc') chats.reverse()
    const ids = chats.map(chat => chat.id)
    const page = chats.slice(afterItem(ids, after), afterItem(ids, after) + limit)
    return Promise.all(page.map(async chat => conversationOf(await this.#warmed(chat).record())))
  }

  async createConversation(agentId: string, fields: ConversationFields = {}): Promise<Conversation> {
    await this.#agentFile(agentId)
    const plain = { id: newConversationId(), agent_id: agentId, in_context_message_ids: [] }
    const chat = await this.#addChat(changedConversation(plain, fields, this.#isoNow()))
    return conversationOf(await chat.record())
  }

  async retrieveConversation(chat: Chat): Promise<Conversation> {
    const found = await this.#find(chat)
    if (found) return conversationOf(await found.record())
    return conversationOf(await this.#unwrittenMainChat(chat))
  }

  async updateConversation(chat: Chat, update: ConversationFields): Promise<Conversation> {
    return conversationOf(await (await this.#chat(chat)).update(update))
  }

  async forkConversation(chat: Chat): Promise<Conversation> {
    const source = await this.#chat(chat)
    return source.writes.run(async () => {
      const record = await source.record()
      const id = newConversationId()
      const { archived: _, archived_at, tags, hidden, ...kept } = record
      const now = this.#isoNow()
      const copy = await this.#addChat({ ...kept, id, created_at: now, updated_at: now }, async folder => {
        const { newMessageId } = this
        const path = join(folder, 'messages.jsonl')
        const newIds = await copyTranscript(source.transcript, path, { conversationId: id, newMessageId })
        return { in_context_message_ids: record.in_context_message_ids.flatMap(old => newIds.get(old) ?? []) }
      })
      return conversationOf(await copy.record())
    })
  }

  async listMessages(chat: Chat, query: MessageQuery): Promise<MessagePage> {
    const found = await this.#find(chat)
    if (found) return found.page(query)
    await this.#unwrittenMainChat(chat)
    return { messages: [], has_more: false, next_before: null }
  }

  async appendMessages(chat: Chat, messages: StoredMessage[]): Promise<void> {
    await (await this.#chat(chat)).append(messages)
  }

  async activeMessages(chat: Chat): Promise<StoredMessage[]> {
    const found = await this.#find(chat)
    if (found) return found.activeMessages()
    await this.#unwrittenMainChat(chat)
    return []
  }

  async compact(chat: Chat, compaction: Compaction): Promise<StoredMessage> {
    return (await this.#chat(chat)).compact(this.newMessageId(), compaction)
  }

  async searchMessages(agentId: string, query: string, limit: number): Promise<SearchHit[]> {
    await this.#agentFile(agentId)
    return searchChats(await this.#chatsOf(agentId), query, limit)
  }

  newMessageId = (): string => `ui-msg-${randomUUID()}`

  recordId = localRecordId

  messageRecords = (message: StoredMessage) => messageRecords(message, localRecordId)

  async readSystemPrompt(chat: Chat): Promise<CompiledPrompt | null> {
    return (await (await this.#find(chat))?.readPrompt()) ?? null
  }

  async saveSystemPrompt(chat: Chat, prompt: CompiledPrompt): Promise<void> {
    await (await this.#chat(chat)).savePrompt(prompt)
  }

  memory(agentId: string): GitMemory {
    let memory = this.#memories.get(agentId)
    if (!memory) {
      memory = this.#memoryOf(agentId, async () => (await this.#agentFile(agentId)).name)
      this.#memories.set(agentId, memory)
    }
    return memory
  }

  watchMemory(listener: (agentId: string, paths: string[]) => void): () => void {
    const watch = new MemoryWatch(listener)
    this.#watches.add(watch)
    const addAll = async () => {
      for (const id of await this.#agentIds()) {
        if (this.#watches.has(watch)) await watch.add(id, this.#memoryFolder(id))
      }
    }
    // Without a list of agents their own changes are still told.
    addAll().catch(() => {})
    return () => {
      this.#watches.delete(watch)
      watch.close()
    }
  }

  secretNames(agentId: string): Promise<string[]> {
    return this.#secrets.names(agentId)
  }

  secretValues(agentId: string): Promise<Record<string, string>> {
    return this.#secrets.values(agentId)
  }

  applySecrets(agentId: string, set: Record<string, string>, unset: string[]): Promise<void> {
    return this.#secrets.apply(agentId, set, unset)
  }

  async close(): Promise<void> {
    for (const watch of this.#watches) watch.close()
    this.#watches.clear()
    await this.#agentWrites.idle()
    const chats = await this.#chats.catch(() => new Map<string, LocalChat>())
    await Promise.all([...chats.values()].map(chat => chat.writes.idle()))
    await Promise.all([...this.#memories.values()].map(memory => memory.idle()))
  }

  async #loadChats(owner: boolean, warn: (message: string) => void): Promise<Map<string, LocalChat>> {
    if (owner) await Promise.all([this.#files.sweep(), new WholeFiles(this.#home).sweep()])
    const root = join(this.#folder, 'conversations')
    const items = await readdir(root, { withFileTypes: true }).catch(emptyWhenMissing)
    const names = items.filter(item => item.isDirectory()).map(item => item.name)
    const chats = new Map<string, LocalChat>()
    const load = async (name: string) => {
      try {
        const chat = this.#openChat(await readRecord(join(root, name)), name)
        if (owner) await chat.mend()
        chat.rest()
        chats.set(name, chat)
      } catch (error) {
        warn(`The chat in ${join(root, name)} can't be read: ${(error as Error).message}`)
      }
    }
    for (let start = 0; start < names.length; start += AT_ONCE) {
      await Promise.all(names.slice(start, start + AT_ONCE).map(load))
    }
    return chats
  }

  #openChat(record: ConversationFile, name: string): LocalChat {
    return new LocalChat(join(this.#folder, 'conversations', name), record, {
      files: this.#files,
      now: this.#now,
      largestTranscript: this.#largestTranscript,
      moveOlder: (chat, until) => this.#archiveOlder(chat, until),
    })
  }

  /** The older part of a chat's transcript becomes an archived chat, where the search still finds it. */
  async #archiveOlder(chat: LocalChat, until: number): Promise<void> {
    const { summary, created_at } = await chat.record()
    const id = newConversationId()
    const title = `${summary || (chat.id === 'default' ? 'Main chat' : 'Chat')} (earlier messages)`
    const plain = { id, agent_id: chat.agentId, in_context_message_ids: [], ...(created_at && { created_at }) }
    const record = changedConversation(plain, { summary: title, archived: true }, this.#isoNow())
    await this.#addChat(record, async folder => {
      await copyTranscript(chat.transcript, join(folder, 'messages.jsonl'), { conversationId: id, until })
      return {}
    })
  }

  async #addChat(
    plain: ConversationFile,
    fill?: (folder: string) => Promise<Partial<ConversationFile>>,
  ): Promise<LocalChat> {
    const now = this.#isoNow()
    const name = chatFolder({ agent_id: plain.agent_id, conversation_id: plain.id })
    let record: ConversationFile = { ...plain, created_at: plain.created_at ?? now, updated_at: now }
    await this.#files.put(join(this.#folder, 'conversations', name), async folder => {
      await mkdir(folder, { mode: 0o700 })
      record = { ...record, ...(await fill?.(folder)) }
      await writeDurably(join(folder, 'conversation.json'), JSON.stringify(record))
      await writeDurably(join(folder, 'manifest.json'), JSON.stringify(MANIFEST))
    })
    const chat = this.#openChat(record, name)
    ;(await this.#chats).set(name, chat)
    return chat
  }

  async #find(chat: Chat): Promise<LocalChat | null> {
    const found = (await this.#chats).get(chatFolder(chat))
    if (!found || (chat.agent_id && found.agentId !== chat.agent_id)) return null
    return this.#warmed(found)
  }

  /** The chat for a change; a main chat that has no files yet gets them. */
  async #chat(chat: Chat): Promise<LocalChat> {
    return (await this.#find(chat)) ?? this.#addChat(await this.#unwrittenMainChat(chat))
  }

  /** Every agent has a main chat, also one whose files don't. */
  async #unwrittenMainChat({ agent_id, conversation_id }: Chat): Promise<ConversationFile> {
    if (conversation_id !== 'default' || !agent_id) throw new NotFound(`Conversation ${conversation_id} not found`)
    await this.#agentFile(agent_id)
    return { id: 'default', agent_id, in_context_message_ids: [], created_at: await this.#createdAt(agent_id) }
  }

  async #chatsOf(agentId: string): Promise<LocalChat[]> {
    return [...(await this.#chats).values()].filter(chat => chat.agentId === agentId)
  }

  /** The chats used last keep what they have read. */
  #warmed(chat: LocalChat): LocalChat {
    this.#warm.delete(chat)
    this.#warm.add(chat)
    if (this.#warm.size > WARM_CHATS) {
      const [coldest] = this.#warm
      this.#warm.delete(coldest!)
      coldest!.rest()
    }
    return chat
  }

  async #agentIds(): Promise<string[]> {
    const names = await readdir(join(this.#folder, 'agents')).catch(emptyWhenMissing)
    const ids = names.filter(name => /^[\w-]+\.json$/.test(name)).map(name => decode(name.slice(0, -'.json'.length)))
    return ids.filter(id => id.startsWith('agent-'))
  }

  async #agentFile(agentId: string): Promise<AgentFile> {
    if (this.#leaving.has(agentId)) throw new NotFound(`Agent ${agentId} not found`)
    try {
      return JSON.parse(await readFile(this.#agentPath(agentId), 'utf8'))
    } catch (error) {
      if (isMissing(error)) throw new NotFound(`Agent ${agentId} not found`)
      throw error
    }
  }

  /** An agent's file doesn't say; its main chat, made with it, does. */
  async #createdAt(agentId: string): Promise<string> {
    const main = (await this.#chats).get(chatFolder({ agent_id: agentId, conversation_id: 'default' }))
    if (main && main.created !== EPOCH) return main.created
    const file = await stat(this.#agentPath(agentId)).catch(() => null)
    return file ? file.birthtime.toISOString() : EPOCH
  }

  async #removeBelongings(agentId: string): Promise<void> {
    const chats = await this.#chats
    for (const [name, chat] of chats) {
      if (chat.agentId !== agentId) continue
      chats.delete(name)
      this.#warm.delete(chat)
      await chat.remove()
    }
    for (const watch of this.#watches) watch.remove(agentId)
    await this.#memories.get(agentId)?.idle()
    this.#memories.delete(agentId)
    await this.#files.remove(this.#memoryFolder(agentId))
    await rm(this.#reviews(agentId), { recursive: true, force: true })
    // What others keep beside the memory stays.
    await rmdir(join(this.#folder, 'memfs', agentId)).catch(() => {})
  }

  #memoryOf(agentId: string, authorName: () => Promise<string>): GitMemory {
    return new GitMemory({
      agentId,
      folder: this.#memoryFolder(agentId),
      reviews: this.#reviews(agentId),
      authorName,
      remote: false,
      changed: paths => {
        for (const watch of this.#watches) watch.note(agentId, paths)
      },
    })
  }

  #memoryFolder(agentId: string): string {
    if (!/^[\w-]+$/.test(agentId)) throw new NotFound(`Agent ${agentId} not found`)
    return join(this.#folder, 'memfs', agentId, 'memory')
  }

  #reviews(agentId: string): string {
    return join(this.#home, 'memory-reviews', agentId)
  }

  #agentPath(agentId: string): string {
    return join(this.#folder, 'agents', `${encode(agentId)}.json`)
  }

  #isoNow(): string {
    return new Date(this.#now()).toISOString()
  }
}

function chatFolder({ agent_id, conversation_id }: Chat): string {
  return encode(conversation_id === 'default' ? `default:${agent_id}` : `conversation:${conversation_id}`)
}

function newConversationId(): string {
  return `local-conv-${randomUUID()}`
}

function encode(text: string): string {
  return Buffer.from(text).toString('base64url')
}

function decode(name: string): string {
  return Buffer.from(name, 'base64url').toString()
}

function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}

/** Where the next page begins; after an item that is gone, the list begins anew. */
function afterItem(ids: string[], after: string | undefined): number {
  return after === undefined ? 0 : ids.indexOf(after) + 1
}

function emptyWhenMissing(error: unknown): never[] {
  if (isMissing(error)) return []
  throw error
}

function ignoreNotFound(error: unknown): null {
  if (error instanceof NotFound) return null
  throw error
}
