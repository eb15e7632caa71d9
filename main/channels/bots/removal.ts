// Removes a bot: a companion's own, or one that belongs to nobody any more.
import { boundAgentId } from './account-view.ts'
import { gatewayAccounts } from './accounts.ts'
import { UNFINISHED_MOVE } from './bot-records.ts'
import { type BotAddress, type Bots, knownCompanions, withOwnedBot } from './bots.ts'

export function removeChannelAccount(bots: Bots, bot: BotAddress, agentId: string): Promise<void> {
  return withOwnedBot(bots, bot.account_id, agentId, 'be removed', () => removeBot(bots, bot))
}

export function removeUnassignedChannelBot(bots: Bots, bot: BotAddress): Promise<void> {
  const { records } = bots
  const { channel_id, account_id } = bot
  return bots.withBot(account_id, async () => {
    const { agentId, here, transfer } = records.botOwner(account_id)
    // Whether the companion was deleted is known only if it belongs to the present connection.
    const isOrphan = agentId !== null && here && (await knownCompanions(bots))?.has(agentId) === false
    if (agentId && !isOrphan) {
      throw new Error("This bot belongs to a companion. Remove it from that companion's Channels page.")
    }
    // An unfinished move is finished on its companion's page. A deleted companion has none, so its bot may go.
    if (transfer && !isOrphan) throw new Error(UNFINISHED_MOVE)
    records.assertNotElsewhere(account_id)
    const account = (await gatewayAccounts(bots, channel_id)).find(account => account.account_id === account_id)
    if (!account) throw new Error('That bot is no longer set up here.')
    const bound = boundAgentId(account)
    if (bound) await assertGone(bots, bound)
    await removeBot(bots, bot)
  })
}

async function assertGone(bots: Bots, agentId: string): Promise<void> {
  const companions = await knownCompanions(bots)
  if (!companions) {
    throw new Error(
      "Tallowmere couldn't check whether this bot's companion still exists, so it wasn't removed. Try again in a moment.",
    )
  }
  if (companions.has(agentId)) {
    throw new Error("This bot answers for another companion. Remove it from that companion's Channels page.")
  }
}

async function removeBot({ settings, gatewayRequest }: Bots, bot: BotAddress): Promise<void> {
  await gatewayRequest('channel_account_stop', bot).catch(() => {})
  await gatewayRequest('channel_account_delete', bot)
  settings.forgetChannelBot(bot.account_id)
  if (bot.channel_id === 'discord') settings.forgetDiscordAccount(bot.account_id)
}
