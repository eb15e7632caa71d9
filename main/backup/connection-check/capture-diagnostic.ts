// The connection check: what does this connection report about a companion's chats? It reads a bounded sample, newest
// first, and writes nothing. Every failure and every stop becomes part of the report.
import type {
  CaptureDiagnosticChat,
  CaptureDiagnosticLimits,
  CaptureDiagnosticReport,
} from '../../../bridge/records/connection-check.ts'
import { fieldsOf } from '../../../ground/is-record.ts'
import {
  BoundedReads,
  DiagnosticScopeChanged,
  DiagnosticStopped,
  type ReadGuards,
  type ReadHandle,
  type StopReason,
} from './bounded-reads.ts'
import { countRecord, countRow, emptyChatReport } from './chat-counts.ts'
import { failureWords, findingsOf, type Listing, totalOf } from './findings.ts'

const CAPTURE_DIAGNOSTIC_VERSION = 1
const PAGE = 100

/**
 * `chats` includes the main chat. `listPages` applies to the active and the archived listing
 * separately, `readMilliseconds` to one read and `milliseconds` to the whole check. Three pages of
 * `PAGE` rows are just the 300 messages allowed per chat.
 */
export const CAPTURE_DIAGNOSTIC_LIMITS: CaptureDiagnosticLimits = {
  chats: 12,
  pagesPerChat: 3,
  messagesPerChat: 300,
  jsonBytes: 4_000_000,
  milliseconds: 20_000,
  listPages: 2,
  readMilliseconds: 10_000,
}

/**
 * A cancelled check has no sentence, since it didn't run into a limit; its chat is marked
 * `cancelled` instead.
 */
const stopWords: Record<StopReason, string | null> = {
  cancelled: null,
  time: 'the time this check is allowed to take ran out',
  'read-time': 'a read did not answer within the time allowed for one read',
  bytes: 'the amount this check is allowed to read ran out',
}

export interface CaptureDiagnosticSources extends ReadGuards {
  backend: CaptureDiagnosticReport['backend']
  readMainChat(read: ReadHandle): Promise<unknown>
  listChatPage(options: { archived: boolean; limit: number; after?: string }, read: ReadHandle): Promise<unknown[]>
  readChat(chatId: string, read: ReadHandle): Promise<unknown>
  listMessages(
    chatId: string,
    options: { limit: number; order: 'desc'; before?: string },
    read: ReadHandle,
  ): Promise<{ messages: unknown[]; hasMore?: boolean }>
}

interface SelectedChat {
  id: string
  archived: boolean
  /** The main chat's is read before anything else. */
  mainRecord?: Record<string, unknown>
}

/** Fails only when the account or the connection changes meanwhile. */
export function runCaptureDiagnostic(sources: CaptureDiagnosticSources, limits = CAPTURE_DIAGNOSTIC_LIMITS) {
  return new Check(sources, limits).run()
}

/**
 * Good for one run: the chats seen, the stops and the time and bytes used up add up in its fields
 * and are not reset.
 */
class Check {
  readonly #sources: CaptureDiagnosticSources
  readonly #limits: CaptureDiagnosticLimits
  readonly #reads: BoundedReads
  /**
   * Every chat id met, also those there was no room to select, so `chatsReported` can exceed the
   * number of chats scanned.
   */
  readonly #seen = new Set<string>()
  readonly #selected: SelectedChat[] = []
  readonly #stops = new Set<StopReason>()
  readonly #listing: Listing = { mainFailure: null, listingFailure: null, pagesRead: 0 }
  #isListingBounded = false

  constructor(sources: CaptureDiagnosticSources, limits: CaptureDiagnosticLimits) {
    this.#sources = sources
    this.#limits = limits
    this.#reads = new BoundedReads(sources, limits)
  }

  async run(): Promise<CaptureDiagnosticReport> {
    const startedAt = new Date().toISOString()
    // A main chat that can't be read doesn't keep the listing from being tried. Only a changed
    // scope gets past this, as `#note` throws it again.
    await this.#selectMainChat().catch(error => (this.#listing.mainFailure = this.#note(error)))
    try {
      // Active chats come first, and archived ones get the room that is left.
      await this.#selectFromListing(false)
      await this.#selectFromListing(true)
    } catch (error) {
      this.#listing.listingFailure = this.#note(error)
      this.#isListingBounded = true
    }
    const chats: CaptureDiagnosticChat[] = []
    for (const chat of this.#selected.slice(0, this.#limits.chats)) {
      chats.push(await this.#scan(chat, chats.length + 1))
      // Tested after the push, so the chat in which a stop happened stays in the report with what
      // was counted until then.
      if (this.#stops.size > 0) break
    }
    const isShort = this.#stops.size > 0 || this.#listing.mainFailure !== null || chats.length < this.#selected.length
    const counts = {
      version: CAPTURE_DIAGNOSTIC_VERSION,
      backend: this.#sources.backend,
      startedAt,
      elapsedMs: this.#reads.elapsedMs,
      limits: this.#limits,
      chatsReported: this.#seen.size,
      chatsScanned: totalOf(chats, chat => chat.scan !== 'failed'),
      messagesRead: totalOf(chats, chat => chat.messagesRead),
      messagesReceived: totalOf(chats, chat => chat.messagesReceived),
      jsonBytesRead: this.#reads.jsonBytesRead,
      summaries: totalOf(chats, chat => chat.summaries),
      summariesWithStats: totalOf(chats, chat => chat.summariesWithStats),
      chatsWithSourceWindow: totalOf(chats, chat => Boolean(chat.sourceWindowIds)),
      bounded: isShort || this.#isListingBounded || chats.some(chat => chat.scan !== 'whole-chat'),
      listingBounded: this.#isListingBounded,
      abandonedReads: this.#reads.abandonedReads,
      cancelled: this.#stops.has('cancelled'),
      chats,
    }
    return { ...counts, findings: findingsOf(counts, this.#listing) }
  }

  /** A stop is remembered and gives null; a failure gives its sentence. */
  #note(error: unknown): string | null {
    // Must come first: the catch blocks here pass their errors through `#note`, and throwing again
    // is what makes the whole run fail instead of reporting on two accounts.
    if (error instanceof DiagnosticScopeChanged) throw error
    if (!(error instanceof DiagnosticStopped)) return failureWords(error)
    this.#stops.add(error.reason)
    return null
  }

  async #selectMainChat(): Promise<void> {
    // The record is kept with the selection, so `#scan` needn't read the main chat a second time.
    const mainRecord = fieldsOf(await this.#reads.read(read => this.#sources.readMainChat(read)))
    if (typeof mainRecord.id !== 'string') throw new Error('The main chat has no id.')
    this.#seen.add(mainRecord.id)
    this.#selected.push({ id: mainRecord.id, archived: false, mainRecord })
  }

  async #selectFromListing(archived: boolean): Promise<void> {
    // Worked out anew at each use, because selecting a chat lowers it. If the main chat is among
    // the first 11 rows, only 10 are selected, and the next page asks for 1.
    const room = () => this.#limits.chats - this.#selected.length
    let after: string | undefined
    for (let page = 0; page < this.#limits.listPages && room() > 0; page++) {
      const options = { archived, limit: Math.min(PAGE, room()), ...(after !== undefined && { after }) }
      const rows = (await this.#reads.read(read => this.#sources.listChatPage(options, read))).map(fieldsOf)
      this.#listing.pagesRead++
      if (rows.length === 0) return
      const seenBefore = this.#seen.size
      let lastId: string | undefined
      for (const { id, archived: says } of rows) {
        if (typeof id !== 'string') continue
        lastId = id
        // The main chat may be listed too; being in `#seen` already, it isn't selected twice.
        if (!this.#seen.has(id) && room() > 0) this.#selected.push({ id, archived: archived || says === true })
        this.#seen.add(id)
      }
      // Without a new id or a cursor that moved, another read could bring the same rows again, so
      // the listing ends here and counts as incomplete.
      if (this.#seen.size === seenBefore || lastId === after) break
      if (rows.length < options.limit) return
      after = lastId
    }
    // Reached when the room or the pages ran out or the paging stood still. The two returns above
    // mean that the listing came to its end, and leave the flag alone.
    this.#isListingBounded = true
  }

  async #scan({ id, archived, mainRecord }: SelectedChat, position: number): Promise<CaptureDiagnosticChat> {
    const report = emptyChatReport(mainRecord ? 'Main chat' : `Chat ${position}`, Boolean(mainRecord), archived)
    try {
      countRecord(report, mainRecord ?? (await this.#readRecord(id, report)))
      report.stoppedBecause = await this.#countMessages(id, report)
      if (report.stoppedBecause) report.scan = 'stopped-at-limit'
    } catch (error) {
      report.failure = this.#note(error)
      // An ordinary failure keeps the counts gathered so far but marks the chat `failed`, and the
      // run goes on to the next chat. A stop also ends the run, through `#stops`.
      if (!(error instanceof DiagnosticStopped)) return { ...report, scan: 'failed' }
      report.scan = error.reason === 'cancelled' ? 'cancelled' : 'stopped-at-limit'
      report.stoppedBecause = stopWords[error.reason]
    }
    return report
  }

  /** A chat's messages are counted without its record too. */
  async #readRecord(chatId: string, report: CaptureDiagnosticChat): Promise<Record<string, unknown>> {
    try {
      return fieldsOf(await this.#reads.read(read => this.#sources.readChat(chatId, read)))
    } catch (error) {
      // Passed on so that `#scan` records the stop. Taken as a missing record, it would be
      // followed by message reads.
      if (error instanceof DiagnosticStopped) throw error
      report.contextFailure = this.#note(error)
      return {}
    }
  }

  /** Gives the limit that stopped it; null for the whole chat. */
  async #countMessages(chatId: string, report: CaptureDiagnosticChat): Promise<string | null> {
    const countedOut = 'the number of messages this check is allowed to count ran out'
    const left = () => this.#limits.messagesPerChat - report.messagesRead
    const counted = new Set<string>()
    let before: string | undefined
    while (report.pagesRead < this.#limits.pagesPerChat) {
      if (left() <= 0) return countedOut
      // Never asks for more than may still be counted: with 150 messages allowed, the pages are
      // 100 and then 50.
      const options = { limit: Math.min(PAGE, left()), order: 'desc' as const, ...(before !== undefined && { before }) }
      const { messages, hasMore } = await this.#reads.read(read => this.#sources.listMessages(chatId, options, read))
      report.pagesRead++
      // Counts rows as they arrive, with duplicates and any beyond the limit; `messagesRead`
      // leaves these out, and the findings tell the difference.
      report.messagesReceived += messages.length
      const readBefore = report.messagesRead
      let lastId: string | undefined
      for (const row of messages.map(fieldsOf)) {
        if (left() <= 0) break
        // A row without an id is counted, but it can't be recognised as a duplicate or serve as
        // the cursor.
        if (typeof row.id === 'string') {
          // Set before the duplicate test, so that the cursor also moves past rows already
          // counted.
          lastId = row.id
          if (counted.has(lastId)) continue
          counted.add(lastId)
        }
        countRow(report, row)
      }
      if (left() <= 0) return countedOut
      if (messages.length === 0) return null
      // Nothing new, no id to go on from, or the same cursor as before: each would make the next
      // read pointless or endless.
      if (report.messagesRead === readBefore || lastId === undefined || lastId === before) {
        return 'the connection did not page any further back'
      }
      // A short page ends the chat unless the source says there is more. A full page is followed
      // by another read even without `hasMore`, so a chat of 200 messages ends with an empty third
      // page.
      if (messages.length < options.limit && hasMore !== true) return null
      before = lastId
    }
    return 'the number of pages this check is allowed to read ran out'
  }
}
