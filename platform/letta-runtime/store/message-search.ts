import { onTheClock } from '../../../ground/computers-zone.ts'
import { fieldsOf } from '../../../ground/is-record.ts'
import { isAutomaticNote } from '../../../ground/marks/automatic-notes.ts'
import { answersIn } from '../../../ground/marks/question-answers.ts'
import { readRuntimeNotice } from '../../../ground/marks/runtime-notice.ts'
import { withoutDelivery } from '../../../ground/marks/schedule-message.ts'
import { wordsOfCall } from '../../../ground/marks/sent-words.ts'
import { withoutReminders } from '../../../ground/marks/system-reminders.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { type Look, type Match, matchFor } from '../../../ground/search-words.ts'
import { A_STRANGER, holdsStrangers, senderOf } from '../stranger-mark.ts'
import type { LocalChat } from './local-chat.ts'
import { localRecordId } from './local-chat.ts'
import { isSaid, messageRecords, searchShare, textOf } from './message-records.ts'
import type { MessageRecord, SearchHit, StoredMessage } from './store.ts'

/** Most chats are short: one after another, years of them would take seconds of waiting for the disk. */
const AT_ONCE = 16

interface Found {
  look: Look
  hit: SearchHit
}

const bestOf = (found: Found[], match: Match, limit: number): Found[] =>
  found
    .map(one => ({ one, weight: match.weigh(one.look) * searchShare(one.hit), date: one.hit.date }))
    .sort((a, b) => b.weight - a.weight || (a.date < b.date ? 1 : a.date > b.date ? -1 : 0))
    .slice(0, limit)
    .map(({ one }) => one)

/** The messages of these chats that answer the query best, the newest first among equals. */
export async function searchChats(
  chats: LocalChat[],
  query: string,
  limit: number,
  withDays = false,
): Promise<SearchHit[]> {
  const match = matchFor(query)
  const found: Found[] = []
  for (let start = 0; start < chats.length; start += AT_ONCE) {
    const some = chats.slice(start, start + AT_ONCE)
    found.push(...(await Promise.all(some.map(chat => searchChat(chat, match, limit, withDays)))).flat())
  }
  return bestOf(found, match, limit).map(({ hit }) => hit)
}

async function searchChat(chat: LocalChat, match: Match, limit: number, withDays: boolean): Promise<Found[]> {
  let best: Found[] = []
  let full = 0
  /** Those of the exchange whose question is still to be read. */
  let answers: SearchHit[] = []
  const seen = new Set<string>()
  for await (const { entry } of chat.transcript.backward()) {
    // A summary only repeats what its messages say.
    if (entry.type === 'compaction' || seen.has(entry.message.id)) continue
    seen.add(entry.message.id)
    for (const record of spokenRecords(entry.message).reverse()) {
      const text = searchedText(record)
      const look = match.look(withDays ? withDay(text, record) : text)
      if (!look) continue
      const hit: SearchHit = { ...record, conversation_id: chat.id }
      best.push({ look, hit })
      answers.push(hit)
      if (look.isWordForWord && isSaid(hit)) full++
    }
    const sender = askedBy(entry.message)
    if (sender !== null) {
      for (const hit of answers) if (sender) hit.sender = sender
      answers = []
      if (full >= limit) return best
    }
    if (best.length > 4 * limit) best = bestOf(best, match, limit)
  }
  return best
}

/** Null where the question isn't reached yet. What follows upon strangers' words is as if they had asked. */
function askedBy(message: StoredMessage): string | null {
  if (message.role === 'user') return senderOf(textOf(message.content)) || (holdsStrangers(message) ? A_STRANGER : '')
  return holdsStrangers(message) ? A_STRANGER : null
}

/** Answers to a question were said like any other words. */
function spokenRecords(message: StoredMessage): MessageRecord[] {
  const records = messageRecords(message, localRecordId).map(asSaid)
  const answers = message.role === 'toolResult' && answersIn(message.toolName, textOf(message.content))
  return answers ? records.map(record => ({ ...record, message_type: 'user_message', content: answers })) : records
}

/** A message that was sent through a bot, or spoken, was said like any other. */
export function asSaid<Record extends MessageRecord>(record: Record): Record {
  const { name, arguments: input } = fieldsOf(record.tool_call)
  const content = wordsOfCall(String(name), parseJson(String(input)))
  return content ? { ...record, message_type: 'assistant_message', content } : record
}

/** As it stands in the chat: what a report quotes is no markup of its own there. */
export const recordText = ({ content, reasoning }: MessageRecord) =>
  withoutReminders(textOf((content ?? reasoning ?? '') as string | { type: string }[]))

/** For a query that also names when it was said. */
export const withDay = (text: string, { date }: MessageRecord) =>
  text && `${text}\n${onTheClock(Date.parse(date)).slice(0, 10)}`

const MARKUP = /<\/?(?:channel-notification|attachment|attached-file|attached-image|sent-gif)\b[^<>]*>/g
const NAMES = / (?:source|sender_name|chat_title|reply_to|forwarded_from|name|title)="([^"]*)"/g

/** Of what tells of a bot's message or of a file, only the names: else every one of them has an "account" or an "image". */
const withoutMarkup = (text: string) =>
  text.replace(MARKUP, tag => [...tag.matchAll(NAMES)].map(([, name]) => name).join('\n'))

/** What somebody said. A heartbeat comes several times a day, and would soon be all that is found of its words. */
export function searchedText(record: MessageRecord): string {
  const text = recordText(record)
  return isAutomaticNote(text) ? '' : withoutMarkup(readRuntimeNotice(text)?.words ?? withoutDelivery(text))
}
