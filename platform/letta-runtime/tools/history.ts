// Searches what was said, in all chats of the companion.
import { readRuntimeNotice } from '../../../ground/marks/runtime-notice.ts'
import { matchFor } from '../../../ground/search-words.ts'
import { localTime } from '../models/local-time.ts'
import { recordText } from '../store/message-search.ts'
import type { SearchHit } from '../store/store.ts'
import { HEARD_STRANGERS, isFromStranger, isOfRoom, senderOf, tellsOfStrangers } from '../stranger-mark.ts'
import { partAround } from './closest-lines.ts'
import { record, string, type Tool, text } from './tool.ts'

const SHOWN = 500
const SHOWN_HITS = 20
/** Where only some of them may be shown. */
const MOST_HITS = 1_000

const NAMES_DAY = /\b\d{4}-\d\d\b/

export const historyTool: Tool = {
  name: 'conversation_search',
  description:
    'Searches everything that was ever said in your conversations. What has most of the words comes first, and the newest of it. Conversations imported from other apps are in your memory instead.',
  parameters: record(
    { query: string('Words to look for, or a question; also the month or day when it was said, as in "trip 2026-04"') },
    ['query'],
  ),
  kind: 'look',
  async run(input, { store, agentId, onlyConversation, onlyRoom, withoutStrangers }) {
    const query = text(input, 'query')
    const match = matchFor(query)
    const isChosen = onlyRoom !== undefined || withoutStrangers === true
    const found = await store.searchMessages(
      agentId,
      query,
      isChosen ? MOST_HITS : SHOWN_HITS + 1,
      onlyConversation,
      NAMES_DAY.test(query),
    )
    const fitting = found
      .map(hit => ({ ...hit, sender: hit.sender ?? senderOf(recordText(hit)) }))
      .filter(({ sender }) => !onlyRoom || isOfRoom(sender, onlyRoom))
      // The account's service doesn't tell whom an answer answered.
      .filter(hit => !withoutStrangers || store.backend === 'local' || hit.message_type === 'user_message')
      .filter(({ sender }) => !withoutStrangers || !tellsOfStrangers(sender))
    const hits = fitting.slice(0, SHOWN_HITS)
    const lines = hits.map(hit => {
      const who = `${hit.message_type.replace('_message', '')}${isFromStranger(hit.sender) ? ', with a stranger' : ''}`
      return `${dateOf(hit)}, ${who} (${hit.conversation_id}): ${partAround(shownText(hit), match, SHOWN)}`
    })
    // Of a long day, the morning is missing.
    if (fitting.length > SHOWN_HITS) lines.push('(There are more; narrow the search.)')
    if (!onlyConversation && hits.some(({ sender }) => tellsOfStrangers(sender))) lines.push(HEARD_STRANGERS)
    return lines.join('\n') || 'Nothing was found.'
  },
}

/** Of a question's card only the person's answers: all that they could have chosen would leave no room for them. */
function shownText(hit: SearchHit): string {
  const text = recordText(hit)
  const notice = readRuntimeNotice(text)
  return notice?.isAnswer ? notice.words : text
}

const dateOf = ({ date }: { date: string }) => (Number.isNaN(Date.parse(date)) ? date : localTime(Date.parse(date)))
