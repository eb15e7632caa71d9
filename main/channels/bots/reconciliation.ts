// Each time the gateway comes up, every bot is compared with its record, and started, parked or left alone.

import { CHANNEL_IDS } from '../../../bridge/records/channels.ts'
import { textOf } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { boundAgentId, type GatewayAccount, nameOf } from './account-view.ts'
import { freshAccount, gatewayAccounts } from './accounts.ts'
import { type BotOwnershipRecord, NO_RECORD, neighboursAmong } from './bot-records.ts'
import { addressOf, type BotAddress, type Bots } from './bots.ts'
import { channelPermissionPatch } from './permission-mode.ts'
import { accountRoutes } from './routes.ts'
import type { StartRetries } from './start-retries.ts'

/**
 * Each text continues a log line after the bot's name. The keys are the reasons that `holdOf` can
 * give.
 */
const HOLDS = {
  transfer: "was being moved to another companion and the move didn't finish",
  mismatch: "is bound in the runtime to a companion that isn't its recorded owner",
  twin: 'has the same token as another one that runs here',
  'owner-missing': "is owned by a companion that isn't on this connection",
}

type Decision = 'start' | 'park' | 'leave'

/**
 * Built anew for each bot, because `there` depends on its channel; `companions` and `connection`
 * are shared by the whole run.
 */
interface Pass {
  bots: Bots
  retries: StartRetries
  connection: string
  /** Asked at most once, when a bot first needs it; null when it can't be had. */
  companions(): Promise<Set<string> | null>
  /** The bots that the gateway has on the same channel, where alone one with the same token can be. */
  there: ReadonlySet<string>
}

/**
 * Either flag is enough: a bot that is switched off but still running has to be parked too.
 */
const isOn = (entry: GatewayAccount) => entry.enabled === true || entry.running === true

/** False: bots may be at home here, and that couldn't be told for want of the companions. */
export async function reconcileBotOwners(bots: Bots, retries: StartRetries): Promise<boolean> {
  // Taken once. If the sign-in changes midway, `isCurrent` turns false and the bots that are left
  // are skipped.
  const connection = bots.records.connectionKey()
  const isCurrent = () => bots.records.connectionKey() === connection
  retries.cancelStartRetries()
  let listing: Promise<Set<string> | null> | undefined
  // The promise itself is kept, so callers share one request, and a failure settles as null for
  // the rest of the run.
  const companions = () =>
    (listing ??= bots.companionIds().catch(error => {
      console.warn(`[channels] couldn't list companions, so no bot is held for a missing owner: ${messageOf(error)}`)
      return null
    }))

  // This has to come before the comparison: a record that still names the earlier sign-in would
  // get its bot parked as one for another connection.
  const areAllHome = await bringHome(bots, companions)
  const listed: BotAddress[] = []
  let wasAllRead = true
  for (const channelId of CHANNEL_IDS) {
    const accounts = await gatewayAccounts(bots, channelId).catch(() => null)
    // A channel that can't be read doesn't stop the others, but it rules out filling in missing
    // channels below, since the same id might stand there too.
    wasAllRead &&= accounts !== null
    listed.push(...(accounts ?? []).map(account => addressOf(channelId, textOf(account.account_id))))
  }
  for (const bot of listed.filter(({ account_id }) => account_id !== '')) {
    // With id 7 on both Telegram and Discord, this is false for both, and neither channel is
    // written into a record that names none.
    const isOnOneChannel = listed.every(
      other => other.account_id !== bot.account_id || other.channel_id === bot.channel_id,
    )
    const there = new Set(
      listed.flatMap(({ channel_id, account_id }) => (channel_id === bot.channel_id ? account_id : [])),
    )
    await bots.withBot(bot.account_id, async () => {
      // The listing may be out of date when this bot's turn comes, so the entry is read again
      // inside the queue, and the connection is checked on both sides of that wait.
      const entry = isCurrent() && (await freshAccount(bots, bot))
      if (!entry || !isCurrent()) return
      await reconcileOneBot({ bots, retries, connection, companions, there }, bot, entry, wasAllRead && isOnOneChannel)
    })
  }
  return areAllHome
}

/**
 * After a new sign-in an account is known by its API key or its companions: where one of them has a bot, all bots of that
 * earlier sign-in are at home. Older records name no sign-in, so each needs a companion of its own.
 */
async function bringHome({ records, withBot }: Bots, companions: Pass['companions']): Promise<boolean> {
  const connection = records.connectionKey()
  if (!connection.includes('#')) return true
  const others = records.all().filter(([, record]) => records.isOfOtherSignIn(record.connection))
  const here = records.all().filter(([, record]) => record.connection === connection)
  if (others.length + here.length === 0) return true
  const known = await companions()
  // Without the companions only records of other sign-ins are in doubt. Those of this connection
  // are at home anyway, though their neighbours aren't refreshed.
  if (!known) return others.length === 0
  const accountKey = records.accountKey()
  // The test for undefined keeps two missing keys from counting as the same account.
  const isKnown = ({ agentId = '', neighbours = [], key, isLeft }: BotOwnershipRecord) =>
    isLeft || (key !== undefined && key === accountKey) || [agentId, ...neighbours].some(id => known.has(id))
  // One proven record vouches for its whole sign-in: if A and B both carry `x#1` and only A's
  // companion is known, B comes home as well. A record marked `isLeft` can come home but vouches
  // for no other.
  const homes = new Set(
    others.flatMap(([, record]) =>
      !record.isLeft && isKnown(record) && record.connection?.includes('#') ? [record.connection] : [],
    ),
  )
  const neighbours = neighboursAmong(known)
  for (const [accountId] of [...others, ...here]) {
    await withBot(accountId, () => {
      const record = records.get(accountId)
      if (!record || records.connectionKey() !== connection) return
      const isHome = record.connection === connection || isKnown(record) || homes.has(record.connection ?? '')
      // The lists are compared as joined text, so ['a', 'b'] equals 'a,b' and an unchanged record
      // isn't written again.
      const isNews =
        record.connection !== connection || `${record.neighbours}` !== `${neighbours}` || record.key !== accountKey
      if (isHome && isNews) records.change(accountId, { connection, neighbours })
    })
  }
  return true
}

async function reconcileOneBot(
  pass: Pass,
  bot: BotAddress,
  entry: GatewayAccount,
  mayBackfill: boolean,
): Promise<void> {
  const { bots, connection } = pass
  const { records } = bots
  const stored = records.get(bot.account_id)
  // The binding is followed before holds are looked for; otherwise one that may be adopted would
  // be held as a mismatch.
  const followed = await followConnector(pass, bot, entry, stored ?? NO_RECORD)
  const hold = await holdOf(pass, bot.account_id, followed, boundAgentId(entry))
  // A hold outranks `decideBot` and clears the wish to run, so the end of its cause doesn't by
  // itself start the bot in a later run.
  const { decision, wanted } = hold
    ? ({ decision: isOn(entry) ? 'park' : 'leave', wanted: false } as const)
    : decideBot(followed, connection, entry)
  // The waits above leave time for a new sign-in, whose records mustn't be written from this run's
  // view.
  if (records.connectionKey() !== connection) return

  const isHere = followed.connection === connection && Boolean(followed.agentId)
  // A missing owner sets the mark, another hold keeps it as it was, and no hold clears it.
  const isLeft = hold === 'owner-missing' || (hold !== null && followed.isLeft === true)
  const next = {
    ...followed,
    wanted,
    ...(isHere && { isLeft }),
    ...(mayBackfill && !followed.channelId && { channelId: bot.channel_id }),
  }
  const fields = ['connection', 'wanted', 'agentId', 'channelId', 'isLeft'] as const
  // Written before the gateway is told, so the decision stands even if that fails, and bots later
  // in the run already see it. A stored record without `isLeft` differs from false and is written
  // once.
  if (!stored || fields.some(field => stored[field] !== next[field])) records.set(bot.account_id, next)

  const about = `[channels] ${bot.channel_id} bot ${nameOf(entry)} ${hold ? HOLDS[hold] : whyNotHere(next, connection)}`
  if (decision === 'park') console.log(`${about}; parked here`)
  else if (hold) console.log(`${about}; already off`)
  try {
    await carryOut(bots, bot, entry, decision)
  } catch (error) {
    console.warn(`[channels] couldn't ${decision} ${bot.channel_id} bot ${bot.account_id}: ${messageOf(error)}`)
    if (decision === 'start') pass.retries.scheduleStartRetry(bot, connection, 0, error)
  }
}

const whyNotHere = (record: BotOwnershipRecord, connection: string) =>
  record.connection === connection
    ? "isn't assigned to a companion yet"
    : `is for ${record.connection ?? 'another connection'}`

/** A binding that was made in the runtime counts, when it is to a companion from here and no chat goes to another. */
async function followConnector(
  { bots, connection, companions }: Pass,
  bot: BotAddress,
  entry: GatewayAccount,
  record: BotOwnershipRecord,
): Promise<BotOwnershipRecord> {
  const bound = boundAgentId(entry)
  // A record that names no connection or no channel fits any.
  const fits =
    (record.connection ?? connection) === connection && (record.channelId ?? bot.channel_id) === bot.channel_id
  // The companions come last, so they are asked for only when the rest allows a change. If they
  // can't be had, the record stays.
  if (!bound || record.agentId === bound || record.transfer || !fits || !(await companions())?.has(bound)) return record
  const routes = await accountRoutes(bots, bot).catch(() => null)
  // Routes that couldn't be read give undefined and stop here, while an empty list passes: a bot
  // without chats follows its binding.
  if (!routes?.every(route => route.agent_id === bound)) return record
  const note = record.agentId ? 'its note here now says so too' : "noted as that companion's bot"
  console.log(
    `[channels] ${bot.channel_id} bot ${bot.account_id} answers for a companion on this connection in Letta; ${note}`,
  )
  // A bot that is on counts as wanted. One that is off keeps its recorded wish only if it had an
  // owner before.
  const wanted = isOn(entry) || (Boolean(record.agentId) && record.wanted)
  return { ...NO_RECORD, ...record, connection, agentId: bound, wanted, isLeft: false }
}

async function holdOf(
  { bots, connection, companions, there }: Pass,
  id: string,
  record: BotOwnershipRecord,
  bound: string,
) {
  if (record.transfer) return 'transfer'
  if (!record.agentId) return null
  // Stands before the connection check, so it also holds bots that are recorded for another
  // connection.
  if (bound && bound !== record.agentId) return 'mismatch'
  if (record.connection !== connection) return null
  const known = await companions()
  // Compared with false, because an unavailable list gives undefined and mustn't pass for a
  // missing owner.
  if (known?.has(record.agentId) === false) return 'owner-missing'
  // The one that is looked at last stays on: the newest.
  const twins = record.wanted ? bots.records.wantedTwinsOf(id) : []
  // A twin counts unless its owner is known to be missing. Say A and B share a token: A is looked
  // at first, finds B and is recorded as unwanted, so B then finds no wanted twin and stays on.
  const runs = (twin: string) => there.has(twin) && known?.has(bots.records.ownerHere(twin) ?? '') !== false
  return twins.some(runs) ? 'twin' : null
}

function decideBot(
  { agentId, wanted, ...record }: BotOwnershipRecord,
  connection: string,
  entry: GatewayAccount,
): { decision: Decision; wanted: boolean } {
  const offHere = isOn(entry) ? 'park' : 'leave'
  if (!agentId) return { decision: offHere, wanted: false }
  // It goes on wanting to run where it belongs.
  if (record.connection !== connection) return { decision: offHere, wanted: wanted || entry.enabled === true }
  // At home nothing is parked: an unwanted bot that is running is left running, and a wanted one
  // is started only if it isn't.
  return { decision: wanted && entry.running !== true ? 'start' : 'leave', wanted }
}

async function carryOut(bots: Bots, bot: BotAddress, entry: GatewayAccount, decision: Decision): Promise<void> {
  const update = (patch: object) => bots.gatewayRequest('channel_account_update', { ...bot, patch })
  if (decision === 'park') {
    // A stop that fails mustn't keep the bot from being switched off in the next step.
    await bots.gatewayRequest('channel_account_stop', bot).catch(() => {})
    await update({ enabled: false })
  } else if (decision === 'start') {
    // Sent before the start, so that a Discord bot comes up with the present mode. A Telegram bot
    // that is already enabled gives an empty patch, and no update is sent.
    const patch = { ...(entry.enabled !== true && { enabled: true }), ...channelPermissionPatch(bots, bot.channel_id) }
    if (Object.keys(patch).length > 0) await update(patch)
    await bots.gatewayRequest('channel_account_start', bot)
  }
}
