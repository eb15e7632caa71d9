/*
 * Works out for each channel when the newest message came in through a bot that the settings don't
 * know. One page of the main chat is read, newest first, and its user messages are searched for
 * notification tags, whose attributes name the account and the channel. A chat that can't be read
 * gives an empty record, the same as one without such messages.
 */
import type { MessageRecord } from '#letta-client'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { CHANNEL_IDS } from '../../../bridge/records/channels.ts'
import type { Live } from '../../live/live.ts'
import { contentText, readMessages } from './message-pages.ts'

const SEEN_MESSAGES = 100
const WINDOW_MS = 30 * 24 * 60 * 60 * 1000
/** The clocks of two computers differ. */
const AHEAD_MS = 60_000
const NOTICE = /<channel-notification\b([^<>]*)>/g

/** When somebody last reached the companion through each channel and a bot of another place, as ISO text. */
export async function channelActivity(live: Live, agentId: string): Promise<Record<string, string>> {
  const newest = await readMessages(live, mainChatId(agentId), { limit: SEEN_MESSAGES, order: 'desc' }).catch(
    () => null,
  )
  return latestChannelActivity(newest?.messages ?? [], live.clock.now(), live.settings.knowsChannelBot)
}

function latestChannelActivity(
  messages: MessageRecord[],
  now: number,
  isOwn: (accountId: string) => boolean,
): Record<string, string> {
  const latest = new Map<string, number>()
  for (const message of messages) {
    const time = Date.parse(message.date ?? message.created_at ?? '')
    // A message without a readable date has NaN as its time, which makes both comparisons false,
    // so it is passed over.
    const counts = time >= now - WINDOW_MS && time <= now + AHEAD_MS
    if (!counts || !['user_message', 'user'].includes(message.message_type ?? message.role)) continue
    for (const [, about] of contentText(message.content).matchAll(NOTICE)) {
      if (isOwn(attributeIn(about!, 'account_id'))) continue
      const source = attributeIn(about!, 'source').toLowerCase()
      const channel = CHANNEL_IDS.find(name => source.includes(name))
      // Taking the larger time keeps the result independent of the order in which the messages
      // come.
      if (channel) latest.set(channel, Math.max(time, latest.get(channel) ?? 0))
    }
  }
  return Object.fromEntries([...latest].map(([channel, time]) => [channel, new Date(time).toISOString()]))
}

const attributeIn = (attributes: string, name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(attributes)?.[1] ?? ''
