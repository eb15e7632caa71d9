// Where a call of `MessageChannel` leads. Only the calling companion's own bots are ever looked at.
import type { Json } from '../protocol/frames.ts'
import type { ChannelCallFrame } from '../protocol/pushed-frames.ts'
import type { Channel } from './channel.ts'
import { openerOf } from './groups.ts'
import { type Account, nameOf } from './kept/accounts.ts'
import { listeningIn } from './listening.ts'
import type { ChatAddress, Origin } from './platforms/platform.ts'

export interface Destination extends ChatAddress {
  channel: Channel
  account: Account
  /** The chat has a route to the companion. */
  isRouted: boolean
  /** The message that the turn answers, when it came from this very chat. */
  origin: Origin | null
}

/** A model gives ids as texts or as numbers. */
export const given = (value: unknown) =>
  typeof value === 'string' || typeof value === 'number' ? `${value}`.trim() : ''

/** What models write that fill in every field. */
const NO_ID = /^(?:0|none|null|undefined|n\/a)$/i

/** Ids become parts of addresses. */
export function idIn(input: Json, key: string): string {
  const id = given(input[key]).replace(NO_ID, '')
  if (id !== '' && !/^-?\d+$/.test(id)) throw new Error(`"${key}" must be an id of digits.`)
  return id
}

export async function destinationOf(
  channels: Channel[],
  call: ChannelCallFrame,
  stopped: AbortSignal,
): Promise<Destination> {
  const { agent_id: agentId, input } = call
  const channel = channels.find(({ id }) => id === given(input.channel).toLowerCase())
  if (!channel) throw new Error('"channel" must be "telegram" or "discord".')
  const from = call.origin?.channel === channel.id ? (call.origin as Origin) : null
  const thread = idIn(input, 'thread_id')
  // A Discord thread is a chat of its own.
  const named = (channel.id === 'discord' && thread) || idIn(input, 'chat_id')
  const account = botOf(channel, call, named, from)
  await channel.startMissing(account.accountId, stopped)
  const idNow = (chatId: string) => channel.routes.idNow(account.accountId, chatId)
  const answered = from?.accountId === account.accountId ? { ...from, chatId: idNow(from.chatId) } : null
  const chatId = (named && idNow(named)) || answered?.chatId || (await personsChat(channel, account))
  const ownThread = answered?.chatId === chatId ? answered.threadId : null
  const threadId = (channel.id === 'telegram' && thread) || ownThread
  const origin = answered?.chatId === chatId && answered.threadId === threadId ? answered : null
  const isRouted = channel.routes.ofChat(account.accountId, chatId).some(route => route.agentId === agentId)
  if (call.origin_only && !origin) {
    throw new Error(
      'While you answer a message from Telegram or Discord, you can write only to the chat that it came from. Leave out “chat_id” and “thread_id”.',
    )
  }
  // The person may have shut the door while the answer was being written.
  if (origin && !isStillHeard(channels, agentId, origin)) {
    throw new Error('That chat is no longer connected, so nothing was sent.')
  }
  return { channel, account, chatId, threadId, isRouted, origin }
}

function botOf(channel: Channel, call: ChannelCallFrame, chatId: string, from: Origin | null): Account {
  const own = channel.accounts.all.filter(({ agentId }) => agentId === call.agent_id)
  if (own.length === 0) throw new Error(`You have no ${channel.kind.name} bot.`)
  const wanted = given(call.input.account_id ?? call.input.accountId).toLowerCase()
  const isWanted = (account: Account) =>
    [account.accountId, nameOf(account)].some(name => name?.toLowerCase() === wanted)
  // The only one may have had another name when a schedule was written.
  const fitting = wanted && own.length > 1 ? own.filter(isWanted) : own
  const hasChat = fitting.filter(({ accountId }) => channel.routes.ofChat(accountId, chatId).length > 0)
  const chosen =
    fitting.find(({ accountId }) => accountId === from?.accountId) ??
    [fitting, hasChat].find(bots => bots.length === 1)?.[0]
  if (chosen) return chosen
  const names = own.map(account => `${account.accountId}${nameOf(account) ? ` ("${nameOf(account)}")` : ''}`)
  throw new Error(`Name one of your ${channel.kind.name} bots in "account_id": ${names.join(', ')}.`)
}

export const SWITCHED_OFF = 'That bot is switched off, so nothing was sent.'

const NOT_THERE = 'Your person has no direct chat with this bot yet. They have to write to it first.'

const UNNAMED =
  'It isn’t certain which chat is your person’s own, so nothing was sent. They can name it in Channels: “Manage” lists this bot’s chats, and “This is me” stands beside each direct one. If theirs isn’t among them, they have to write to the bot and let themselves in first.'

const NO_MAKER =
  'Discord hasn’t said who made this bot, and only they count as your person there, so nothing was sent. Discord is asked again when they stop and start the bot in Channels.'

/**
 * What is meant for the person alone goes to who made the bot, where the platform tells, else to whom the person has named
 * as themselves. Nobody stands in for them.
 */
async function personsChat(channel: Channel, account: Account): Promise<string> {
  const { accountId, agentId } = account
  const routes = channel.routes.all.filter(route => route.accountId === accountId && route.agentId === agentId)
  if (channel.id === 'telegram') {
    // A direct chat has the id of its person there.
    const direct = routes.filter(({ chatId }) => /^\d+$/.test(chatId))
    const personId = channel.personOn(account)
    const own = direct.find(({ chatId }) => chatId === personId)
    if (own) return own.chatId
    throw new Error(direct.length === 0 || personId ? NOT_THERE : UNNAMED)
  }
  const bot = channel.bot(accountId)
  if (!bot) throw new Error(SWITCHED_OFF)
  const { makerId } = await bot.started
  if (!makerId) throw new Error(NO_MAKER)
  const own = routes.find(({ senderId }) => senderId === makerId)
  if (own) return own.chatId
  throw new Error(NOT_THERE)
}

/**
 * Whether what a schedule began may write there unasked. Its companion may have read a stranger's wishes, so it takes more
 * than a chat of the companion's: the person's own, or one that the schedule names.
 */
export async function mayReport(schedule: string, to: Destination): Promise<boolean> {
  const { channel, account, chatId, isRouted } = to
  if (!isRouted) return false
  const ids: string[] = schedule.match(/-?\d+/g) ?? []
  // Its group may have moved since.
  const isNamed = ids.some(id => channel.routes.idNow(account.accountId, id) === chatId)
  return isNamed || chatId === (await personsChat(channel, account).catch(() => null))
}

/** Whether an answer may still reach whoever asked. */
export function isStillHeard(channels: Channel[], agentId: string, origin: Origin): boolean {
  const { accountId, chatId, chatType, senderId, room, wasKnown } = origin
  const channel = channels.find(({ id }) => id === origin.channel)
  const account = channel?.accounts.find(accountId)
  if (!channel?.bot(accountId) || !account) return false
  if (!channel.routes.ofChat(accountId, chatId).some(route => route.agentId === agentId)) return false
  if (chatType === 'channel' && listeningIn(account.settings, room) === null) return false
  const isKnown = channel.knows(account, senderId)
  if (wasKnown && !isKnown) return false
  if (chatType === 'direct') return channel.admits(account, senderId)
  return isKnown || openerOf(channel, account, origin) !== undefined
}
