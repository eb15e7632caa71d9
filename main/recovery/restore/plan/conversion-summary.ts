// A conversion's report, cut down to what a person can read.
import type { ConversionSummary } from '../../../../bridge/records/recovery.ts'
import type { CloudConversionReport } from '../../conversion/report.ts'

/**
 * Condenses a conversion report into the flat record that a restore plan shows, and folds reasons
 * that are nearly alike into counted lines. `rehearseConversion` feeds both: the folded reasons of
 * a blocked conversion go into `summarize` as `blocked`. Neither function changes its input. The
 * cap of 50 holds for the counts by reason, the counts by chat and the examples; the other lists
 * pass at full length.
 */
const LISTED = 50

/**
 * Highest count first: `{ a: 1, b: 3 }` gives `[['b', 3], ['a', 1]]`, and ties keep their order.
 * What lies past the cap is dropped, so the sum of these counts can be below `unconvertedTotal`.
 */
const largest = (counts: Record<string, number>) =>
  Object.entries(counts)
    .sort(([, a], [, b]) => b - a)
    .slice(0, LISTED)

export function summarize(report: CloudConversionReport, blocked: string[]): ConversionSummary {
  const { counts, claims, loss } = report
  return {
    chats: counts.conversations,
    messages: counts.messages,
    historyParts: counts.historyVolumes,
    bytes: counts.bytes,
    transcript: claims.transcript,
    unconvertedTotal: loss.unconvertedTotal,
    unconvertedByReason: largest(loss.unconvertedByReason).map(([reason, count]) => ({ reason, count })),
    unconvertedByChat: largest(loss.unconvertedByConversation).map(([chat, count]) => ({ chat, count })),
    examples: loss.unconverted
      .slice(0, LISTED)
      .map(({ conversationId, messageType, reason }) => ({ chat: conversationId, messageType, reason })),
    synthesized: loss.synthesized,
    notes: loss.notes,
    blocked,
    diagnostics: report.diagnostics,
    pictures: { ...loss.pictures },
    unansweredCalls: loss.unansweredCallsTotal,
    unansweredCallsPolicy: loss.unansweredCallsPolicy,
    activeContext: claims.activeContext,
    closedWindowCalls: loss.closedWindowCallsTotal,
    windowCallsPolicy: loss.windowCallsPolicy,
    fallbacks: loss.fallbacks,
    pendingWindowCalls: loss.pendingWindowCalls.map(chat => ({ ...named(chat), calls: chat.toolCallIds.length })),
    incompleteWindows: loss.incompleteWindows.map(chat => ({ ...named(chat), missing: chat.missing.length })),
    excludedChats: loss.excludedChats.map(chat => ({
      ...named(chat),
      missing: chat.missing.length,
      messages: chat.messages,
    })),
    qualifications: claims.qualifications,
    reorderedResults: loss.reorderedResultsTotal,
    reorderedWindows: loss.reorderedWindows,
  }
}

const named = ({ conversationId, title }: { conversationId: string; title: string }) => ({
  chatId: conversationId,
  title,
})

const SOME_MESSAGE = 'message …'

/** Reasons that differ only in the message that they name, or in their last brackets, become one line. */
export function groupReasons(reasons: string[], limit = 8): string[] {
  // An ID ends at a space, comma or closing bracket, so punctuation after it stays part of the
  // key.
  const reasonPattern = (reason: string) =>
    reason.replace(/message [^\s,)]+/g, SOME_MESSAGE).replace(/\([^()]*\)$/, '(…)')
  const lines = [...Map.groupBy(reasons, reasonPattern)].map(([key, group]) => {
    // A reason that stands alone keeps its own ID and brackets, which the key has lost.
    if (group.length === 1) return group[0]!
    const count = group.length.toLocaleString()
    const text = key.replace(/ \(…\)$/, '')
    // "Lost message a" and "Lost message b" become "Lost 2 messages"; "Too large (5 MB)" and "Too
    // large (7 MB)" become "Too large (2 times)".
    return text.includes(SOME_MESSAGE) ? text.replace(SOME_MESSAGE, `${count} messages`) : `${text} (${count} times)`
  })
  // Counts lines, not reasons: ten lines at a limit of 8 give eight and "… and 2 more like these."
  return lines.length > limit ? [...lines.slice(0, limit), `… and ${lines.length - limit} more like these.`] : lines
}
