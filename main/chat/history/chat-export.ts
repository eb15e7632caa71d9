/*
 * Turns a whole chat into one Markdown text. The history is loaded page by page from the newest
 * backwards, put into reading order without repeated rows, and each row then becomes a few lines
 * that say whose words they are. If the beginning couldn't be reached, or only a summary of it is
 * left, a quoted note under the heading tells the reader.
 */
import { channelOf, withChannelWords } from '../../../bridge/chat/message-markup.ts'
import type { ChatRow } from '../../../bridge/records/chat.ts'
import { answersIn } from '../../../ground/marks/question-answers.ts'
import { readRuntimeNotice } from '../../../ground/marks/runtime-notice.ts'
import { sentWords, spokenWords } from '../../../ground/marks/sent-words.ts'
import type { Live } from '../../live/live.ts'
import { shownTitle } from '../conversation-summary.ts'
import { loadHistory } from './history.ts'

const EXPORT_PAGE = 1000
const EXPORT_MAX_PAGES = 200
const INCOMPLETE =
  "This export starts part-way through the chat: its earliest messages couldn't be read and are not included."

/** The whole chat as a Markdown document, with its title. */
export async function conversationMarkdown(live: Live, chatId: string): Promise<{ markdown: string; title: string }> {
  const { rows, complete } = await readWholeChat(live, chatId)
  const title = shownTitle(live, chatId)
  const agentName = live.agentNameFor(chatId) ?? 'Agent'
  return { markdown: chatToMarkdown(title, agentName, rows, complete ? undefined : INCOMPLETE), title }
}

async function readWholeChat(live: Live, chatId: string): Promise<{ rows: ChatRow[]; complete: boolean }> {
  const pages: ChatRow[][] = []
  let before: string | undefined
  let complete = false
  // Running into the limit of 200 pages leaves complete false, and that is what brings the note
  // into the export.
  while (!complete && pages.length < EXPORT_MAX_PAGES) {
    const { rows, hasMore, nextBefore } = await loadHistory(live, chatId, EXPORT_PAGE, { before })
    pages.push(rows)
    complete = !hasMore
    // With no cursor, or one that hasn't moved, another request would bring nothing older. If
    // hasMore was still true at this point, the export counts as incomplete.
    if (nextBefore === null || nextBefore === before) break
    before = nextBefore
  }
  const byKey = new Map<string, ChatRow>()
  // The pages were collected newest first, so they are reversed before they are joined. A key that
  // occurs on two pages keeps its row from the older page, because that one is met first.
  for (const row of pages.reverse().flat()) if (!byKey.has(row.key)) byKey.set(row.key, row)
  const rows = [...byKey.values()]
  return { rows, complete: complete && !lacksSummarised(live, rows) }
}

/** Only an account goes on listing the messages that a summary has replaced. */
const lacksSummarised = ({ settings }: Live, rows: ChatRow[]) =>
  settings.getConnectionConfig().backend !== 'cloud' && rows.some(({ kind }) => kind === 'compaction')

function chatToMarkdown(title: string, agentName: string, rows: ChatRow[], note?: string): string {
  return [
    `# ${title}`,
    '',
    `With ${agentName}, exported from Tallowmere on ${new Date().toLocaleString()}.`,
    '',
    ...(note ? [`> ${note}`, ''] : []),
    ...rows.flatMap(row => [...linesOf(row, agentName), '']),
  ].join('\n')
}

function linesOf(row: ChatRow, agentName: string): string[] {
  switch (row.kind) {
    case 'user':
      return row.source === 'controller' ? ['**Automatic message:**', '', row.text] : messageLines(row.text)
    case 'assistant':
      return [`**${agentName}:**`, '', row.text]
    case 'reasoning':
      // Every further line gets its own quote sign, since a blank line within the thinking would
      // otherwise end the quotation.
      return [`> *Thinking:* ${row.text.replaceAll('\n', '\n> ')}`]
    case 'tool_call': {
      const { toolName, toolInput, result } = row
      // The order of the checks below decides the label: the person's answers come first, then
      // words spoken aloud, then words sent to a channel. The bare mention of the tool is for
      // calls that hold none of these.
      const sent = sentWords(toolName, toolInput)
      const answers = answersIn(toolName, result?.content ?? '')
      if (answers) return ['**You:**', '', answers]
      // A failed call isn't quoted as spoken. It goes on to the checks below and ends as an
      // unconfirmed message or as a mention marked as failed.
      const spoken = result?.isError ? null : spokenWords(toolName, toolInput)
      if (spoken) return [`**${agentName}, in a voice message:**`, '', spoken]
      if (!sent) return [`*${agentName} used ${toolName}${result?.isError ? ' (failed)' : ''}.*`]
      // After a failure it may have arrived all the same.
      const doubt = result?.isError ? ' (unconfirmed)' : ''
      return [`**${agentName}, via ${nameOf(sent.channel || 'channel')}${doubt}:**`, '', sent.text]
    }
    case 'compaction':
      return ['---', '', '*Earlier messages were summarised:*', '', row.summary, '', '---']
  }
}

/**
 * Changes the first character alone, so "telegram" becomes "Telegram"; an empty name stays empty,
 * as the pattern needs one character.
 */
const nameOf = (channel: string) => channel.replace(/^./, first => first.toUpperCase())

/** What came through a bot may be anybody's words, and begins with their name. */
function messageLines(text: string): string[] {
  const notice = readRuntimeNotice(text)
  if (notice) return [notice.isAnswer ? '**You:**' : '**Automatic message:**', '', notice.words]
  const channel = channelOf(text)
  if (channel === undefined) return ['**You:**', '', text]
  return [`**Via ${nameOf(channel)}:**`, '', withChannelWords(text)]
}
