// Reads one chat page by page, oldest first, and stores it in chunks while it reads. A backend that pages wrongly stops
// the backup: a chat with a gap would pass every later check.
import { isMainChatId } from '../../../bridge/chat/main-chat.ts'
import type { SourceCode } from '../../../bridge/records/backup-notes.ts'
import { breathe } from '../../system/breathe.ts'
import { freeNow } from '../free-now.ts'
import { IdSet } from '../id-set.ts'
import { safePath } from '../safe-paths.ts'
import { BackupSourceError, type SourceContext } from '../source-error.ts'
import type { BackupConversation, BackupMessagePage } from '../sources/backup-sources.ts'
import { COMPONENT_IDENTITY, chatRecordPath, chunkPath } from '../store/chat-chunks.ts'
import type { AttachmentCollector } from './attachment-collector.ts'
import type { BaselineChat, CarriedChat, RememberedChat, UnchangedChat } from './baseline-chats.ts'
import type { CaptureOptions, CaptureSources } from './capture-sources.ts'
import { readPageWithRetry } from './page-retries.ts'
import type { SnapshotDraft } from './snapshot-draft.ts'

/** Cut at the same places every time, so that an unchanged stretch of a chat gives the piece that is stored already. */
const CHUNK = 500
const PAGE = 100
const MAX_PAGES_PER_CONVERSATION = 2000

export interface ChatCaptureTools extends Pick<CaptureOptions, 'pageRetryDelaysMs' | 'signal'> {
  draft: SnapshotDraft
  attachments: AttachmentCollector
  listMessages: CaptureSources['listMessages']
  baseline: BaselineChat
  recordsTellOfMessages: boolean
  /** The snapshot from which chunks may be carried over; absent in a full capture. */
  buildsOn?: { id: string | null } | undefined
  onProgress(what: string): void
}

/** A chat whose first page is on its way, unless there is nothing to read. Nothing of it stands in the snapshot yet. */
interface BegunChat {
  chat: BackupConversation
  tools: ChatCaptureTools
  begun: { reading: ChatReading; before: RememberedChat } | { unchanged: UnchangedChat }
}

export async function beginChat(chat: BackupConversation, tools: ChatCaptureTools): Promise<BegunChat> {
  safePath(chat.id.replace(/^main:/, 'main-'))
  if (chat.id.includes('/')) throw new Error(`Unsafe conversation identity: ${chat.id}`)
  const { baseline, buildsOn } = tools
  const unchanged = buildsOn && tools.recordsTellOfMessages ? await baseline.unchanged(chat) : null
  if (unchanged) return { chat, tools, begun: { unchanged } }
  const sound = await baseline.baselineRecord()
  const before = sound ?? (await baseline.remembered())
  const reading = new ChatReading(chat, tools, before, buildsOn ? sound : null)
  return { chat, tools, begun: { before, reading } }
}

export async function captureChat({ chat, tools, begun }: BegunChat) {
  const { draft, buildsOn } = tools
  // Thousands that are carried over pass faster than anybody could read their titles.
  const pause = breathe()
  if (pause || 'reading' in begun) tools.onProgress(chat.title)
  if (pause) await pause
  if ('unchanged' in begun) {
    const { entries, count, record } = begun.unchanged
    for (const entry of entries) draft.carry(entry)
    if (record) {
      const { messageIdentity, ...rest } = record
      const capture = { mode: 'incremental', order: 'asc', baseline: buildsOn!.id, messageIdentity }
      const fields = { ...chat, main: chat.main === true, count, ...rest, capture }
      await draft.putJson(chatRecordPath(chat.id), 'conversation-record', fields)
    }
    return { count, newMessages: 0, isCarried: true }
  }
  const { before } = begun
  let { reading } = begun
  if (!chat.context) {
    draft.note(
      'no-active-context',
      `Active context for ${chat.id} was not supplied; transcript history is not a continuation checkpoint.`,
    )
  }

  if ((await reading.readToEnd()) === 'cursor is gone') {
    const which = reading.kind === 'main' ? 'main chat' : 'a named chat'
    console.log(`[backup] ${which}: the last backup's final message is gone from Letta; reading this chat in full`)
    draft.drop(reading.chunks.map(({ path }) => path))
    reading = new ChatReading(chat, tools, before, null)
    await reading.readToEnd()
  }

  const { count, lastId, chunks, isCarried, identity, newMessages } = reading
  await draft.putJson(chatRecordPath(chat.id), 'conversation-record', {
    ...chat,
    main: chat.main === true,
    count,
    lastMessageId: lastId ?? null,
    chunks,
    capture: {
      mode: isCarried ? 'incremental' : 'full-history',
      order: 'asc',
      ...(isCarried && { baseline: buildsOn!.id }),
      messageIdentity: identity,
    },
  })
  return { count, newMessages, isCarried }
}

/** The first `toLocaleString` of a process has it stand still while it loads the tables of its language. */
const inThousands = (count: number) => String(count).replace(/\B(?=(?:\d{3})+$)/g, ',')

type Row = BackupMessagePage['messages'][number]
const idOf = (row: Row | undefined) => (typeof row?.id === 'string' && row.id !== '' ? row.id : undefined)

const isSummary = (row: Row) => row.message_type === 'summary_message'

/**
 * After a summary a backend lists only what the companion still has in mind. The words before it are in the baseline, and
 * go on from there. What is missing elsewhere was deleted.
 */
class UnlistedMessages {
  readonly #baseline: RememberedChat
  readonly #isSummarisedAfter: (id: string) => Promise<boolean>
  readonly #given: [from: number, to: number][] = []
  /** The index behind the last message that was met. */
  #next = 0
  #isSummarised: boolean | undefined

  constructor(baseline: RememberedChat, isSummarisedAfter: (id: string) => Promise<boolean>) {
    this.#baseline = baseline
    this.#isSummarisedAfter = isSummarisedAfter
  }

  hasGiven(id: string): boolean {
    if (this.#given.length === 0) return false
    const index = this.#baseline.ids.indexOf(id)
    return this.#given.some(([from, to]) => index >= from && index < to)
  }

  /** The stored lines that belong before a message which is listed. */
  async *before(row: Row, id: string): AsyncGenerator<Buffer> {
    const { ids, count, lines } = this.#baseline
    const from = this.#next
    const index = ids.indexOf(id)
    const to = index < 0 ? count : index
    if (index >= from) this.#next = index + 1
    if (to <= from) return
    this.#isSummarised ??= isSummary(row) || (await this.#isSummarisedAfter(id))
    if (!this.#isSummarised) return
    this.#given.push([from, to])
    this.#next = Math.max(this.#next, to)
    yield* lines(from, to)
  }
}

class ChatReading {
  readonly kind: 'main' | 'named'
  readonly isCarried: boolean
  readonly chunks: { path: string; count: number }[] = []
  count: number
  newMessages = 0
  lastId: string | undefined
  identity: BackupMessagePage['identity']
  readonly #chat: BackupConversation
  readonly #tools: ChatCaptureTools
  /** The messages that the baseline has, and those that were read now. */
  readonly #known: IdSet
  readonly #read = new IdSet()
  readonly #lines: Buffer[] = []
  readonly #carried: CarriedChat | null
  readonly #unlisted: UnlistedMessages | null
  readonly #firstPage: Promise<BackupMessagePage>

  /** `before`: the chat as it is known. Only what is new is read if it is carried on. */
  constructor(chat: BackupConversation, tools: ChatCaptureTools, before: RememberedChat, carried: CarriedChat | null) {
    this.#chat = chat
    this.#tools = tools
    this.kind = chat.main === true || isMainChatId(chat.id) ? 'main' : 'named'
    this.isCarried = carried !== null
    this.#known = before.ids
    this.count = carried?.count ?? 0
    this.lastId = carried?.lastId
    this.identity = carried?.identity
    this.#carried = carried
    this.#unlisted = !carried ? new UnlistedMessages(before, id => this.#isSummarisedAfter(id)) : null
    this.#firstPage = this.#readPage(this.#contextOf(0, this.count), this.lastId)
    this.#firstPage.catch(() => {})
  }

  /** A backend answers from the chat's beginning when the message to read on from is gone. */
  async readToEnd(): Promise<'complete' | 'cursor is gone'> {
    for (const { entry, count } of this.#carried?.chunks ?? []) {
      this.#tools.draft.carry(entry)
      this.chunks.push({ path: entry.path, count })
    }
    let reading = this.#firstPage
    for (let page = 0; ; page++) {
      const context = this.#contextOf(page, this.count)
      const { messages, hasMore } = await reading
      const fault = (code: SourceCode) => new BackupSourceError({ ...context, returned: messages.length }, code)
      if (page === MAX_PAGES_PER_CONVERSATION && messages.length > 0) throw fault('page_limit')
      const more = hasMore ?? messages.length >= PAGE
      const rows = more ? this.#wholeMessages(messages) : messages
      if (rows.length === 0 && messages.length > 0) throw fault('group_split')

      const flaw = this.#flawOf(rows)
      if (flaw === 'read before' && this.isCarried && page === 0) return 'cursor is gone'
      if (flaw) throw fault(flaw === 'read before' ? 'cursor_repeated' : flaw)
      const last = idOf(rows.at(-1))
      if (more && last !== undefined) {
        // The backend looks for the next page while this one is stored.
        reading = this.#readPage(this.#contextOf(page + 1, this.count + rows.length), last)
        reading.catch(() => {})
      }
      await this.#take(rows)
      if (!more) break
      if (rows.length === 0) throw fault('cursor_stalled')
    }
    if (this.#lines.length > 0) await this.#writeChunk()
    return 'complete'
  }

  #contextOf(page: number, count: number): SourceContext {
    return { operation: 'messages.list', chat: this.kind, page: page + 1, count, limit: PAGE }
  }

  async #readPage(context: SourceContext, after: string | undefined): Promise<BackupMessagePage> {
    const { listMessages, pageRetryDelaysMs, signal } = this.#tools
    const query = { limit: PAGE, order: 'asc' as const, ...(after !== undefined && { after }) }
    const answer = await readPageWithRetry(() => listMessages(this.#chat.id, query), context, pageRetryDelaysMs, signal)
    const identity = answer?.identity
    if (context.page === 1 && !this.isCarried && identity === COMPONENT_IDENTITY) this.identity = identity
    if (!Array.isArray(answer?.messages) || identity !== this.identity) {
      throw new BackupSourceError(context, 'invalid_response')
    }
    return answer
  }

  /** A full page may end inside a message, and the next would begin after all its parts: they are asked for again. */
  #wholeMessages(rows: Row[]): Row[] {
    const last = idOf(rows.at(-1))
    if (this.identity !== COMPONENT_IDENTITY || rows.length !== PAGE || last === undefined) return rows
    return rows.slice(0, rows.findLastIndex(row => idOf(row) !== last) + 1)
  }

  #flawOf(rows: Row[]): 'cursor_missing' | 'cursor_repeated' | 'read before' | null {
    const onPage = new Set<string>()
    for (const [index, row] of rows.entries()) {
      const id = idOf(row)
      if (id === undefined) return 'cursor_missing'
      if (this.#read.has(id) || (this.isCarried && this.#known.has(id))) return 'read before'
      const isNextPart = this.identity === COMPONENT_IDENTITY && idOf(rows[index - 1]) === id
      if (onPage.has(id) && !isNextPart) return 'cursor_repeated'
      onPage.add(id)
    }
    return null
  }

  async #take(rows: Row[]): Promise<void> {
    const { attachments, onProgress } = this.#tools
    for (const row of rows) {
      const pause = breathe()
      if (pause) await pause
      const id = idOf(row)!
      // Ruror Oviva lists the whole history, whatever was summarised.
      if (this.#unlisted && this.identity === undefined) {
        if (this.#unlisted.hasGiven(id)) continue
        for await (const line of this.#unlisted.before(row, id)) {
          await this.#addLine(await attachments.withoutLost(line, `${this.#chat.id}/message/${this.count++}`))
        }
      }
      const lifted = await attachments.lift(row, `${this.#chat.id}/message/${this.count++}`)
      this.lastId = id
      if (this.#read.add(id) && !this.#known.has(id)) this.newMessages++
      await this.#addLine(Buffer.from(`${JSON.stringify(lifted)}\n`))
    }
    if (rows.length > 0) onProgress(`${this.#chat.title} · ${inThousands(this.count)} messages`)
  }

  async #addLine(line: Buffer): Promise<void> {
    if (this.#lines.push(line) === CHUNK) await this.#writeChunk()
  }

  /** Looks ahead, which is done at most once in a chat, and only where something is missing. */
  async #isSummarisedAfter(id: string): Promise<boolean> {
    let after: string | undefined = id
    for (let page = 0; after !== undefined && page < MAX_PAGES_PER_CONVERSATION; page++) {
      const { messages, hasMore } = await this.#readPage(this.#contextOf(page, this.count), after)
      if (messages.some(isSummary)) return true
      after = (hasMore ?? messages.length >= PAGE) ? idOf(messages.at(-1)) : undefined
    }
    return false
  }

  async #writeChunk(): Promise<void> {
    const lines = this.#lines.splice(0)
    const path = chunkPath(this.#chat.id, this.chunks.length + 1)
    const bytes = Buffer.concat(lines)
    await this.#tools.draft.put(path, 'conversation', bytes)
    freeNow(bytes)
    this.chunks.push({ path, count: lines.length })
  }
}
