// A bot that already answers for a companion, and has no owner on record, becomes that companion's when its page is seen.
import type { ChannelAccount, ChannelId } from '../../../bridge/records/channels.ts'
import { textOf } from '../../../ground/is-record.ts'
import { boundAgentId, type GatewayAccount, nameOf } from './account-view.ts'
import { gatewayAccounts, listChannelAccounts } from './accounts.ts'
import { addressOf, type Bots } from './bots.ts'
import { accountRoutes } from './routes.ts'

/** Runs a change, or refuses it while a recovery copy is being made. */
export type AsMutation = (change: () => Promise<void>) => Promise<void>

export async function listChannelAccountsForPage(
  bots: Bots,
  channelId: ChannelId,
  viewer: string,
  asMutation: AsMutation,
): Promise<ChannelAccount[]> {
  for (const account of viewer ? await gatewayAccounts(bots, channelId) : []) {
    // The page asks again in a few seconds.
    await adoptBoundBot(bots, channelId, account, viewer, asMutation).catch(() => {})
  }
  return listChannelAccounts(bots, channelId, viewer)
}

async function adoptBoundBot(
  bots: Bots,
  channelId: ChannelId,
  account: GatewayAccount,
  viewer: string,
  asMutation: AsMutation,
): Promise<void> {
  const { records, withBot } = bots
  const accountId = textOf(account.account_id)
  const isUnowned = () => {
    const record = records.get(accountId)
    if (!record) return true
    const fits =
      (record.channelId ?? channelId) === channelId && [null, records.connectionKey()].includes(record.connection)
    return fits && !record.agentId && !record.transfer
  }
  if (!accountId || boundAgentId(account) !== viewer || !isUnowned()) return
  const routes = await accountRoutes(bots, addressOf(channelId, accountId))
  if (routes.some(route => route.agent_id !== viewer)) return
  await asMutation(() =>
    withBot(accountId, () => {
      if (!isUnowned()) return
      records.setBotOwner(accountId, viewer, { channelId })
      console.log(
        `[channels] ${channelId} bot ${nameOf(account)} already answers for this companion in Letta; recorded as its bot`,
      )
    }),
  )
}
