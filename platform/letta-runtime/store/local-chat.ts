import { readFileSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '../../../ground/error-code.ts'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { type ConversationFile, changedConversation, EPOCH } from './conversation-file.ts'
import { copyTranscript } from './copy-transcript.ts'
import { storedForm } from './message-file.ts'
import { messageRecords } from './message-records.ts'
import { ContextReader } from './message-size.ts'
import {
  type Compaction,
  type CompiledPrompt,
  type ConversationFields,
  type MessagePage,
  type MessageQuery,
  type MessageRecord,
  NotFound,
  type StoredMessage,
} from './store.ts'
import { type Line, type NewEntry, Transcript } from './transcript.ts'
import type { WholeFiles } from './whole-files.ts'

/** Others don't read a larger file. */
const LARGEST_TRANSCRIPT = 128 * 1024 * 1024

const RECORD = 'conversation.json'
/** So many records are looked through before the places of all messages are learnt. */
const NEAR = 1000
/**
 * A page is one message on the wire, which its reader takes in at once. After so much text it ends early, which photos
 * reach soon, but not before it has a few records: whoever reads on from one of them must get further.
 */
const LARGE_PAGE = 8 * 1024 * 1024
const FEW = 4
/** A record that lists no more messages stays in memory, where each listing finds it. */
const SHORT_RECORD = 100

export interface LocalChatOptions {
  files: WholeFiles
  now: () => number
  largestTranscript?: number | undefined
  /** Keeps the older part of a transcript, up to the line at `until`, somewhere else. */
  moveOlder: (chat: LocalChat, until: number) => Promise<void>
}

/** Holds for these ids in a transcript of this size. */
interface Span {
  ids: ReadonlySet<string>
  size: number
  first: number
  last: number
}

const lengthOf = (record: MessageRecord) => JSON.stringify(record).length

/** Each record of a message has an id of its own; the first has the message's. */
export function localRecordId(messageId: string, part: number): string {
  return part === 0 ? messageId : `${messageId}:${part}`
}

/**
 * One chat's folder. Its record lists the active messages. They are entered there before they are written to the
 * transcript, so that a kill in between leaves an id too many, which the next start removes, and never a lost message.
 * No further file may lie there: backups would refuse all chats of its companion.
 */
export class LocalChat {
  readonly id: string
  readonly agentId: string
  readonly folder: string
  readonly transcript: Transcript
  readonly writes = new OneAtATime()
  /** For the order and filter of listings. */
  created: string
  archived: boolean
  hidden: boolean
  readonly #options: LocalChatOptions
  readonly #files: WholeFiles
  readonly #now: () => number
  #removed = false
  /** Nothing of the transcript can move out until there is a new summary. */
  #isAllActive = false
  #record: ConversationFile | null = null
  #saves = 0
  #active: { of: ConversationFile; ids: ReadonlySet<string> } | null = null
  #span: Span | null = null

  constructor(folder: string, record: ConversationFile, options: LocalChatOptions) {
    this.id = record.id
    this.agentId = record.agent_id
    this.folder = folder
    this.transcript = new Transcript(join(folder, 'messages.jsonl'), record.id)
    this.#options = options
    this.#files = options.files
    this.#now = options.now
    this.created = record.created_at ?? EPOCH
    this.archived = record.archived === true
    this.hidden = record.hidden === true
    this.#record = record
  }

  async record(): Promise<ConversationFile> {
    while (!this.#record) {
      const saves = this.#saves
      const record = await readRecord(this.folder)
      // If the record was saved during the reading, the read one may be the old one: it is read again.
      if (saves === this.#saves) this.#record ??= record
    }
    return this.#record
  }

  /** Lets go of everything large that can be read again. */
  rest(): void {
    if (this.#record && this.#record.in_context_message_ids.length > SHORT_RECORD) this.#record = null
    this.#active = null
    this.#span = null
    this.transcript.forgetPlaces()
  }

  /** Puts right what a killed process left, and writes nothing when all is well. */
  mend(): Promise<void> {
    return this.writes.run(async () => {
      await this.transcript.mend()
      const record = await this.record()
      const newest = record.in_context_message_ids.at(-1)
      if (newest === undefined) return
      for await (const { entry } of this.transcript.backward()) if (entry.message.id === newest) return
      const places = await this.transcript.places()
      const stored = record.in_context_message_ids.filter(id => places.has(id))
      await this.#save({ ...record, in_context_message_ids: stored })
    })
  }

  update(fields: ConversationFields): Promise<ConversationFile> {
    return this.writes.run(async () => {
      const changed = changedConversation(await this.record(), fields, this.#isoNow())
      await this.#save(changed)
      return changed
    })
  }

  remove(): Promise<void> {
    return this.writes.run(async () => {
      this.#removed = true
      await this.#files.remove(this.folder)
    })
  }

  append(messages: StoredMessage[]): Promise<void> {
    if (messages.length === 0) return Promise.resolve()
    return this.writes.run(async () => {
      await this.#makeRoom(messages)
      const before = await this.record()
      const active = await this.#activeIds(before)
      const added = new Set(messages.map(message => message.id).filter(id => !active.has(id)))
      const record = this.#withActive(before, [...active, ...added])
      await this.#write(record)
      try {
        await this.transcript.append(
          messages.map(message => ({ type: 'message', message: storedForm(message) })),
          this.#now(),
        )
      } catch (error) {
        // The next start would put it right too.
        this.#publish(before)
        await this.#write(before).catch(() => {})
        throw error
      }
      this.#publish(record)
    })
  }

  compact(
    messageId: string,
    { summary, firstKeptId, alsoKept = [], stats, hasStrangers }: Compaction,
  ): Promise<StoredMessage> {
    return this.writes.run(async () => {
      const { kept, firstKeptEntryId } = await this.#keptFrom(firstKeptId, new Set(alsoKept))
      const message: StoredMessage = {
        id: messageId,
        role: 'user',
        content: summary,
        timestamp: this.#now(),
        metadata: { compaction: { summary, stats, ...(hasStrangers && { hasStrangers }) } },
      }
      const tokensBefore = Math.max(0, stats.context_tokens_before ?? 0)
      if (this.#removed) throw new NotFound(`Conversation ${this.id} not found`)
      // The entry first: the context stays whole until there is a summary to stand for it.
      const entry: NewEntry = { type: 'compaction', summary, firstKeptEntryId, tokensBefore, message }
      await this.transcript.append([entry], this.#now())
      this.#isAllActive = false
      await this.#save(this.#withActive(await this.record(), [...kept, messageId]))
      return message
    })
  }

  /** The ids of the active messages from this one on, and of the `older` ones; earlier summaries are no longer needed. */
  async #keptFrom(firstKeptId: string | null, older: Set<string>) {
    const kept: string[] = []
    let firstKeptEntryId: string | null = null
    let isOlder = firstKeptId === null
    if (isOlder && older.size === 0) return { kept, firstKeptEntryId }
    for await (const { entry } of this.#lines('desc')) {
      const { id, metadata } = entry.message
      if (isOlder ? older.delete(id) : !metadata?.compaction) kept.push(id)
      if (id === firstKeptId) {
        firstKeptEntryId = entry.id
        isOlder = true
      }
      if (isOlder && older.size === 0) break
    }
    if (!isOlder) throw new Error('The first message to keep is not active.')
    return { kept: kept.reverse(), firstKeptEntryId }
  }

  async activeMessages(room?: number): Promise<StoredMessage[]> {
    const reader = new ContextReader(room)
    for await (const { entry } of this.#lines('desc')) {
      reader.take(entry.message)
      if (reader.isFull) break
    }
    if (reader.isFull) {
      const active = await this.#activeIds(await this.record())
      for (const { entry } of await this.transcript.summaries(active)) reader.take(entry.message)
    }
    return reader.context()
  }

  async *messagesFrom(messageId: string): AsyncGenerator<StoredMessage> {
    const places = await this.transcript.places()
    for await (const { at, entry } of this.transcript.forward(places.get(messageId))) {
      if (entry.type === 'message' && places.get(entry.message.id) === at) yield entry.message
    }
  }

  async page({ limit, order, before, after }: MessageQuery): Promise<MessagePage> {
    const [from, until] = order === 'desc' ? [before, after] : [after, before]
    const messages: MessageRecord[] = []
    let length = 0
    let has_more = false
    for await (const record of this.#records(order, from)) {
      if (record.id === until) break
      if (messages.length === limit || (length > LARGE_PAGE && messages.length >= FEW)) {
        has_more = true
        break
      }
      messages.push(record)
      length += lengthOf(record)
    }
    const oldest = order === 'desc' ? messages.at(-1) : messages[0]
    return { messages, has_more, next_before: has_more && oldest ? oldest.id : null }
  }

  async readPrompt(): Promise<CompiledPrompt | null> {
    try {
      return JSON.parse(await readFile(join(this.folder, 'system-prompt.json'), 'utf8'))
    } catch (error) {
      if (isMissing(error)) return null
      throw error
    }
  }

  savePrompt({ content, coreMemory, rawSystemHash, compiledAt }: CompiledPrompt): Promise<void> {
    const text = JSON.stringify({ content, coreMemory, rawSystemHash, compiledAt })
    return this.writes.run(async () => {
      if (!this.#removed) await this.#files.replace(join(this.folder, 'system-prompt.json'), text)
    })
  }

  /** Before a transcript becomes too large, its summarised part moves out. What is active always stays. */
  async #makeRoom(messages: StoredMessage[]): Promise<void> {
    const { largestTranscript = LARGEST_TRANSCRIPT, moveOlder } = this.#options
    const length = Buffer.byteLength(JSON.stringify(messages)) + 1000 * messages.length
    if (this.#isAllActive || (await this.transcript.size()) + length <= largestTranscript) return
    let from = 0
    for await (const { at } of this.#lines('desc')) from = at
    for await (const { at } of this.transcript.forward()) {
      this.#isAllActive = at === from
      break
    }
    if (this.#isAllActive) return
    await moveOlder(this, from)
    const path = join(this.folder, 'messages.jsonl')
    await this.#files.put(path, async temporary => {
      await copyTranscript(this.transcript, temporary, { conversationId: this.id, from })
    })
    this.transcript.begin()
  }

  /** The records of the active messages in one direction, without the one that `from` names and all before it. */
  async *#records(order: 'asc' | 'desc', from: string | undefined): AsyncGenerator<MessageRecord> {
    if (from === undefined) return yield* this.#recordsFrom(order, null)
    if (!this.transcript.knowsPlaces) {
      // Most readers ask for what is near the end, which needs no look at the whole file.
      const newer: MessageRecord[] = []
      let length = 0
      let found = false
      for await (const record of this.#recordsFrom('desc', null)) {
        if (found) yield record
        else if (record.id === from) found = true
        else if (newer.push(record) > NEAR || (length += lengthOf(record)) > LARGE_PAGE) break
        if (found && order === 'asc') break
      }
      if (found) return yield* order === 'asc' ? newer.reverse() : []
    }
    const start = await this.#findRecord(from)
    // A message to read on from that is gone: the newer ones begin anew, older ones can't be told.
    if (start || order === 'asc') yield* this.#recordsFrom(order, start)
  }

  async *#recordsFrom(order: 'asc' | 'desc', start: { at: number; part: number } | null) {
    for await (const { at, entry } of this.#lines(order, start?.at)) {
      let records = messageRecords(entry.message, localRecordId)
      if (start && at === start.at) {
        // By the number in the id, not by the place in the list: sealed reasoning counts as a part and has no record.
        const partOf = ({ id }: MessageRecord) => Number(id.slice(entry.message.id.length + 1))
        records = records.filter(record =>
          order === 'desc' ? partOf(record) < start.part : partOf(record) > start.part,
        )
      }
      yield* order === 'desc' ? records.reverse() : records
    }
  }

  async #findRecord(recordId: string): Promise<{ at: number; part: number } | null> {
    const places = await this.transcript.places()
    const whole = places.get(recordId)
    if (whole !== undefined) return { at: whole, part: 0 }
    const colon = recordId.lastIndexOf(':')
    const at = places.get(recordId.slice(0, Math.max(0, colon)))
    const part = Number(recordId.slice(colon + 1))
    return at !== undefined && Number.isInteger(part) ? { at, part } : null
  }

  /** The latest entries of the active messages, the one that begins at `from` included; stops at the last of them. */
  async *#lines(order: 'asc' | 'desc', from?: number): AsyncGenerator<Line> {
    const record = await this.record()
    const listed = record.in_context_message_ids.length > 0 ? await this.#activeIds(record) : null
    // From the end backwards, the first entry of a message that turns up is its latest; elsewhere the places tell.
    const places = order === 'asc' || from !== undefined ? await this.transcript.places() : null
    const seen = new Set<string>()
    const span = listed && places && (await this.#spanOf(listed, places))
    let left = listed?.size ?? Number.POSITIVE_INFINITY
    const lines = order === 'asc' ? this.transcript.forward(from ?? span?.first) : this.#backwardFrom(from)
    for await (const line of lines) {
      if (span && (order === 'asc' ? line.at > span.last : line.at < span.first)) return
      const id = line.entry.message.id
      if (listed && !listed.has(id)) continue
      if (places ? places.get(id) !== line.at : seen.has(id)) continue
      if (!places) seen.add(id)
      yield line
      if (--left === 0) return
    }
  }

  /** Where the first and the last active message begin. Worked out once for all pages, not for each. */
  async #spanOf(ids: ReadonlySet<string>, places: ReadonlyMap<string, number>): Promise<Span> {
    const size = await this.transcript.size()
    if (this.#span?.ids === ids && this.#span.size === size) return this.#span
    const span = { ids, size, first: size, last: -1 }
    for (const id of ids) {
      const at = places.get(id)
      if (at === undefined) continue
      span.first = Math.min(span.first, at)
      span.last = Math.max(span.last, at)
    }
    return (this.#span = span)
  }

  async *#backwardFrom(from: number | undefined): AsyncGenerator<Line> {
    if (from !== undefined) {
      for await (const line of this.transcript.forward(from)) {
        yield line
        break
      }
    }
    yield* this.transcript.backward(from)
  }

  /** In order. A record without active ids means that all are. */
  async #activeIds(record: ConversationFile): Promise<ReadonlySet<string>> {
    if (this.#active?.of === record) return this.#active.ids
    const listed = record.in_context_message_ids
    const ids = new Set(listed.length > 0 ? listed : (await this.transcript.places()).keys())
    this.#active = { of: record, ids }
    return ids
  }

  #withActive(record: ConversationFile, in_context_message_ids: string[]): ConversationFile {
    const now = this.#isoNow()
    return { ...record, in_context_message_ids, last_message_at: now, updated_at: now }
  }

  async #save(record: ConversationFile): Promise<void> {
    await this.#write(record)
    this.#publish(record)
  }

  async #write(record: ConversationFile): Promise<void> {
    // A turn may still hold a chat that was deleted, and must not bring its folder back.
    if (this.#removed) throw new NotFound(`Conversation ${this.id} not found`)
    await this.#files.replace(join(this.folder, RECORD), JSON.stringify(record))
  }

  #publish(record: ConversationFile): void {
    this.#saves++
    this.#record = record
    this.archived = record.archived === true
    this.hidden = record.hidden === true
  }

  #isoNow(): string {
    return new Date(this.#now()).toISOString()
  }
}

async function readRecord(folder: string): Promise<ConversationFile> {
  return JSON.parse(await readFile(join(folder, RECORD), 'utf8'))
}

/** For a start, which reads thousands: it takes an eighth of the time. */
export function readRecordNow(folder: string): ConversationFile {
  return JSON.parse(readFileSync(join(folder, RECORD), 'utf8'))
}
