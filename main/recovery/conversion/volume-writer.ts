// Writes a converted companion's files as the runtime of this computer keeps them.
import { fieldsOf } from '../../../ground/is-record.ts'
import { agentPath, conversationPrefix } from '../../backup/native/native-archive.ts'
import { isFilledText } from '../../backup/values.ts'
import { breathe } from '../../system/breathe.ts'
import { sha256 } from '../../system/sha256.ts'
import { LineBuffer } from '../line-buffer.ts'
import type { CapturedChat } from './captured-chat.ts'
import type { ChatState } from './chat-state.ts'
import { type ConvertedEntry, nativeRow, sizeOf } from './entries.ts'
import type { HistoryVolume, Size } from './history-volumes.ts'
import { type CloudConversionOptions, type ConversionSink, HISTORY_VOLUME_LIMITS, refuse } from './options.ts'
import type { ConvertedVolume } from './report.ts'

/**
 * Turns lists of converted entries into the files of one conversation folder each, and the
 * companion itself into an agent record, and hands them to the sink. A live chat's id has to come
 * from reserveIdentity before writeLive gets it, since writeLive doesn't check it; writeHistory
 * makes and claims its own. Both end in #writeVolume, which builds the transcript, passes on the
 * files, adds to the counts of the chat's report and tells the sink where each message went. The
 * set of used ids is shared by all chats of one writer, so that no two volumes claim the same
 * folder.
 */
const HISTORY_TAG = 'tallowmere-history'
/**
 * Stands in where neither an entry nor the chat has a time, and gives the header a timestamp of
 * full length when its size is measured.
 */
const EPOCH = new Date(0).toISOString()
/** As the runtime keeps a companion that thinks with the default model. */
const NO_MODEL = 'unset/unset'
const MANIFEST = { schema_version: 2, message_format: 'pi-session-entry-jsonl', provider_stack: 'pi-ai' }

const json = (value: object) => Buffer.from(JSON.stringify(value))

type Naming = Pick<ConvertedVolume, 'archiveConversationId' | 'role' | 'part' | 'label'>

export class VolumeWriter {
  /** What the entries of one history volume may come to. */
  readonly caps: Size
  readonly #options: CloudConversionOptions
  readonly #model: string
  readonly #sink: ConversionSink
  /**
   * Holds the ids of live chats and history volumes together. An id stays taken even when writing
   * its volume fails.
   */
  readonly #usedIds = new Set<string>()

  constructor(options: CloudConversionOptions, sink: ConversionSink) {
    this.#options = options
    this.#model = isFilledText(options.agent.model) ? options.agent.model : NO_MODEL
    this.#sink = sink
    const { bytes, messages } = options.limits ?? HISTORY_VOLUME_LIMITS
    // The header shares the byte limit with the entries, so its size is taken off beforehand. The
    // placeholder is as long as a real history id, `history-` and 24 characters, and the 1 leaves
    // room for the line's end.
    const header = Buffer.byteLength(this.#header(`history-${'0'.repeat(24)}`, EPOCH)) + 1
    this.caps = { bytes: bytes - header, parts: messages }
  }

  /**
   * Takes the same model name as the rows in #transcript: with another one, a measured size could
   * differ from what is written.
   */
  bytesOf = (entry: ConvertedEntry) => sizeOf(entry, this.#model)

  /** Without tags: those of the source may switch automation on. */
  async writeAgent(): Promise<void> {
    const { agent, localAgentId } = this.#options
    const { name, system, description, compaction_settings } = agent
    // A system prompt that isn't text becomes an empty string, whereas a missing description or
    // missing compaction settings leave no field at all, since spreading false or null adds
    // nothing.
    const record = {
      ...{ id: localAgentId, name, model: this.#model, hidden: false, tags: [] },
      system: typeof system === 'string' ? system : '',
      model_settings: fieldsOf(agent.model_settings),
      ...(isFilledText(description) && { description }),
      ...(typeof compaction_settings === 'object' && compaction_settings && { compaction_settings }),
    }
    await this.#sink.file(agentPath(localAgentId), json(record))
  }

  /** Gives the id of the chat's live conversation, which nothing else may have from now on. */
  reserveIdentity(chat: CapturedChat): string {
    const id = chat.main ? 'default' : chat.id
    if (!isFilledText(id)) refuse('conversation has no ID')
    // The main chat is always written as `default`, whatever its own id, so a named chat with that
    // id would land in the same folder.
    if (!chat.main && id === 'default') refuse('a named conversation may not claim the main conversation identity')
    if (this.#usedIds.has(id)) refuse(`duplicate conversation identity ${id}`)
    this.#usedIds.add(id)
    return id
  }

  writeLive(chat: CapturedChat, state: ChatState, id: string, entries: ConvertedEntry[], active: string[]) {
    // An empty title becomes undefined, which JSON.stringify leaves out: the record then has no
    // summary.
    const record = {
      in_context_message_ids: active,
      hidden: false,
      archived: chat.archived,
      summary: chat.title || undefined,
    }
    const naming: Naming = { archiveConversationId: id, role: 'live', part: 0, label: state.title }
    return this.#writeVolume(chat, state, naming, record, entries)
  }

  writeHistory(chat: CapturedChat, state: ChatState, { part, entries, incomplete }: HistoryVolume) {
    // The same chat and part give the same id each time. The zero character keeps the pairs apart:
    // without it, chat `a1` with 0 and chat `a` with 10 would both hash `a10`. Part 1 is hashed as
    // 0.
    const id = `history-${sha256(`${chat.id}\0${part - 1}`).slice(0, 24)}`
    if (this.#usedIds.has(id)) refuse('history volume identity collision')
    this.#usedIds.add(id)
    // Needs at least one entry, unlike #writeVolume, which also takes an empty live chat. The span
    // goes by position, so the entries have to come in order of time.
    const [firstAt, lastAt] = [entries[0]!.origin.iso, entries.at(-1)!.origin.iso]
    const days = `${firstAt.slice(0, 10)} to ${lastAt.slice(0, 10)}`
    const label = `History${incomplete ? ' (incomplete)' : ''} · ${state.title} · ${days}`
    const tags = [
      HISTORY_TAG,
      `${HISTORY_TAG}-of:${chat.main ? 'main' : chat.id}`,
      `${HISTORY_TAG}-part:${part}`,
      `${HISTORY_TAG}-span:${firstAt}/${lastAt}`,
      ...(incomplete ? ['tallowmere-history-incomplete'] : []),
    ]
    const record = { in_context_message_ids: [], hidden: false, archived: true, summary: label, tags }
    return this.#writeVolume(chat, state, { archiveConversationId: id, role: 'history', part, label }, record, entries)
  }

  async #writeVolume(
    chat: CapturedChat,
    { title, report }: ChatState,
    { archiveConversationId: id, role, part, label }: Naming,
    fields: object,
    entries: ConvertedEntry[],
  ): Promise<ConvertedVolume> {
    const sink = this.#sink
    const { localAgentId } = this.#options
    const [firstAt, lastAt] = [entries[0]?.origin.iso ?? null, entries.at(-1)?.origin.iso ?? null]
    // The whole transcript is built before the first file is handed over, so an entry that can't
    // be turned into a row leaves no half-written folder. An empty chat's header falls back to the
    // chat's creation time, then to EPOCH.
    const body = await this.#transcript(this.#header(id, firstAt ?? (chat.createdAt || EPOCH)), entries)
    const times = { created_at: chat.createdAt || undefined, updated_at: chat.updatedAt || undefined }
    const folder = conversationPrefix(localAgentId, id)
    await sink.file(`${folder}/conversation.json`, json({ id, agent_id: localAgentId, ...fields, ...times }))
    await sink.file(`${folder}/manifest.json`, json(MANIFEST))
    await sink.file(`${folder}/messages.jsonl`, body)
    report.counts.bytes += body.length
    report.counts.messages += entries.length
    if (role === 'history') report.counts.historyVolumes++
    for (const entry of entries) {
      // A promise from the sink is awaited before the next message, so a slow sink sets the pace;
      // otherwise breathe decides whether to pause.
      const pause =
        sink.message({
          sourceConversationId: chat.id,
          sourceMessageId: entry.origin.sourceId,
          archiveMessageId: entry.archiveId,
          archiveConversationId: id,
          role: entry.role,
        }) ?? breathe()
      if (pause) await pause
    }
    const source = { sourceConversationId: chat.id, sourceTitle: title }
    const size = { messages: entries.length, bytes: body.length }
    return { ...source, archiveConversationId: id, role, part, ...size, firstAt, lastAt, label }
  }

  /**
   * Chains the rows: `entry-1` has no parent, `entry-2` has `entry-1`, and so on. Numbers start
   * again in each volume, so no chain leads into another one.
   */
  async #transcript(header: string, entries: ConvertedEntry[]): Promise<Buffer> {
    const lines = new LineBuffer()
    lines.add(header)
    let parentId: string | null = null
    let number = 0
    for (const entry of entries) {
      const pause = breathe()
      if (pause) await pause
      const id = `entry-${++number}`
      lines.add(nativeRow(entry, this.#model, id, parentId))
      parentId = id
    }
    return lines.bytes()
  }

  /**
   * Reads #options, which the constructor therefore sets before it measures a header.
   */
  #header(id: string, timestamp: string): string {
    return JSON.stringify({ type: 'session', version: 3, id, timestamp, cwd: this.#options.sessionCwd })
  }
}
