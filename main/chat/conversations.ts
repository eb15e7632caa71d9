// A companion's chats: the lists of them, and what the person changes about one.
import type { AgentClient, ConversationRecord } from '#letta-client'
import { mainChatAgent } from '../../bridge/chat/main-chat.ts'
import type { ConversationSummary } from '../../bridge/records/chat.ts'
import { startsFresh } from '../companions/starts-fresh.ts'
import type { Live } from '../live/live.ts'
import { PAGE, readPages } from '../live/record-pages.ts'
import { type BotRoutes, channelsOfChats, unlistedChats } from './bot-chats.ts'
import {
  historyVolumeOf,
  mainChatSummary,
  shownTitle,
  toConversationSummary,
  withChannel,
} from './conversation-summary.ts'
import { projectHistory } from './history/chat-rows.ts'
import { readMessages } from './history/message-pages.ts'
import { assertWritableConversation } from './writable.ts'

const HISTORY_PAGES = 100
/**
 * Counted from the last full reading; reading the newest page in between doesn't start it again.
 */
const FULL_LIST_EVERY_MS = 120_000
/** Messages that are read of a chat without a title, to see whether it has anything to show. */
const PROBED_MESSAGES = 5

interface ConversationServices {
  /** Ends whatever runs in a chat that is about to go; never fails. */
  stopBeforeRemoval(chatId: string): Promise<void>
  botRoutes: BotRoutes
}

/**
 * Kept as the backend gave it, archived or empty chats included, because each use filters for
 * itself.
 */
interface Listing {
  records: ConversationRecord[]
  at: number
  /** Of another connection the list says nothing. */
  client: AgentClient
}

/**
 * Lists are built from records, and turning a record into a summary also stores it in
 * `live.conversations`, so listing has that side effect. Changes go through `#changing`, which
 * drops the remembered listings; a new method that changes a chat should do the same.
 */
export class Conversations {
  readonly #live: Live
  readonly #services: ConversationServices
  /** The last full listing of each companion. */
  #listings = new Map<string, Listing>()

  constructor(live: Live, services: ConversationServices) {
    this.#live = live
    this.#services = services
  }

  /** The main chat first, then the others, newest first. */
  async listConversations(agentId: string): Promise<ConversationSummary[]> {
    const client = await this.#live.connection.ensureClient()
    // Only a failed listing makes the whole call fail. Without the agent's record the main chat
    // shows its last known model, and without routes the chats keep the channel they had.
    const [records, agent, channels] = await Promise.all([
      this.#fullListing(agentId),
      client.agents.retrieve(agentId).catch(() => null),
      channelsOfChats(this.#live, this.#services.botRoutes, agentId),
    ])
    const main = await mainChatSummary(this.#live, agentId, agent)
    // A chat with neither title nor message is left out at once. One with a blank or missing title
    // is probed next, so that messages which show nothing don't put it in the list.
    const begun = records.filter(record => !record.archived && (record.summary || record.last_message_at))
    const hasRows = await Promise.all(begun.map(record => record.summary?.trim() || this.#hasRows(record.id)))
    // This compares with the unfiltered records, so a chat that was just left out as empty isn't
    // fetched again because it has a route.
    const unlisted = await unlistedChats(this.#live, agentId, [...(channels?.keys() ?? [])], records)
    const chats = [main, ...this.#newestFirst([...begun.filter((_, index) => hasRows[index]), ...unlisted])]
    // Null means unknown and leaves the remembered channels alone, while an empty map takes them
    // away.
    return channels
      ? chats.map(chat => withChannel(this.#live, chat, channels.get(chat.main ? 'default' : chat.id)))
      : chats
  }

  async listArchivedConversations(agentId: string): Promise<ConversationSummary[]> {
    const { conversations } = await this.#live.connection.ensureClient()
    const records = await readPages(page =>
      conversations.list({ agentId, archiveStatus: 'archived', order: 'desc', ...page }),
    )
    return this.#newestFirst(records.filter(record => record.archived === true && !historyVolumeOf(record)))
  }

  /** What a recovery kept of older chats, to be read only. */
  async listHistory(agentId: string): Promise<ConversationSummary[]> {
    const { conversations } = await this.#live.connection.ensureClient()
    const records = await readPages(
      page => conversations.list({ agentId, archiveStatus: 'all', order: 'asc', ...page }),
      HISTORY_PAGES,
    )
    const volumes = records.filter(historyVolumeOf).map(record => toConversationSummary(this.#live, record))
    // Parts are compared as numbers, so part 10 comes after part 2. The filter and the summary
    // read the same tags, so `history` is set on each of these.
    return volumes.sort((a, b) => a.history!.of.localeCompare(b.history!.of) || a.history!.part - b.history!.part)
  }

  async renameConversation(chatId: string, title: string): Promise<ConversationSummary> {
    refuseMainChat(chatId, "The main chat can't be renamed.")
    return this.#update(chatId, { summary: title.trim() })
  }

  async archiveConversation(chatId: string): Promise<void> {
    refuseMainChat(chatId, "The main chat can't be archived.")
    // Whatever runs must end before the chat is archived. The summary is deleted only after the
    // update, because the update stores it once more; if the update fails, the chat keeps its
    // summary and folder.
    await this.#services.stopBeforeRemoval(chatId)
    await this.#update(chatId, { archived: true })
    this.#live.conversations.delete(chatId)
    startsFresh(this.#live, chatId)
    // The chat is archived by now, so a route that can't be released doesn't turn that into a
    // failure.
    if (this.#live.settings.channelsUsed()) await this.#services.botRoutes.releaseArchivedChat(chatId).catch(() => {})
  }

  async restoreConversation(chatId: string): Promise<ConversationSummary> {
    refuseMainChat(chatId, 'The main chat is never archived.')
    return this.#announced(await this.#update(chatId, { archived: false }))
  }

  async forkConversation(chatId: string): Promise<ConversationSummary> {
    const { conversations } = await this.#live.connection.ensureClient()
    await assertWritableConversation(this.#live, chatId)
    // Copying and naming count as one change, so the listings are forgotten even when a step after
    // the copying fails.
    const record = await this.#changing(async () => {
      const copy = await this.#copyOf(chatId)
      if (!copy?.id) throw new Error("The chat couldn't be forked: the runtime returned no new chat.")
      startsFresh(this.#live, copy.id)
      const summary = `${shownTitle(this.#live, chatId)} (fork)`
      // The copy exists already, so if it can't be named it is returned with the title it has.
      return conversations.update(copy.id, { summary }).catch(() => conversations.retrieve(copy.id))
    })
    return this.#announced(toConversationSummary(this.#live, record))
  }

  async #copyOf(chatId: string): Promise<ConversationRecord | undefined> {
    const agent_id = mainChatAgent(chatId)
    if (agent_id === null) return (await this.#live.connection.ensureClient()).conversations.fork(chatId)
    // The main chat is addressed as `default` together with its companion, since that name alone
    // doesn't tell whose chat is meant.
    const body = { conversation_id: 'default', body: { agent_id } }
    const reply = await this.#live.control.request('conversation_fork', body)
    return reply.conversation as ConversationRecord | undefined
  }

  /** To be called after every change of the list that is made elsewhere. */
  forgetListings(): void {
    // A new map, so that a listing under way keeps what it read to itself.
    this.#listings = new Map()
  }

  async #changing<Result>(change: () => Promise<Result>): Promise<Result> {
    try {
      // Awaited here so that `finally` runs after the change has ended; otherwise a list read
      // meanwhile could be remembered without it. A failed change forgets the listings too, as it
      // may have got through in part.
      return await change()
    } finally {
      this.forgetListings()
    }
  }

  async #update(chatId: string, fields: { summary?: string; archived?: boolean }): Promise<ConversationSummary> {
    const { conversations } = await this.#live.connection.ensureClient()
    return toConversationSummary(this.#live, await this.#changing(() => conversations.update(chatId, fields)))
  }

  #announced(conversation: ConversationSummary): ConversationSummary {
    this.#live.emit({ type: 'conversation.updated', conversation })
    return conversation
  }

  #newestFirst(records: ConversationRecord[]): ConversationSummary[] {
    const summaries = records.map(record => toConversationSummary(this.#live, record))
    // A chat without any date has 0 and so comes last.
    return summaries.sort((a, b) => b.updatedAt - a.updatedAt)
  }

  /** For a while after a full listing only its newest page is read again. */
  async #fullListing(agentId: string): Promise<ConversationRecord[]> {
    const client = await this.#live.connection.ensureClient()
    const { conversations } = client
    const { now } = this.#live.clock
    const listings = this.#listings
    const last = listings.get(agentId)
    // A listing from another client is ignored, because after a new connection its chats may not
    // exist there.
    if (last?.client === client && now() - last.at < FULL_LIST_EVERY_MS) {
      const newest = await conversations.list({ agentId, limit: PAGE, order: 'desc' })
      // A short page is the whole list: what it lacks is gone.
      if (newest.length < PAGE) return newest
      const known = new Set(newest.map(record => record.id))
      // Fresh records win over remembered ones with the same id. If 101 chats are remembered and
      // one new chat heads the page, the result has 102. An older chat removed elsewhere can
      // linger until the next full reading.
      return [...newest, ...last.records.filter(record => !known.has(record.id))]
    }
    const records = await readPages(page => conversations.list({ agentId, order: 'desc', ...page }))
    // Stored only once the pages have all been read, so a failed reading leaves the earlier
    // listing in place.
    listings.set(agentId, { records, at: now(), client })
    return records
  }

  /** A chat that can't be read counts as one with something in it. */
  async #hasRows(chatId: string): Promise<boolean> {
    try {
      // Only the newest few are looked at: if none of them gives a row, the chat counts as empty
      // even if older ones would.
      const { messages } = await readMessages(this.#live, chatId, { limit: PROBED_MESSAGES, order: 'desc' })
      return projectHistory(messages).length > 0
    } catch {
      return true
    }
  }
}

/**
 * Called before any request is made, so a refused change leaves the backend and the listings
 * untouched.
 */
function refuseMainChat(chatId: string, refusal: string): void {
  if (mainChatAgent(chatId) !== null) throw new Error(refusal)
}
