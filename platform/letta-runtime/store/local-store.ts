/*
 * Serves agents, chats, memories and secrets from files. An agent is one JSON file, its chats are
 * handed to LocalChats, its memory to a GitMemory, and its secrets lie under home rather than in
 * the store's folder. Changes to agents pass one at a time through a queue, and making or removing
 * one is noted on the disk first, so that the next owner can clear away what a killed process
 * left. While an agent is being removed its id is held in a set that makes lookups of its record
 * fail. Reading a main chat without files describes it from its agent; the first change to it
 * creates the files.
 */
import { randomUUID } from 'node:crypto'
import { existsSync, readdirSync } from 'node:fs'
import { mkdir, readdir, readFile, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { type AgentFile, agentOf, changedAgent, newAgentFile } from './agent-file.ts'
import { AgentSecrets } from './agent-secrets.ts'
import { type ConversationFile, changedConversation, conversationOf, EPOCH } from './conversation-file.ts'
import { type LocalChat, localRecordId } from './local-chat.ts'
import { LocalChats } from './local-chats.ts'
import { GitMemory } from './memory/git-memory.ts'
import { MemoryWatch } from './memory/memory-watch.ts'
import { messageRecords } from './message-records.ts'
import { searchChats } from './message-search.ts'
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
import { WholeFiles } from './whole-files.ts'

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
  /**
   * Dates new conversations and is handed to the chats; Date.now unless given.
   */
  now?: () => number
  /** In bytes. */
  largestTranscript?: number
  /**
   * Hears of failures in background work, where no caller is waiting to get the error. Without it
   * they go to the console.
   */
  warn?: (message: string) => void
}

/** Begins the name of a file that is there while an agent is made or deleted. */
const UNFINISHED = '.unfinished-'

/**
 * Returns at once. For an owner the putting right goes on behind it, and close waits for that.
 */
export function openLocalStore(options: LocalStoreOptions): Store {
  return new LocalStore(options)
}

class LocalStore implements Store {
  readonly backend = 'local'
  readonly #folder: string
  readonly #home: string
  readonly #managedPrompts: readonly string[]
  readonly #files: WholeFiles
  readonly #chats: LocalChats
  readonly #now: () => number
  readonly #secrets: AgentSecrets
  /**
   * Updates read an agent's file, change it and write it whole; two at once would lose one of the
   * changes. Making and deleting wait in the same queue.
   */
  readonly #agentWrites = new OneAtATime()
  /** Agents that are being deleted; nothing of theirs may be made anew. */
  readonly #leaving = new Set<string>()
  /**
   * One object per agent, kept so that callers share it and close can wait for its work. The one
   * with which an agent is made isn't kept here.
   */
  readonly #memories = new Map<string, GitMemory>()
  readonly #watches = new Set<MemoryWatch>()
  readonly #warn: (message: string) => void
  /**
   * Settles when the look through the folder after a start is done; that can be before the
   * removals it queued are.
   */
  readonly #opened: Promise<void>

  constructor(options: LocalStoreOptions) {
    const { folder, home, managedPrompts, owner, largestTranscript, now = Date.now, warn = console.warn } = options
    this.#folder = folder
    this.#home = home
    this.#managedPrompts = managedPrompts
    this.#now = now
    this.#files = new WholeFiles(folder)
    this.#secrets = new AgentSecrets(home)
    this.#chats = new LocalChats({
      folder: join(folder, 'conversations'),
      files: this.#files,
      owner,
      now,
      warn,
      newMessageId: this.newMessageId,
      largestTranscript,
    })
    this.#warn = warn
    // Has to come last: this method runs at once up to its first await and uses the files, the
    // chats and the warning set above.
    this.#opened = owner ? this.#putRight() : Promise.resolve()
  }

  /**
   * Sorts by date before it reads the agents themselves, so only those on the page are read in
   * full. One that is deleted in between is left out, and the page is then shorter than its limit.
   */
  async listAgents({ limit = 100, after }: { limit?: number; after?: string } = {}): Promise<Agent[]> {
    const created = await Promise.all((await this.#agentIds()).map(async id => ({ id, at: await this.#createdAt(id) })))
    // Newest first; the ids settle a tie, so that the order, and with it the cursor, stays the
    // same from call to call.
    created.sort((a, b) => compare(b.at, a.at) || compare(a.id, b.id))
    const agents = await Promise.all(
      pageOf(created, limit, after).map(({ id }) => this.retrieveAgent(id).catch(nullWhenNotFound)),
    )
    return agents.filter(agent => agent !== null)
  }

  createAgent(agent: NewAgent): Promise<Agent> {
    return this.#agentWrites.run(async () => {
      const id = `agent-local-${randomUUID()}`
      const file = newAgentFile(id, agent, this.#managedPrompts)
      // The name is given directly because there is no record yet from which it could be read.
      const memory = this.#memoryOf(id, async () => file.name)
      await this.#noted(id, async () => {
        try {
          await memory.create(agent.memory ?? [])
          await this.#chats.add({ id: 'default', agent_id: id, in_context_message_ids: [] })
          // The record comes last: with it the agent exists.
          await this.#files.replace(this.#agentPath(id), JSON.stringify(file))
        } catch (error) {
          // A failure while clearing up is dropped, so that the caller gets the error that began
          // it.
          await this.#removeBelongings(id).catch(() => {})
          throw error
        }
      })
      // The watches learn of the memory only now that the agent exists, and aren't told of the
      // files with which it was made.
      for (const watch of this.#watches) await watch.add(id, memory.folder)
      return this.retrieveAgent(id)
    })
  }

  async retrieveAgent(agentId: string): Promise<Agent> {
    const file = await this.#agentFile(agentId)
    const main = await this.#chats.find({ agent_id: agentId, conversation_id: 'default' })
    // An agent whose main chat has no files has an empty context, not an error.
    const message_ids = (await main?.record())?.in_context_message_ids ?? []
    return agentOf(file, this.#managedPrompts, { created_at: await this.#createdAt(agentId), message_ids })
  }

  async updateAgent(agentId: string, update: AgentUpdate): Promise<Agent> {
    await this.#agentWrites.run(async () => {
      const old = await this.#agentFile(agentId)
      const changed = changedAgent(old, update, this.#managedPrompts)
      await this.#files.replace(this.#agentPath(agentId), JSON.stringify(changed))
      // A memory that isn't there yet takes the name when it is made.
      if (changed.name !== old.name)
        await this.memory(agentId)
          .nameAuthor()
          .catch(() => {})
    })
    // Read after the queue has let go, so a change that waited behind this one may already be in
    // the answer.
    return this.retrieveAgent(agentId)
  }

  async deleteAgent(agentId: string): Promise<void> {
    await this.#agentWrites.run(async () => {
      // Rejects an unknown agent before anything is noted. It must come before the removal, during
      // which this same check fails for the agent.
      await this.#agentFile(agentId)
      await this.#noted(agentId, () => this.#remove(agentId))
    })
  }

  async #remove(agentId: string): Promise<void> {
    // From here on lookups say that the agent isn't found, although its file is there until the
    // last step. So a late message can't make its main chat again while the files go.
    this.#leaving.add(agentId)
    try {
      await this.#removeBelongings(agentId)
      await this.#secrets.forget(agentId)
      // The record goes last: until then the agent can be deleted again.
      await this.#files.remove(this.#agentPath(agentId))
    } finally {
      // Also after a failure: the record is then still there, and the agent has to be found for
      // another try. After success the missing file gives the same answer as the set did.
      this.#leaving.delete(agentId)
    }
  }

  /** Makes or removes an agent. When that is cut off, the next start removes what there is of it. */
  async #noted(agentId: string, work: () => Promise<void>): Promise<void> {
    const note = join(this.#folder, UNFINISHED + agentId)
    // The first agent of all may come before the folder exists. Only the owner of the process can
    // enter a folder made here.
    await mkdir(this.#folder, { recursive: true, mode: 0o700 })
    await writeFile(note, '')
    try {
      await work()
    } finally {
      // Runs when the work fails too, so a note that outlasts it means the process ended midway.
      await rm(note, { force: true })
    }
  }

  async listConversations(agentId: string, query: ConversationQuery = {}): Promise<Conversation[]> {
    const { limit = 100, after, order = 'desc', archive_status, include_hidden } = query
    // Without an archive_status only chats that aren't archived pass, since archived is then
    // compared with false.
    const chats = (await this.#chats.of(agentId))
      .filter(chat => chat.id !== 'default' && (include_hidden || !chat.hidden))
      .filter(chat => archive_status === 'all' || chat.archived === (archive_status === 'archived'))
      .sort((a, b) => compare(a.created, b.created) || compare(a.id, b.id))
    // Reversed after the sorting, so chats of the same moment swap as well and both orders are
    // exact mirrors of each other.
    if (order === 'desc') chats.reverse()
    // The page is cut from the light list first; only its chats are then looked up for their
    // records. One that has gone since comes back as null and is dropped.
    const page = await Promise.all(
      pageOf(chats, limit, after).map(({ id }) => this.#chats.find({ conversation_id: id })),
    )
    return Promise.all(page.filter(chat => chat !== null).map(async chat => conversationOf(await chat.record())))
  }

  async createConversation(agentId: string, fields: ConversationFields = {}): Promise<Conversation> {
    await this.#agentFile(agentId)
    // A change needs a whole record to begin with, so an empty id fills the gap and is taken out
    // again before the chats give the new one its own.
    const plain = { id: '', agent_id: agentId, in_context_message_ids: [] }
    const { id: _, ...record } = changedConversation(plain, fields, new Date(this.#now()).toISOString())
    return conversationOf(await (await this.#chats.add(record)).record())
  }

  /**
   * A main chat without files is described but not written, since reading must leave the disk as
   * it is.
   */
  async retrieveConversation(chat: Chat): Promise<Conversation> {
    const found = await this.#chats.find(chat)
    return conversationOf(found ? await found.record() : await this.#unwrittenMainChat(chat))
  }

  async updateConversation(chat: Chat, update: ConversationFields): Promise<Conversation> {
    return conversationOf(await (await this.#chat(chat)).update(update))
  }

  async forkConversation(chat: Chat): Promise<Conversation> {
    const copy = await this.#chats.fork(await this.#chat(chat))
    return conversationOf(await copy.record())
  }

  async listMessages(chat: Chat, query: MessageQuery): Promise<MessagePage> {
    const found = await this.#chats.find(chat)
    if (found) return found.page(query)
    // Called for its check alone: it throws for a chat that doesn't exist and passes for a main
    // chat without files, which has no messages.
    await this.#unwrittenMainChat(chat)
    return { messages: [], has_more: false, next_before: null }
  }

  async appendMessages(chat: Chat, messages: StoredMessage[]): Promise<void> {
    await (await this.#chat(chat)).append(messages)
  }

  async activeMessages(chat: Chat, room?: number): Promise<StoredMessage[]> {
    const found = await this.#chats.find(chat)
    if (found) return found.activeMessages(room)
    await this.#unwrittenMainChat(chat)
    return []
  }

  /**
   * An unknown chat gives no messages here instead of an error, unlike the other ways to read
   * them.
   */
  async *messagesFrom(chat: Chat, messageId: string): AsyncGenerator<StoredMessage> {
    const found = await this.#chats.find(chat)
    if (found) yield* found.messagesFrom(messageId)
  }

  async compact(chat: Chat, compaction: Compaction): Promise<StoredMessage> {
    return (await this.#chat(chat)).compact(this.newMessageId(), compaction)
  }

  /**
   * Without a conversationId the comparison sets each chat's id against itself, so all chats that
   * aren't hidden are searched. Archived ones are included, which is how messages moved out of a
   * large transcript are still found.
   */
  async searchMessages(
    agentId: string,
    query: string,
    limit: number,
    conversationId?: string,
    withDays = false,
  ): Promise<SearchHit[]> {
    await this.#agentFile(agentId)
    // A hidden conversation is a program's own work, in which nobody spoke.
    const chats = (await this.#chats.of(agentId)).filter(
      chat => !chat.hidden && (conversationId ?? chat.id) === chat.id,
    )
    return searchChats(chats, query, limit, withDays)
  }

  /**
   * Handed to the chats as a bare function, so it must not use this.
   */
  newMessageId(): string {
    return `ui-msg-${randomUUID()}`
  }

  recordId(messageId: string, part: number): string {
    return localRecordId(messageId, part)
  }

  /**
   * Uses the same numbering as recordId and the pages, so that a record has one id however it is
   * reached.
   */
  messageRecords(message: StoredMessage) {
    return messageRecords(message, localRecordId)
  }

  /**
   * Null means either that no prompt was saved or that the chat has no files.
   */
  async readSystemPrompt(chat: Chat): Promise<CompiledPrompt | null> {
    return (await (await this.#chats.find(chat))?.readPrompt()) ?? null
  }

  async saveSystemPrompt(chat: Chat, prompt: CompiledPrompt): Promise<void> {
    await (await this.#chat(chat)).savePrompt(prompt)
  }

  memory(agentId: string): GitMemory {
    let memory = this.#memories.get(agentId)
    if (!memory) {
      // Asks for the name when it is needed, so a rename counts without a new object.
      memory = this.#memoryOf(agentId, async () => (await this.#agentFile(agentId)).name)
      // Stored before the mending begins, so a second call gets the same object and starts no
      // second repair. The caller gets it while that repair is still going on.
      this.#memories.set(agentId, memory)
      memory.mend().catch(error => this.#warn(`The memory of ${agentId} can't be put right: ${error.message}`))
    }
    return memory
  }

  watchMemory(listener: (agentId: string, paths: string[]) => void): () => void {
    const watch = new MemoryWatch(listener)
    this.#watches.add(watch)
    const addAll = async () => {
      for (const id of await this.#agentIds()) {
        // The listener may have stopped while the folders before this one were added; a closed
        // watch must not be given more.
        if (this.#watches.has(watch)) await watch.add(id, this.#memoryFolder(id))
      }
    }
    // Without a list of agents the runtime's own changes are still told.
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

  /**
   * Later steps rest on earlier ones. Queued changes to agents can still touch chats, so those are
   * awaited first, and the look after a start may still open memories, so the list of memories is
   * read only when that is over.
   */
  async close(): Promise<void> {
    for (const watch of this.#watches) watch.close()
    this.#watches.clear()
    await this.#agentWrites.idle()
    await this.#chats.idle()
    await this.#opened
    await Promise.all([...this.#memories.values()].map(memory => memory.idle()))
  }

  /** The chat for a change; a main chat that has no files yet gets them. */
  async #chat(chat: Chat): Promise<LocalChat> {
    return (await this.#chats.find(chat)) ?? this.#chats.add(await this.#unwrittenMainChat(chat))
  }

  /** Every agent has a main chat, also one whose files don't. */
  async #unwrittenMainChat({ agent_id, conversation_id }: Chat): Promise<ConversationFile> {
    if (conversation_id !== 'default' || !agent_id) throw new NotFound(`Conversation ${conversation_id} not found`)
    await this.#agentFile(agent_id)
    return { id: 'default', agent_id, in_context_message_ids: [], created_at: await this.#createdAt(agent_id) }
  }

  /** After a process that was killed. */
  async #putRight(): Promise<void> {
    // Read without waiting, so the ids are in the set before the constructor returns and no call
    // can meet a half-made agent.
    for (const id of unfinishedAgents(this.#folder)) {
      this.#leaving.add(id)
      // Noted anew, so that a removal which is itself cut off is taken up at the next start. It
      // isn't awaited: other agents needn't wait for it to be found.
      const removed = this.#agentWrites.run(() => this.#noted(id, () => this.#remove(id)))
      removed.catch(error => this.#warn(`What is left of ${id} can't be removed: ${error.message}`))
    }
    // Each memory is put right when it is opened.
    for (const id of await this.#agentIds().catch(() => [])) if (!this.#leaving.has(id)) this.memory(id)
  }

  /**
   * File names are ids in base64url: YWdlbnQtbG9jYWwtMQ.json stands for agent-local-1. Other files
   * decode to something that doesn't fit the pattern and are passed over.
   */
  async #agentIds(): Promise<string[]> {
    const names = await readdir(join(this.#folder, 'agents')).catch(error => {
      // Before the first agent there is no folder, which means an empty list. Another failure is
      // passed on, as it would otherwise look as if there were no agents.
      if (isMissing(error)) return []
      throw error
    })
    return names
      .filter(name => name.endsWith('.json'))
      .map(name => Buffer.from(name.slice(0, -'.json'.length), 'base64url').toString())
      .filter(id => /^agent-[\w-]+$/.test(id))
  }

  async #agentFile(agentId: string): Promise<AgentFile> {
    // Comes before the reading because the file of an agent being deleted is still there.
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
    // Looks the chat up directly. The way that makes up a missing main chat asks for this date
    // itself and would go round in circles.
    const main = await this.#chats.find({ agent_id: agentId, conversation_id: 'default' })
    // A record without a date counts as EPOCH. Then the birth time of the agent's file serves, and
    // EPOCH itself only when there is no such file.
    if (main && main.created !== EPOCH) return main.created
    const file = await stat(this.#agentPath(agentId)).catch(() => null)
    return file ? file.birthtime.toISOString() : EPOCH
  }

  /**
   * Takes everything but the secrets and the record, for a deletion and for a creation that
   * failed. The watches let go before the folder does, and running work of the memory is awaited
   * so that it doesn't write into a folder being removed.
   */
  async #removeBelongings(agentId: string): Promise<void> {
    await this.#chats.removeOf(agentId)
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
      // Goes through the watches at the moment of the change, so one that was added after the
      // memory was opened is told too.
      changed: paths => {
        for (const watch of this.#watches) watch.note(agentId, paths)
      },
    })
  }

  #memoryFolder(agentId: string): string {
    // Here the id is used as a folder name as it stands, not encoded as elsewhere. An id such as
    // ../x would lead out of the folder and is treated as not found.
    if (!/^[\w-]+$/.test(agentId)) throw new NotFound(`Agent ${agentId} not found`)
    return join(this.#folder, 'memfs', agentId, 'memory')
  }

  #reviews(agentId: string): string {
    return join(this.#home, 'memory-reviews', agentId)
  }

  #agentPath(agentId: string): string {
    return join(this.#folder, 'agents', `${Buffer.from(agentId).toString('base64url')}.json`)
  }
}

/**
 * Cuts the mark off the name: .unfinished-agent-local-1 gives agent-local-1. The note's content is
 * empty, as its name says all.
 */
function unfinishedAgents(folder: string): string[] {
  if (!existsSync(folder)) return []
  const names = readdirSync(folder).filter(name => name.startsWith(UNFINISHED))
  return names.map(name => name.slice(UNFINISHED.length))
}

/**
 * Compares character by character without regard to language, which puts ISO dates of the same
 * form in order of time.
 */
function compare(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}

/** After an item that is gone, the list begins anew. */
function pageOf<T extends { id: string }>(items: T[], limit: number, after: string | undefined): T[] {
  // With a, b, c and after b the index is 1 and the page starts at 2, with c. An unknown id gives
  // -1, so the start is 0.
  const start = after === undefined ? 0 : items.findIndex(item => item.id === after) + 1
  return items.slice(start, start + limit)
}

/**
 * Turns only a missing item into null. An unreadable file still fails the whole list instead of
 * silently shortening it.
 */
function nullWhenNotFound(error: unknown): null {
  if (error instanceof NotFound) return null
  throw error
}
