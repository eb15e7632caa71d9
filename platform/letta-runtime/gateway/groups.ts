// Anybody can add a bot to a Telegram group or a Discord server of their own. So it answers in one only from the moment
// in which somebody whom the person chose has spoken to it there, and only as long as that one is still chosen.
import type { Channel } from './channel.ts'
import type { Account } from './kept/accounts.ts'
import type { Incoming } from './platforms/platform.ts'

/** In a route's `openedBy`: the one who made the bot, and so needs no approval. */
export const MAKER = 'maker'

/** By whom the group, or any channel of the server, is open now; undefined when it is closed. */
export function openerOf(
  channel: Channel,
  account: Account,
  { chatId, serverId }: Pick<Incoming, 'chatId' | 'serverId'>,
): string | undefined {
  const { all, ofChat } = channel.routes
  const routes = serverId
    ? all.filter(route => route.accountId === account.accountId && route.serverId === serverId)
    : ofChat(account.accountId, chatId)
  const openers = routes.flatMap(route => route.openedBy ?? [])
  return openers.includes(MAKER) ? MAKER : [...new Set(openers)].find(id => channel.knows(account, id))
}
