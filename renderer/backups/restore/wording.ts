/*
 * Turns the records of a plan, a conversion and a result into the sentences that the recovery
 * views show. The functions keep no state, and the ones that count choose between singular and
 * plural wording. `compromises` returns sentences only for what applies, so an empty list tells
 * its caller that there is nothing to announce.
 */
import { isMainChatId } from '../../../bridge/chat/main-chat.ts'
import {
  type ContextCoverage,
  type ConversionSummary,
  PICTURE_PLACEHOLDER,
  type RecoveryMapping,
} from '../../../bridge/records/recovery.ts'
import { countedLarge, oneOr } from '../../ui/counted.ts'

const COVERAGE: Record<ContextCoverage, string> = {
  'translated-native':
    'Cloud chats carried over: each chat picks up from what your companion had in mind in Cloud, and older messages become read-only history you can open and search. It is a translation, not the exact Cloud context.',
  'native-all-conversations': 'Native context: all captured conversations, including compaction state.',
  'cloud-main-only':
    'Cloud MAIN ONLY: main Agent File context; other conversation contexts are archived, not rehydrated.',
  'archive-only': 'Archive only: no active context is rehydrated.',
}

/**
 * A coverage without an entry reads as 'archive-only', the text that promises least.
 */
export const coverageText = (coverage: ContextCoverage) => COVERAGE[coverage] ?? COVERAGE['archive-only']

/**
 * The main chat may come under its ID or as the literal 'default'; any other value is shown as it
 * is.
 */
export const chatName = (chat: string) => (isMainChatId(chat) || chat === 'default' ? 'Main chat' : chat)

/**
 * Follows the locale of the runtime: 1234 is "1,234" in US English.
 */
export const grouped = (count: number) => count.toLocaleString()

/** What a conversion has to change, a sentence for each kind of change. */
export function compromises(summary: ConversionSummary): string[] {
  // Each entry of the list below is a sentence or `false`, and the filter keeps the sentences in
  // order. It tests for exactly `false`, so every condition has to be a real comparison: a bare
  // count of 0 would stay in the list.
  const { pictures, unansweredCalls, closedWindowCalls: closed, excludedChats, reorderedResults } = summary
  // A clause within the picture sentence: with 12 placeholders and 3 in the window, the sentence
  // gains ", 3 of them in what your companion currently has in mind".
  const inMind =
    pictures.inWindow > 0 ? `, ${grouped(pictures.inWindow)} of them in what your companion currently has in mind` : ''
  const excluded = excludedChats.length
  const titles = excludedChats.map(chat => chat.title).join('; ')
  return [
    pictures.placeholders > 0 &&
      `${countedLarge(pictures.placeholders, 'picture is', 'pictures are')} replaced with "${PICTURE_PLACEHOLDER}"${inMind}. Your companion won't be able to see them.`,
    marksUnansweredCalls(summary) &&
      `${countedLarge(unansweredCalls, 'tool call', 'tool calls')} in older messages never got a result in Cloud; each gets a note saying the outcome is unknown.`,
    closed > 0 &&
      `${countedLarge(closed, 'tool call', 'tool calls')} your companion was still waiting on (an approval you never answered, or a result that never came) ${oneOr(closed, 'is', 'are')} closed with a note: outcome unknown, not to be run again. Your companion won't pick ${oneOr(closed, 'it', 'them')} up.`,
    excluded > 0 &&
      `${excluded} ${oneOr(excluded, 'chat is', 'chats are')} kept as read-only history without a live chat, because ${oneOr(excluded, 'its', 'their')} current window names messages the backup doesn't have: ${titles}. To continue from ${oneOr(excluded, 'it', 'one')}, start a new chat and paste what you need.`,
    summary.reorderedWindows > 0 &&
      countedLarge(
        reorderedResults,
        'tool result Cloud listed before its call is put after it.',
        'tool results Cloud listed before their call are put after it.',
      ),
  ].filter(sentence => sentence !== false)
}

/**
 * The count alone is not enough, as the sentence promises a note on each call and that holds only
 * for the policy 'annotate'.
 */
export const marksUnansweredCalls = ({ unansweredCalls, unansweredCallsPolicy }: ConversionSummary) =>
  unansweredCalls > 0 && unansweredCallsPolicy === 'annotate'

/**
 * Used for both the planned and the actual ancestry, so it must be true before and after a
 * restore. Both callers add the full stop.
 */
export const INERT_ANCESTRY = 'not installed; bundles remain inert archive data'

export function mappingText(mapping: RecoveryMapping): string {
  // A name left undefined falls back to its ID, so a mapping from a1 to b2 without names reads "a1
  // (a1) → b2 (b2)" after its kind.
  const { kind, originalId, destinationId, originalName = originalId, destinationName = destinationId } = mapping
  const permissions = mapping.permissions ? `· ${mapping.permissions}` : ''
  return `${kind}: ${originalName} (${originalId}) → ${destinationName} (${destinationId}) ${permissions}`
}
