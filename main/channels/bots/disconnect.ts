// Disconnects chats from their bot: one that the person names, and those that lead to a chat that was archived.

import { CHANNEL_IDS } from '../../../bridge/records/channels.ts'
import { fieldsOf, listOf, textOf } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { setChannelAccess } from './access.ts'
import { findAccount } from './accounts.ts'
import type { BotAddress, Bots } from './bots.ts'
import { revokeApprovals } from './pairing-store.ts'
import { accountRoutes } from './routes.ts'

/** In place of a server's chat, until somebody writes there again. */
export const ARCHIVED = ''

const SEVERAL_TOPICS_DISCONNECT =
  "This group uses topics, and the bot has answered in more than one of them. Letta can't disconnect a group like that one topic at a time yet, so it is still connected. To stop the bot answering there, remove it from the group in Telegram."

export async function removeChannelRoute(bots: Bots, bot: BotAddress, chatId: string, agentId: string): Promise<void> {
  const { records } = bots
  const { account_id } = bot
  if (!agentId) throw new Error('No companion was named for this change.')
  if (!account_id) {
    throw new Error(
      "Which bot that chat is on wasn't named, so it can't be disconnected. Reopen Channels and try again.",
    )
  }
  await bots.withBot(account_id, async () => {
    records.assertNotElsewhere(account_id)
    const isOwn = records.ownerHere(account_id) === agentId
    if (!isOwn) await assertChatIsOwn(bots, bot, chatId, agentId)
    const personId = isOwn ? await personIn(bots, bot, chatId) : null
    await bots.gatewayRequest('channel_route_remove', { ...bot, chat_id: chatId }).catch(error => {
      throw /multiple routes for chat/i.test(messageOf(error)) ? new Error(SEVERAL_TOPICS_DISCONNECT) : error
    })
    if (personId === null) return
    await forgetPerson(bots, bot, personId, agentId).catch(error => {
      throw new Error(
        `That chat is disconnected, but the person in it is still approved, so they can't ask to be connected again yet. ${messageOf(error)}`,
      )
    })
  })
}

/** On a bot that isn't its own, a companion may disconnect a chat that comes to it. */
async function assertChatIsOwn(bots: Bots, bot: BotAddress, chatId: string, agentId: string): Promise<void> {
  const ownership = () => {
    const { agentId, connection, transfer } = bots.records.botOwner(bot.account_id)
    return JSON.stringify([agentId, connection, transfer !== null])
  }
  const before = ownership()
  const route = (await accountRoutes(bots, bot)).find(route => route.chat_id === chatId)
  if (!route) throw new Error('That chat is no longer connected. Reopen Channels to see what is.')
  if (route.agent_id !== agentId) bots.records.assertBotOwnedBy(bot.account_id, agentId, 'have its chats disconnected')
  if (ownership() === before) return
  throw new Error(
    'This bot changed while that chat was being disconnected, so nothing was disconnected. Reopen Channels to see what it has now.',
  )
}

/** Null for a chat of several. */
async function personIn(bots: Bots, bot: BotAddress, chatId: string): Promise<string | null> {
  if (bot.channel_id === 'telegram') return personOnTelegram(chatId)
  const route = (await accountRoutes(bots, bot)).find(route => route.chat_id === chatId)
  return textOf(route?.sender_id) || null
}

/** A direct chat has the id of its person there. */
export const personOnTelegram = (chatId: string) => (/^\d+$/.test(chatId) ? chatId : null)

/** Goes with their chat: as long as they are approved, they get no new code, or are answered as before. */
export async function forgetPerson(bots: Bots, bot: BotAddress, personId: string, agentId: string): Promise<void> {
  const account = await findAccount(bots, bot)
  if (account?.allowedUsers.includes(personId)) {
    const others = account.allowedUsers.filter(id => id !== personId)
    await setChannelAccess(bots, bot, account.access, others, agentId)
  } else await revokeApprovals(bots, bot, id => id === personId)
}

export async function releaseArchivedChat(bots: Bots, conversationId: string): Promise<void> {
  const { settings, gatewayRequest } = bots
  // First: else the upkeep of a Discord bot would lead the freed channels straight back to it.
  for (const [key, chat] of Object.entries(settings.discordServerChats())) {
    if (chat === conversationId) settings.setDiscordServerChat(key, ARCHIVED)
  }
  for (const [key, chat] of Object.entries(settings.discordChannelChats())) {
    if (chat === conversationId) settings.setDiscordChannelChat(key, '')
  }
  for (const channel_id of CHANNEL_IDS) {
    const leadingThere = async () =>
      listOf((await gatewayRequest('channel_routes_list', { channel_id })).routes)
        .map(fieldsOf)
        .filter(route => route.conversation_id === conversationId)
    for (const accountId of new Set((await leadingThere()).map(route => textOf(route.account_id)))) {
      await bots.withBot(accountId, async () => {
        // Read again: while this waited for the bot, another change may have led its routes elsewhere.
        for (const { account_id, chat_id } of await leadingThere()) {
          if (textOf(account_id) !== accountId) continue
          await gatewayRequest('channel_route_remove', { channel_id, ...(accountId && { account_id }), chat_id })
        }
      })
    }
  }
}
