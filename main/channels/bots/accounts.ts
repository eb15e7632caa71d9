// The bots that the gateway has: listed leniently for the screen, and strictly where privacy hangs on the answer.
import { CHANNEL_IDS, type ChannelAccount, type ChannelId } from '../../../bridge/records/channels.ts'
import type { PresenceChannelSummary } from '../../../bridge/requests/channels.ts'
import { fieldsOf, isRecord, listOf, textOf } from '../../../ground/is-record.ts'
import { type GatewayAccount, toAccount } from './account-view.ts'
import type { BotAddress, Bots } from './bots.ts'

/** So long after the service came up, a bot that isn't running yet is no problem. */
const CONNECTING_GRACE_MS = 60_000

/**
 * Asks the gateway anew each time. Entries of an odd shape are let through as they are; a request
 * that fails still rejects.
 */
export async function gatewayAccounts(bots: Bots, channel_id: ChannelId): Promise<GatewayAccount[]> {
  return listOf((await bots.gatewayRequest('channel_accounts_list', { channel_id })).accounts).map(fieldsOf)
}

/** The bot as it is now; none unless it is listed exactly once. */
export async function freshAccount(bots: Bots, { channel_id, account_id }: BotAddress) {
  const found = (await gatewayAccounts(bots, channel_id)).filter(account => account.account_id === account_id)
  // Two entries with the same id give undefined, as none does, since neither could be relied on to
  // be the bot.
  return found.length === 1 ? found[0] : undefined
}

export async function listChannelAccounts(bots: Bots, channelId: ChannelId, viewer = ''): Promise<ChannelAccount[]> {
  return (await gatewayAccounts(bots, channelId)).map(account => toAccount(bots, account, viewer))
}

/**
 * Takes the first match, unlike `freshAccount`. Without a viewer, `mine` and `elsewhere` are
 * false, as no owner is an empty string.
 */
export async function findAccount(bots: Bots, { channel_id, account_id }: BotAddress, viewer = '') {
  return (await listChannelAccounts(bots, channel_id, viewer)).find(({ accountId }) => accountId === account_id)
}

/** The channels that list the bot. */
export async function channelsOfBot(bots: Bots, accountId: string): Promise<ChannelId[]> {
  const lists = await Promise.all(CHANNEL_IDS.map(channelId => gatewayAccounts(bots, channelId)))
  // `Promise.all` keeps the order of `CHANNEL_IDS`, so the index leads from a channel to its own
  // list.
  return CHANNEL_IDS.filter((_, index) => lists[index]!.some(account => account.account_id === accountId))
}

/** One account that can't be read fails the whole list. */
async function inventoryChannelAccounts(bots: Bots, channel_id: ChannelId, viewer = '') {
  const { accounts } = await bots.gatewayRequest('channel_accounts_list', { channel_id })
  // A missing list throws instead of passing for "no bots", which would hide whom the bots lead
  // to.
  if (!Array.isArray(accounts) || !accounts.every(isReadable)) {
    throw new Error(`The ${channel_id} bot list could not be read.`)
  }
  return accounts.map(account => toAccount(bots, account, viewer))
}

function isReadable(account: unknown): boolean {
  if (!isRecord(account) || !textOf(account.account_id).trim() || !isRecord(account.config)) return false
  const { display_name, name, dm_policy, agent_id, config } = account
  // Looks in `config` before the account itself, in the same order as `boundAgentId`, so the
  // binding tested is the one used later.
  const binding = config.binding ?? account.binding ?? null
  // A missing or null name passes and a number doesn't. A binding may be absent, but `{}` is
  // refused because it names no companion.
  return (
    [display_name, name, dm_policy, agent_id, config.agent_id].every(value => typeof (value ?? '') === 'string') &&
    (binding === null || (isRecord(binding) && typeof binding.agent_id === 'string'))
  )
}

/** Whom every bot belongs and leads to. */
export async function audienceChannelBindings(
  bots: Bots,
  agentId: string,
  channelIds: readonly ChannelId[] = CHANNEL_IDS,
) {
  // One channel that can't be read rejects the answer for all of them.
  const lists = await Promise.all(channelIds.map(channelId => inventoryChannelAccounts(bots, channelId, agentId)))
  return lists.flat().map(({ ownerAgentId, boundAgentId, here }) => ({ ownerAgentId, boundAgentId, here }))
}

export async function presenceChannelSummary(
  bots: Bots,
  agentId: string,
  revision: number,
  runningSince: () => number | null,
): Promise<PresenceChannelSummary> {
  const lists = await Promise.all(CHANNEL_IDS.map(channelId => listChannelAccounts(bots, channelId, agentId)))
  // Includes the companion's bots on other connections; they count as configured, but not as
  // running.
  const configured = lists.flat().filter(bot => bot.ownerAgentId === agentId && bot.configured)
  const since = runningSince()
  // With a start at 0, a bot may still be connecting at 59,999 ms and no longer at 60,000.
  const hasJustStarted = since !== null && bots.clock.now() - since < CONNECTING_GRACE_MS
  const isHeld = (bot: ChannelAccount) => bot.conflict || bot.unfinishedMove !== null
  const shouldRun = (bot: ChannelAccount) => bot.here && bot.enabled
  const answers = (bot: ChannelAccount) => bot.running && !bot.problem
  // Only a bot that its record wants running gets the grace.
  const isConnecting = (bot: ChannelAccount) => hasJustStarted && bots.records.get(bot.accountId)?.wanted === true
  // A held bot is a problem even when switched off or elsewhere, and doesn't count as running. One
  // that was simply switched off is neither running nor a problem.
  return {
    revision,
    configured: configured.length,
    running: configured.filter(bot => shouldRun(bot) && answers(bot) && !isHeld(bot)).length,
    problems: configured.filter(bot => isHeld(bot) || (shouldRun(bot) && !answers(bot) && !isConnecting(bot))).length,
  }
}
