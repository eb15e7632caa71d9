// Starts and stops a bot. Whether it is wanted is written before the gateway is asked, so that the next start of the
// gateway makes up for a failure. One that is stopped is disabled first: the gateway starts whatever is enabled.

import type { ChannelAccount } from '../../../bridge/records/channels.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { toAccount } from './account-view.ts'
import { channelsOfBot, findAccount } from './accounts.ts'
import { UNFINISHED_MOVE } from './bot-records.ts'
import { addressOf, type BotAddress, type Bots, withOwnedBot } from './bots.ts'
import { channelPermissionPatch } from './permission-mode.ts'

export function setChannelAccountRunning(
  bots: Bots,
  bot: BotAddress,
  running: boolean,
  agentId: string,
): Promise<ChannelAccount> {
  return withOwnedBot(bots, bot.account_id, agentId, running ? 'be started' : 'be stopped', async () => {
    const { account } = await turn(bots, bot, running, running ? channelPermissionPatch(bots, bot.channel_id) : {})
    await backfillBotChannel(bots, bot).catch(() => {})
    return toAccount(bots, account, agentId)
  })
}

/** For the handover of a recovery copy, which names no companion. */
export function setRecoveryBotRunning(bots: Bots, bot: BotAddress, running: boolean): Promise<void> {
  return bots.withBot(bot.account_id, async () => {
    bots.records.assertNotElsewhere(bot.account_id)
    if (bots.records.get(bot.account_id)?.transfer) throw new Error(UNFINISHED_MOVE)
    await turn(bots, bot, running, {}, { lets_answer: true })
  })
}

/** `gently`: for the stop. */
async function turn(bots: Bots, bot: BotAddress, running: boolean, patch: object, gently = {}) {
  const { records, gatewayRequest } = bots
  for (const twin of running ? records.wantedTwinsOf(bot.account_id) : []) {
    const name = (await findAccount(bots, { ...bot, account_id: twin }))?.name
    // One that the gateway has lost can't run.
    if (name) throw new Error(`That's the same bot as "${name}", which runs here already. Stop that one first.`)
  }
  records.change(bot.account_id, { connection: records.connectionKey(), owner: 'tallowmere', wanted: running })
  await gatewayRequest('channel_account_update', { ...bot, patch: { enabled: running, ...patch } })
  // Whoever presses Start wants it here, also where another program had it last.
  return running
    ? gatewayRequest('channel_account_start', { ...bot, takes_over: true })
    : gatewayRequest('channel_account_stop', { ...bot, ...gently })
}

/** Older records don't say on which channel their bot is. */
async function backfillBotChannel(bots: Bots, { channel_id, account_id }: BotAddress): Promise<void> {
  const lacksChannel = () => {
    const record = bots.records.get(account_id)
    return record !== null && !record.channelId
  }
  if (!lacksChannel()) return
  const [listedOn, ...alsoOn] = await channelsOfBot(bots, account_id)
  if (listedOn === channel_id && alsoOn.length === 0 && lacksChannel()) {
    bots.records.change(account_id, { channelId: channel_id })
  }
}

export async function stopAndDisable({ gatewayRequest }: Bots, bot: BotAddress): Promise<void> {
  await gatewayRequest('channel_account_stop', bot)
  await gatewayRequest('channel_account_update', { ...bot, patch: { enabled: false } })
}

/** For a companion that was deleted; it stays their owner. Never fails as a whole. */
export async function stopBotsForAgent(bots: Bots, agentId: string) {
  const { records } = bots
  const stopped: string[] = []
  const failed: { accountId: string; error: string }[] = []
  for (const accountId of records.botsOwnedBy(agentId)) {
    const stop = async () => {
      if (records.ownerHere(accountId) !== agentId) return
      records.change(accountId, { wanted: false, isLeft: true })
      const [channelId] = await channelsOfBot(bots, accountId)
      if (!channelId) return
      await stopAndDisable(bots, addressOf(channelId, accountId))
      stopped.push(accountId)
    }
    await bots.withBot(accountId, stop).catch(error => failed.push({ accountId, error: messageOf(error) }))
  }
  return { stopped, failed }
}
