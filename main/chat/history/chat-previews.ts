/*
 * Finds the newest words in each of a few chats and shortens them to one line. A chat must first
 * prove to belong to the given companion, and is then read backwards in small pages until a row
 * counts as something said. Before that test the rows are rewritten, so that words inside tool
 * calls and notices are found as well.
 */
import { channelOf, inWords, withChannelWords } from '../../../bridge/chat/message-markup.ts'
import type { ChatRow } from '../../../bridge/records/chat.ts'
import type { ConversationPreview } from '../../../bridge/requests/conversations.ts'
import { shortLine } from '../../../ground/cut-text.ts'
import { readRuntimeNotice } from '../../../ground/marks/runtime-notice.ts'
import { wordsOfCall } from '../../../ground/marks/sent-words.ts'
import { conversationAgent } from '../../companions/conversation-agent.ts'
import type { Live } from '../../live/live.ts'
import { projectHistory } from './chat-rows.ts'
import { readMessages } from './message-pages.ts'

const MAX_CHATS = 5
const PAGE = 8
const PAGES = 4
const MAX_TEXT = 240

/** The newest words of each chat; one that can't be read, has none or is another companion's is left out. */
export async function listConversationPreviews(
  live: Live,
  agentId: string,
  chatIds: string[],
): Promise<ConversationPreview[]> {
  // A bad list is refused as a whole before anything is read. The set shows up repeats: the ids a,
  // b, a leave a set of two, which is fewer than three.
  if (chatIds.length < 1 || chatIds.length > MAX_CHATS || new Set(chatIds).size < chatIds.length) {
    throw new Error('Presence previews require between one and five unique conversations.')
  }
  // The catch belongs to each chat on its own, so that one failure doesn't reject the whole list.
  const previews = await Promise.all(chatIds.map(chatId => previewOf(live, agentId, chatId).catch(() => null)))
  return previews.filter(preview => preview !== null)
}

async function previewOf(live: Live, agentId: string, chatId: string): Promise<ConversationPreview | null> {
  if ((await conversationAgent(live, chatId)) !== agentId) return null
  let before: string | undefined
  // Stops after four pages or 32 messages, so a chat that ends in a long run of silent tool calls
  // may have no preview.
  for (let page = 0, left = PAGE * PAGES; page < PAGES && left > 0; page++) {
    const limit = Math.min(PAGE, left)
    const { messages, hasMore, nextBefore } = await readMessages(live, chatId, { limit, order: 'desc', before })
    const rows = await live.higherRooms.markAutomaticRows(chatId, projectHistory(messages))
    // Rows are in reading order, so the last match is the newest. A tool call can pass isSpoken
    // only because asSaid has already made an assistant row of it.
    const row = rows.map(asSaid).findLast(isSpoken)
    if (row) {
      const isFromChannel = row.kind === 'user' && channelOf(row.text) !== undefined
      const said = {
        kind: row.kind,
        text: onOneLine(row.kind === 'user' ? inWords(row.text) : row.text),
        date: row.date ?? null,
      }
      return { conversationId: chatId, ...said, ...(isFromChannel && { isFromChannel }) }
    }

    // If no cursor came, the id of the last message serves, which is the oldest one on a
    // descending page. If hasMore is missing, a page of eight or more is taken to mean that there
    // are others. A cursor that is empty or the same as before ends the search instead of reading
    // the same page again.
    const next = nextBefore ?? messages.at(-1)?.id
    const more = hasMore ?? messages.length >= PAGE
    if (!more || typeof next !== 'string' || next === '' || next === before) return null
    before = next
    left -= messages.length
  }
  return null
}

/** What a companion answers on Telegram or Discord, or aloud, stands in its calls; the person's answers, in a notice. */
function asSaid(row: ChatRow): ChatRow {
  if (row.kind === 'user') {
    const notice = readRuntimeNotice(row.text)
    return notice?.isAnswer ? { ...row, text: notice.words } : row
  }
  const text = row.kind === 'tool_call' && wordsOfCall(row.toolName, row.toolInput)
  return text ? { ...row, kind: 'assistant', text } : row
}

type SpokenRow = Extract<ChatRow, { kind: 'user' | 'assistant' }> & { kind: 'user' | 'assistant' }

/** What the application or the runtime sent by itself is nobody's words. */
const isSpoken = (row: ChatRow): row is SpokenRow =>
  ((row.kind === 'user' && row.source !== 'controller') || row.kind === 'assistant') &&
  row.text.trim() !== '' &&
  !RUNTIMES_OWN.test(row.text)

/** A helper's report, a skill, an alert; or the remark that no answer came. */
const RUNTIMES_OWN = /^\s*(?:<(?:task-notification|skill_content|system-\w+)(?![\w-])|\*\([^)]*\)\*\s*$)/

function onOneLine(text: string): string {
  return shortLine(withChannelWords(text), MAX_TEXT)
}
