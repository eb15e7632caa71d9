/*
 * Holds one LocalChat for each chat folder, and finds, adds, forks and removes them. Loading of
 * all folders begins in the constructor and goes on in the background. Until it ends, lookups go
 * through a map of opening promises, afterwards through the finished map, so that both share the
 * same objects. New chats, forks and archives all go through `add`, which fills a folder before it
 * registers the chat.
 */
import { randomUUID } from 'node:crypto'
import { mkdir, readdir } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { type ConversationFile, changedConversation, MANIFEST } from './conversation-file.ts'
import { copyTranscript } from './copy-transcript.ts'
import { LocalChat, readRecordNow } from './local-chat.ts'
import type { Chat } from './store.ts'
import { takingTurns } from './taking-turns.ts'
import { type WholeFiles, writeDurably } from './whole-files.ts'

export interface LocalChatsOptions {
  /** Holds a folder for each chat and nothing else. */
  folder: string
  files: WholeFiles
  /** Whether what a killed process left may be put right. */
  owner: boolean
  now: () => number
  warn: (message: string) => void
  newMessageId: () => string
  largestTranscript?: number | undefined
}

/** So many chats keep their record, and the places of their messages, in memory. */
const WARM_CHATS = 24
const AT_ONCE = 16

/** Every chat of every agent in the store. */
export class LocalChats {
  readonly #options: LocalChatsOptions
  /** By the name of their folder. */
  readonly #all: Promise<Map<string, LocalChat>>
  /**
   * Listing and opening the folders both wait for this.
   */
  readonly #swept: Promise<void>
  /** While not all are open: what is wanted first doesn't wait for the rest. */
  #opening: Map<string, Promise<LocalChat>> | null = new Map()
  readonly #warm = new Set<LocalChat>()

  constructor(options: LocalChatsOptions) {
    this.#options = options
    this.#swept = options.owner ? options.files.sweep() : Promise.resolve()
    this.#all = this.#load()
    // Whoever needs the chats is told.
    this.#all.catch(() => {})
  }

  async find(chat: Chat): Promise<LocalChat | null> {
    const name = folderName(chat)
    // During loading a missing or unreadable folder gives null, just as it is absent from the
    // finished map later.
    const found = this.#opening
      ? await this.#openOnce(this.#opening, name).catch(() => null)
      : (await this.#all).get(name)
    // Only the folder name of a default chat contains the agent. Any other is found by its
    // conversation id alone, so its agent is compared here.
    if (!found || (chat.agent_id && found.agentId !== chat.agent_id)) return null
    this.#warmUp(found)
    return found
  }

  async of(agentId: string): Promise<LocalChat[]> {
    return [...(await this.#all).values()].filter(chat => chat.agentId === agentId)
  }

  /** `fill` adds files to the new chat's folder, and what they change in its record. */
  async add(
    plain: Omit<ConversationFile, 'id'> & { id?: string },
    fill?: (folder: string, id: string) => Promise<Partial<ConversationFile>>,
  ): Promise<LocalChat> {
    const now = this.#isoNow()
    const id = plain.id ?? `local-conv-${randomUUID()}`
    const name = folderName({ agent_id: plain.agent_id, conversation_id: id })
    let record: ConversationFile = { ...plain, id, created_at: plain.created_at ?? now, updated_at: now }
    // `fill` can change the record, so the chat is opened only after this, with the same record
    // that was written.
    await this.#options.files.put(join(this.#options.folder, name), async folder => {
      await mkdir(folder, { mode: 0o700 })
      record = { ...record, ...(await fill?.(folder, id)) }
      await writeDurably(join(folder, 'conversation.json'), JSON.stringify(record))
      await writeDurably(join(folder, 'manifest.json'), JSON.stringify(MANIFEST))
    })
    const chat = this.#open(record, name)
    // Entered before the wait for loading, so that a lookup in the meantime gets this object and
    // doesn't open a second one.
    this.#opening?.set(name, Promise.resolve(chat))
    ;(await this.#all).set(name, chat)
    return chat
  }

  /** An ordinary chat with the same history under new ids. */
  fork(source: LocalChat): Promise<LocalChat> {
    const { newMessageId } = this.#options
    // Runs among the source's own writes: no append or compaction can come between reading its
    // record and copying its transcript.
    return source.writes.run(async () => {
      // What is picked out here isn't inherited, so the fork gets its own id and creation time and
      // is neither archived nor hidden.
      const { id: _, archived, archived_at, created_at, tags, hidden, ...kept } = await source.record()
      return this.add(kept, async (folder, conversationId) => {
        const path = join(folder, 'messages.jsonl')
        const newIds = await copyTranscript(source.transcript, path, { conversationId, newMessageId })
        // An active id whose message wasn't copied is dropped: of m1 and m3, with only m1 in the
        // transcript, one new id remains.
        return { in_context_message_ids: kept.in_context_message_ids.flatMap(old => newIds.get(old) ?? []) }
      })
    })
  }

  async removeOf(agentId: string): Promise<void> {
    const all = await this.#all
    for (const [name, chat] of all) {
      if (chat.agentId !== agentId) continue
      // Out of the map before its folder goes, so that no lookup finds a chat during its removal.
      all.delete(name)
      this.#warm.delete(chat)
      await chat.remove()
    }
  }

  /** Completes when nothing is being written. */
  async idle(): Promise<void> {
    const all = await this.#all.catch(() => new Map<string, LocalChat>())
    await Promise.all([...all.values()].map(chat => chat.writes.idle()))
  }

  async #load(): Promise<Map<string, LocalChat>> {
    const { folder, warn } = this.#options
    const opening = this.#opening!
    await this.#swept
    // A store without this folder has no chats yet; any other error fails the whole loading.
    const items = await readdir(folder, { withFileTypes: true }).catch(error => {
      if (isMissing(error)) return []
      throw error
    })
    const names = items.filter(item => item.isDirectory()).map(item => item.name)
    const chats = new Map<string, LocalChat>()
    const load = async (name: string) => {
      try {
        chats.set(name, await this.#openOnce(opening, name))
      } catch (error) {
        // One unreadable chat is left out with a warning, and the others still load.
        warn(`The chat in ${join(folder, name)} can't be read: ${(error as Error).message}`)
      }
    }
    const othersGoOn = takingTurns()
    // Each record is read synchronously, so the work is split: 40 folders make batches of 16, 16
    // and 8, with a wait after each.
    for (let start = 0; start < names.length; start += AT_ONCE) {
      await Promise.all(names.slice(start, start + AT_ONCE).map(load))
      await othersGoOn()
    }
    this.#opening = null
    return chats
  }

  /** Two that stood for one folder would overwrite each other's changes. */
  #openOnce(opening: Map<string, Promise<LocalChat>>, name: string): Promise<LocalChat> {
    const opened = opening.get(name) ?? this.#openFirst(name)
    // The promise is stored before anything is awaited, so a second caller finds it even while the
    // first is still opening the folder.
    opening.set(name, opened)
    return opened
  }

  async #openFirst(name: string): Promise<LocalChat> {
    await this.#swept
    const record = readRecordNow(join(this.#options.folder, name))
    const chat = this.#open(record, name)
    // Looks for the newest active message at the end of the transcript, which spares most starts
    // the full mending.
    const isWhole = () => chat.transcript.endsWell(record.in_context_message_ids.at(-1))
    if (this.#options.owner && !isWhole()) await chat.mend()
    // Otherwise a start would keep the long records of all chats in memory, not just those of the
    // warm ones.
    chat.rest()
    return chat
  }

  #open(record: ConversationFile, name: string): LocalChat {
    const { folder, files, now, largestTranscript } = this.#options
    return new LocalChat(join(folder, name), record, {
      files,
      now,
      largestTranscript,
      moveOlder: (chat, until) => this.#archiveOlder(chat, until),
    })
  }

  /** The older part of a chat's transcript becomes an archived chat, where the search still finds it. */
  async #archiveOlder(chat: LocalChat, until: number): Promise<void> {
    const { summary, created_at } = await chat.record()
    const title = `${summary || (chat.id === 'default' ? 'Main chat' : 'Chat')} (earlier messages)`
    const plain = { id: '', agent_id: chat.agentId, in_context_message_ids: [], ...(created_at && { created_at }) }
    // The id is taken out again so that `add` makes a new one. The empty list of active messages
    // means that all in the archive are active.
    const { id: _, ...record } = changedConversation(plain, { summary: title, archived: true }, this.#isoNow())
    // The archive is complete before the chat's own transcript is shortened; a kill in between
    // leaves the older part in both places, not in neither.
    await this.add(record, async (folder, conversationId) => {
      await copyTranscript(chat.transcript, join(folder, 'messages.jsonl'), { conversationId, until })
      return {}
    })
  }

  /** The chats used last keep what they have read. */
  #warmUp(chat: LocalChat): void {
    // A set keeps the order of insertion, so taking the chat out and adding it again makes it the
    // newest. When a 25th comes in, the first in the set is the one unused for longest.
    this.#warm.delete(chat)
    this.#warm.add(chat)
    if (this.#warm.size <= WARM_CHATS) return
    const [coldest] = this.#warm
    this.#warm.delete(coldest!)
    coldest!.rest()
  }

  #isoNow(): string {
    return new Date(this.#options.now()).toISOString()
  }
}

/**
 * Each agent can have a chat called `default`, so that name needs the agent's id to be unique. The
 * encoding leaves only characters that may stand in a file name.
 */
function folderName({ agent_id, conversation_id }: Chat): string {
  const key = conversation_id === 'default' ? `default:${agent_id}` : `conversation:${conversation_id}`
  return Buffer.from(key).toString('base64url')
}
