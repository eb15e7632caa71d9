// A connection check's counts in words: for the panel, and to be copied into a report of a problem.
import type {
  CaptureDiagnosticChat,
  CaptureDiagnosticLimits,
  CaptureDiagnosticReport,
} from '../../../bridge/records/connection-check.ts'
import { smallBytes as size } from '../byte-size.ts'

/**
 * Rounds to whole seconds: 1499 ms becomes 1, and anything under 500 ms becomes 0.
 */
const seconds = (ms: number) => Math.round(ms / 1000)
/**
 * A count can be its own condition, since 0 gives the empty string just as false does. The text is
 * built either way, so it must not depend on the condition to be valid.
 */
const only = (holds: unknown, text: string) => (holds ? text : '')

/**
 * Names with a count of zero are dropped: { user: 3, assistant: 2, tool: 0 } becomes "user 3,
 * assistant 2". With nothing left it says "none", a word chatLine compares against, so the two
 * must change together.
 */
function counted(counts: Record<string, number>): string {
  const present = Object.entries(counts).filter(([, count]) => count > 0)
  return present.map(pair => pair.join(' ')).join(', ') || 'none'
}

/**
 * The failure is tested first; otherwise a record that couldn't be read might pass for one that
 * reports no window. Only null means "not reported": a count of 0 is an answer and reads "0
 * id(s)".
 */
function windowOf({ contextFailure, sourceWindowIds }: CaptureDiagnosticChat): string {
  if (contextFailure) return "unknown — this chat's own record could not be read"
  return sourceWindowIds === null ? 'not reported' : `${sourceWindowIds} id(s)`
}

/**
 * One line per chat, used by the panel and the copied text alike. Parts that come out empty are
 * filtered away before joining, so no doubled separators appear.
 */
export function chatLine(chat: CaptureDiagnosticChat): string {
  const {
    messagesRead,
    messagesReceived,
    unknownCompactionStatFields: unknown,
    otherRowsWithCompactionStats: others,
  } = chat
  const name = `${chat.chat}${only(chat.main, ' · main')}${only(chat.archived, ' · archived')}`
  // Shown only when more messages arrived than were counted: 50 read of 60 received adds " (60
  // arrived)", while equal numbers add nothing.
  const arrived = only(messagesReceived > messagesRead, ` (${messagesReceived} arrived)`)
  const roles = counted(chat.roles)
  return [
    `${name}: ${messagesRead} message(s) counted over ${chat.pagesRead} page(s)${arrived}`,
    `summaries ${chat.summaries} (with stats ${chat.summariesWithStats}${only(unknown, `, ${unknown} unknown field(s)`)})`,
    only(others, `other row(s) carrying compaction stats: ${others}`),
    `stat fields: ${counted(chat.compactionStatFields)}`,
    `active-context window: ${windowOf(chat)} (${chat.contextFields.join(', ') || 'no context fields'}; ${chat.contextSource})`,
    `types: ${counted(chat.messageTypes)}`,
    only(roles !== 'none', `roles: ${roles}`),
    [`scan: ${chat.scan}`, chat.stoppedBecause, chat.failure].filter(Boolean).join(' — '),
  ]
    .filter(Boolean)
    .join(' · ')
}

/**
 * Only the message total gets digit grouping here. "so far" marks a listing that was cut short,
 * where the number of chats reported may not be the whole.
 */
export const summaryLine = (report: CaptureDiagnosticReport) =>
  [
    `${report.chatsScanned} of ${report.chatsReported} chat(s) listed${only(report.listingBounded, ' so far')}`,
    `${report.messagesRead.toLocaleString()} message(s)`,
    `${report.summaries} summary row(s) (${report.summariesWithStats} with stats)`,
    `${report.chatsWithSourceWindow} chat(s) report an active context`,
  ].join(' · ')

/**
 * With 12 chats of which 2 failed this gives "Per-chat counts (12 chat(s), 2 could not be read)";
 * with no failure the second part is left out.
 */
export function chatsTitle({ chats }: CaptureDiagnosticReport): string {
  const failures = chats.filter(chat => chat.scan === 'failed').length
  return `Per-chat counts (${chats.length} chat(s)${only(failures, `, ${failures} could not be read`)})`
}

export const limitsLine = (limits: CaptureDiagnosticLimits) =>
  `Bounded at ${limits.chats} chats, ${limits.listPages} listing page(s), ${limits.pagesPerChat} message pages and ${limits.messagesPerChat} messages each, ${size(limits.jsonBytes)} and ${seconds(limits.milliseconds)} seconds, with ${seconds(limits.readMilliseconds)} seconds for any one read. A check that stopped early describes only what it read. A page is measured once it has arrived, so the last one can carry the counts past the byte limit, and when this check stops waiting for a read it stops waiting — not the same as stopping the read, which needs a connection that can be cancelled.`

/**
 * Plain text, one fact group per line: three lines of totals, then the findings, the chats and two
 * lines on limits. Two findings and three chats make ten lines.
 */
export function captureDiagnosticText(report: CaptureDiagnosticReport): string {
  const { limits, abandonedReads } = report
  const soFar = only(report.listingBounded, ' so far (the listing itself stopped at a limit)')
  // A cancelled check says so even if it was bounded too, so only one reason for stopping is ever
  // given.
  const stopped = report.cancelled ? ' · stopped on request' : only(report.bounded, ' · stopped at a limit')
  return [
    `Tallowmere connection check v${report.version} · ${report.backend} · ${report.startedAt}`,
    `Scanned ${report.chatsScanned} of ${report.chatsReported} chat(s) listed${soFar}, ${report.messagesRead} message(s) counted of ${report.messagesReceived} received, ${size(report.jsonBytesRead)} received, ${report.elapsedMs} ms${stopped}`,
    `Summaries ${report.summaries} (with stats ${report.summariesWithStats}) · chats reporting an active-context window ${report.chatsWithSourceWindow}${only(abandonedReads, ` · ${abandonedReads} read(s) abandoned`)}`,
    ...report.findings.map(finding => `- ${finding}`),
    ...report.chats.map(chatLine),
    `Limits: ${limits.chats} chats, ${limits.listPages} listing page(s) per listing, ${limits.pagesPerChat} message pages each, ${limits.messagesPerChat} messages each, ${size(limits.jsonBytes)}, ${seconds(limits.milliseconds)} s in all and ${seconds(limits.readMilliseconds)} s for any one read.`,
    'Limits: a page is measured only once it has arrived, so the last page of a chat can carry the counts past the byte limit; and when this check stops waiting for a read it stops waiting, which is not the same as stopping the read — where the connection cannot be cancelled, the read may go on.',
  ].join('\n')
}
