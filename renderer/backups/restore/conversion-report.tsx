/*
 * Tells in words what a conversion brings into a local chat, what it changes on the way and what
 * it leaves behind. The summary's counts are turned into paragraphs, and a count of zero drops its
 * sentence or paragraph. Below them stands either one line saying that nothing is lost or a
 * breakdown of the messages left out, by reason, by chat and by example.
 */
import { type ConversionSummary, PICTURE_PLACEHOLDER } from '../../../bridge/records/recovery.ts'
import { countedLarge, oneOr } from '../../ui/counted.ts'
import { Card } from '../../ui/layout/card.tsx'
import { bytes } from '../byte-size.ts'
import { Fold, Heading, Lines } from './lists.tsx'
import { chatName, grouped, marksUnansweredCalls } from './wording.ts'

/**
 * The paragraphs are keyed by their own text, so no two of them may read the same.
 */
export const ConversionReport = ({ summary }: { summary: ConversionSummary }) => (
  <Card as="section" aria-label="What comes across">
    <Heading>What comes across</Heading>
    {paragraphsOf(summary).map(text => (
      <p key={text}>{text}</p>
    ))}
    {summary.unconvertedTotal === 0 ? <p>Every message comes across.</p> : <LeftOut {...summary} />}
  </Card>
)

/**
 * The order of the array is the order on the page. A condition that doesn't hold leaves false in
 * its place, and the filter at the end takes those out.
 */
function paragraphsOf(summary: ConversionSummary): string[] {
  const { chats, messages, historyParts, pictures, reorderedResults, closedWindowCalls, excludedChats } = summary
  // The counted words bring their own full stop: 2 parts give "Older messages are split into 2
  // read-only history parts." With none, the first paragraph simply ends after the size.
  const history =
    historyParts > 0
      ? `Older messages are split into ${countedLarge(historyParts, 'read-only history part.', 'read-only history parts.')}`
      : ''
  // A chat titled Tea with 4 messages reads "Tea (4 messages)"; several are parted by semicolons,
  // as a title may hold a comma.
  const excluded = excludedChats.map(chat => `${chat.title} (${countedLarge(chat.messages, 'message')})`).join('; ')
  return [
    `${countedLarge(chats, 'chat', 'chats')}, ${countedLarge(messages, 'message')} (${bytes(summary.bytes)}). ${history}`,
    pictures.placeholders > 0 && picturesText(pictures),
    reorderedResults > 0 && reorderedText(summary),
    closedWindowCalls > 0 &&
      `${countedLarge(closedWindowCalls, 'pending tool call was', 'pending tool calls were')} abandoned by your choice: each keeps its call, with a note that the outcome is unknown and it must not be run again.`,
    excludedChats.length > 0 && `Kept as read-only incomplete history by your choice, with no live chat: ${excluded}.`,
    marksUnansweredCalls(summary) &&
      `${countedLarge(summary.unansweredCalls, 'tool call', 'tool calls')} in older messages never got a result in Cloud. Each is marked with a note saying so; the outcome is unknown, not failed.`,
  ].filter(text => text !== false)
}

/**
 * Called when at least one picture was replaced. The first sentence stands in any case; the other
 * three appear where their count is above zero.
 */
const picturesText = ({ placeholders, inWindow, omitted, captured, unknown }: ConversionSummary['pictures']) =>
  [
    `Without pictures: ${countedLarge(placeholders, 'picture is', 'pictures are')} shown as "${PICTURE_PLACEHOLDER}", ${grouped(inWindow)} of them in what your companion currently has in mind.`,
    omitted > 0 && `${grouped(omitted)} weren't in this backup (pictures were switched off).`,
    captured > 0 && `${grouped(captured)} are in the backup but can't go into a local chat.`,
    unknown > 0 && `${grouped(unknown)} have no record of whether they were kept.`,
  ]
    .filter(Boolean)
    .join(' ')

function reorderedText({ reorderedResults, reorderedWindows }: ConversionSummary): string {
  const results = countedLarge(
    reorderedResults,
    'tool result was recorded before the call that produced it; it is placed after the call',
    'tool results were recorded before the call that produced them; they are placed after the call',
  )
  // Results can be out of order without any current window being touched. The sentence then ends
  // here, instead of going on with "and 0 chats' current windows".
  if (reorderedWindows === 0) return `${results}.`
  const windows = countedLarge(reorderedWindows, "chat's current window was", "chats' current windows were")
  return `${results}, and ${windows} put in that order too.`
}

/**
 * Rendered when the total isn't zero. The split by chat needs at least two chats, because with one
 * it would repeat the total. Both folds get a function, so their rows are built when the fold asks
 * for them.
 */
const LeftOut = ({ unconvertedTotal: total, unconvertedByReason, unconvertedByChat, examples }: ConversionSummary) => (
  <>
    <Heading>What won't come across</Heading>
    <p>{`${countedLarge(total, 'message', 'messages')} can't be carried into a local chat. ${oneOr(total, 'It stays', 'They stay')} in your backup.`}</p>
    <Lines lines={unconvertedByReason.map(({ count, reason }) => `${grouped(count)} · ${reason}`)} />
    {unconvertedByChat.length > 1 && (
      <Fold title="By chat">
        {() => <Lines lines={unconvertedByChat.map(({ chat, count }) => `${chatName(chat)}: ${grouped(count)}`)} />}
      </Fold>
    )}
    {examples.length > 0 && (
      <Fold title="Examples">
        {() => (
          <Lines
            lines={examples.map(({ chat, messageType, reason }) => `${chatName(chat)} · ${messageType}: ${reason}`)}
          />
        )}
      </Fold>
    )}
  </>
)
