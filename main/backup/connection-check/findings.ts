// The counts of a connection check in sentences, which claim no more than was seen.
import type { CaptureDiagnosticChat, CaptureDiagnosticReport } from '../../../bridge/records/connection-check.ts'
import { BackupSourceError } from '../source-error.ts'
import { COMPACTION_STAT_FIELDS } from './chat-counts.ts'

/**
 * Puts an error into words without quoting its message. An error of another class gets the general
 * sentence, since it has no status or code to go by.
 */
export function failureWords(error: unknown): string {
  return error instanceof BackupSourceError
    ? `The connection ${whatItDid(error)}. Nothing can be concluded about what it holds. No request details are included.`
    : 'The read did not complete. Nothing can be concluded about what the connection holds. No request details are included.'
}

/**
 * The first match wins, and a status goes before a code: 403 with any code reads as a refusal, and
 * 500 becomes "answered with status 500". Codes matter only where there is no status or it is 0.
 */
function whatItDid({ status, code }: BackupSourceError): string {
  if (status === 403) return 'refused the read (not permitted)'
  if (status === 404) return 'reported nothing at that place (not found)'
  if (status === 401) return 'rejected the sign-in'
  if (status) return `answered with status ${status}`
  if (code === 'request_timeout') return 'did not answer in time'
  if (code === 'connection_failed') return 'could not be reached'
  // Matches by prefix, so every code that begins with `cursor_` gets the same words.
  if (code.startsWith('cursor_')) return 'returned messages this check could not follow'
  if (code === 'page_limit') return 'holds more pages than this check reads'
  return code === 'capture_limit' ? 'holds more than one backup is allowed to copy' : 'did not complete the read'
}

/**
 * Adds up numbers and counts chats alike, because `Number(true)` is 1 and `Number(false)` is 0.
 * Three chats of which two have failed give 2 for `chat.scan === 'failed'`. An empty list gives 0.
 */
export const totalOf = (chats: CaptureDiagnosticChat[], count: (chat: CaptureDiagnosticChat) => number | boolean) =>
  chats.reduce((sum, chat) => sum + Number(count(chat)), 0)

/**
 * What befell the reads that come before any single chat. Null for a failure leaves its sentence
 * out.
 */
export interface Listing {
  mainFailure: string | null
  listingFailure: string | null
  pagesRead: number
}

type Counts = Omit<CaptureDiagnosticReport, 'findings'>

/**
 * Turns the counts into sentences in a fixed order: failed reads first, then what was seen, then
 * the limits of what was seen. A stop on request takes precedence over a limit, so a report that
 * is both cancelled and bounded gets just the sentence about the request.
 */
export function findingsOf(report: Counts, { mainFailure, listingFailure, pagesRead }: Listing): string[] {
  const { chats, chatsReported, chatsWithSourceWindow, abandonedReads, cancelled } = report
  // Failing to give up a record and failing to be scanned are counted apart, so one chat may
  // appear in both numbers.
  const withoutRecord = totalOf(chats, chat => chat.contextFailure !== null)
  const failed = totalOf(chats, chat => chat.scan === 'failed')
  // Messages that arrived without being counted: 120 received and 100 read leave 20. At 0 the
  // sentence is left out.
  const uncounted = report.messagesReceived - report.messagesRead
  // An entry whose condition isn't met comes out as false or null, and the filter at the end takes
  // those away. A new entry must therefore yield a string or something that isn't one, never a
  // number meant to be shown.
  return [
    mainFailure && `The main chat's record could not be read, so this check could not look at it. ${mainFailure}`,
    listingFailure &&
      `The chat listing did not complete, so this check saw at most ${chatsReported} chat(s). ${listingFailure}`,
    ...summaryFindings(report),
    ...statisticsFindings(report),
    chatsWithSourceWindow === 0
      ? 'No chat reported an active-context window within the range scanned, so this check cannot establish active-context continuity. It says nothing either way about whether a chat could be reopened.'
      : `${chatsWithSourceWindow} of ${chats.length} scanned chat(s) reported an active-context window; the window lengths are listed per chat.`,
    withoutRecord > 0 &&
      `${withoutRecord} chat(s) would not give up their own record, so nothing is claimed about the active context of those chats.`,
    failed > 0 && `${failed} chat(s) could not be read. Nothing is claimed about those chats.`,
    report.listingBounded &&
      `The chat listing itself stopped at one of this check's limits: ${chatsReported} chat(s) were named in the ${pagesRead} listing page(s) read, and how many exist is unknown. The listing is read newest first, active chats before archived ones, so archived chats may not have been reached at all.`,
    uncounted > 0 &&
      `${uncounted} message(s) arrived beyond what this check counts. They were received and measured, not counted: a page is measured only once it has arrived.`,
    abandonedReads > 0 &&
      `${abandonedReads} read(s) did not answer within the time allowed, so this check stopped waiting for them and ignored anything they returned afterwards. Stopping the waiting is not the same as stopping the read: where the connection cannot be cancelled, a read may have gone on after this report.`,
    cancelled && 'The check was stopped on request. Everything above is partial.',
    !cancelled &&
      report.bounded &&
      'The check stopped at one of its limits, so everything above describes only the range scanned.',
  ].filter(finding => typeof finding === 'string')
}

/**
 * Returns at least one sentence, each time with the range scanned, so that the number of summaries
 * can't be read as a number for the whole chat.
 */
function summaryFindings({ summaries, summariesWithStats, messagesRead, chatsScanned, chatsReported }: Counts) {
  const range = `${messagesRead} message(s) across ${chatsScanned} of ${chatsReported} listed chat(s), newest first`
  // Has to return here: with no summaries `summariesWithStats` is 0 as well, and the sentence
  // below would speak of "none of them" where there are none.
  if (summaries === 0) {
    return [
      `No compaction summary row was recognised within the range scanned (${range}). This is not evidence that none exists: the scan is bounded and stops before the oldest messages.`,
    ]
  }
  return [
    `${summaries} compaction summary row(s) were observed within the range scanned (${range}).`,
    summariesWithStats === 0
      ? 'None of them carried compaction stats, so a captured transcript here would record a compaction with no counts.'
      : `${summariesWithStats} of them carried compaction stats.`,
  ]
}

function statisticsFindings({ chats, summariesWithStats }: Counts) {
  const others = totalOf(chats, chat => chat.otherRowsWithCompactionStats)
  // `countRow` puts a row with stats into one of the two counters, so no row is counted twice: 3
  // summaries and 2 others make 5 rows.
  const rows = summariesWithStats + others
  // Without a row that carried stats there is nothing to say about fields, not even that none was
  // known.
  if (rows === 0) return []
  // Goes through the fixed list and not through the rows, so the names come in the same order
  // every time and a name found in a row can't get into the text. A count of 0 drops the field.
  const fields = COMPACTION_STAT_FIELDS.filter(field => chats.some(chat => chat.compactionStatFields[field]))
  // This counts fields and not rows: a single row with two unknown stats adds 2.
  const unknown = totalOf(chats, chat => chat.unknownCompactionStatFields)
  return [
    others > 0 &&
      `${others} row(s) that this check does not recognise as a compaction summary carried compaction stats of their own. They are counted as stat-bearing rows and nothing more: carrying stats does not make a row a summary.`,
    fields.length > 0
      ? `Across those ${rows} row(s), the stat fields present were: ${fields.join(', ')}.`
      : `Across those ${rows} row(s), no stat field this version knows about carried a value.`,
    unknown > 0 &&
      `${unknown} stat field(s) present are not ones this version knows about; they are counted here and not named.`,
  ]
}
